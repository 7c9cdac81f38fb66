#include "ui/FileDialogs.h"

#include <QDir>
#include <QFileIconProvider>
#include <QFileInfo>
#include <QHeaderView>
#include <QRegularExpression>
#include <QSplitter>
#include <QTreeView>

#include "ui/AnswerScript.h"
#include "ui/Icons.h"

namespace {

// Files and folders with the icons of the style instead of the desktop's.
class IconProvider : public QFileIconProvider {
public:
    QIcon icon(IconType type) const override {
        switch (type) {
            case Computer:
                return NyIcon("viewer");
            case Drive:
                return NyIcon("server");
            case File:
                return NyIcon("document");
            default:
                return NyIcon("folder");
        }
    }
    QIcon icon(const QFileInfo& info) const override {
        return NyIcon(info.isRoot() ? "server" : info.isDir() ? "folder" : "document");
    }
};

QFileIconProvider* icons() {
    static IconProvider provider;
    return &provider;
}

// The chosen files, empty when cancelled.
QStringList run(QFileDialog& dialog) {
    PrepareFileDialog(dialog);
    if (auto* script = PreparedAnswers::Current()) {
        script->asked << dialog.windowTitle();
        return script->files.isEmpty() ? QStringList() : script->files.takeFirst();
    }
    return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles() : QStringList();
}

// The folder to begin in. Qt's dialog takes a missing folder for the name of a file.
QString placeToBegin(const QString& folder) {
    return folder.isEmpty() || QFileInfo::exists(folder) ? folder : QDir::homePath();
}

QStringList open(QWidget* owner, const QString& caption, const QString& folder, const QString& filter,
                 QFileDialog::FileMode mode) {
    QFileDialog dialog(owner, caption, placeToBegin(folder), filter);
    dialog.setFileMode(mode);
    return run(dialog);
}

}  // namespace

QString EndingOf(const QString& filter) {
    static const QRegularExpression first("\\*\\.(\\w+)");
    return first.match(filter).captured(1);
}

void PrepareFileDialog(QFileDialog& dialog) {
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    dialog.setIconProvider(icons());
    dialog.resize(880, 560);
    if (auto* parts = dialog.findChild<QSplitter*>()) parts->setSizes({170, 680});
    if (auto* list = dialog.findChild<QTreeView*>()) {
        QHeaderView* header = list->header();
        const int widths[] = {340, 90, 90};
        for (int column = 0; column < 3; ++column) header->resizeSection(column, widths[column]);
        header->setStretchLastSection(true);
        header->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    }
}

QString OpenFileName(QWidget* owner, const QString& caption, const QString& folder, const QString& filter) {
    return open(owner, caption, folder, filter, QFileDialog::ExistingFile).value(0);
}

QStringList OpenFileNames(QWidget* owner, const QString& caption, const QString& folder,
                          const QString& filter) {
    return open(owner, caption, folder, filter, QFileDialog::ExistingFiles);
}

QString SaveFileName(QWidget* owner, const QString& caption, const QString& path, const QString& filter) {
    const QFileInfo proposed(path);
    QFileDialog dialog(owner, caption, path.isEmpty() ? QString() : placeToBegin(proposed.path()), filter);
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    dialog.setFileMode(QFileDialog::AnyFile);
    if (!path.isEmpty()) dialog.selectFile(proposed.fileName());
    dialog.setDefaultSuffix(EndingOf(dialog.selectedNameFilter()));
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog,
                     [&dialog](const QString& chosen) { dialog.setDefaultSuffix(EndingOf(chosen)); });
    return run(dialog).value(0);
}

bool SelectFolder(const QString& Caption, const QString& Root, QString& Directory,
                  QFileDialog::Options Options) {
    QFileDialog dialog(nullptr, Caption, placeToBegin(Directory.isEmpty() ? Root : Directory));
    dialog.setFileMode(QFileDialog::Directory);
    dialog.setOptions(Options);
    const QString root = Root.isEmpty() ? QString() : QDir(Root).absolutePath();
    const auto outside = [&root](const QString& folder) {
        const QString path = QDir(folder).absolutePath();
        return !root.isEmpty() && path != root && !path.startsWith(root.endsWith('/') ? root : root + '/');
    };
    QObject::connect(&dialog, &QFileDialog::directoryEntered, &dialog, [&](const QString& folder) {
        if (outside(folder)) dialog.setDirectory(root);
    });
    const QString chosen = run(dialog).value(0);
    if (chosen.isEmpty() || outside(chosen)) return false;
    Directory = chosen;
    return true;
}
