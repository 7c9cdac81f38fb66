/*
 * Lets the user pick a folder in a tree or type its path, and asks for a scan by signal instead of
 * scanning itself. The file system model exists only between Activate and Leave, and m_wanted
 * carries the folder over the time without one. ShowFolder and TreeChanged keep the tree and the
 * text field in step, while m_typing and m_scanRuns keep the tree from overwriting the field.
 * Enter leads through eventFilter to ApplyTypedPath, which emits ScanWanted or puts the field
 * back.
 */
#include "browser/files/FolderPage.h"

#include <QAbstractFileIconProvider>
#include <QContextMenuEvent>
#include <QDir>
#include <QFileSystemModel>
#include <QHeaderView>
#include <QLineEdit>
#include <QMenu>
#include <QTimer>
#include <QTreeView>
#include <QVBoxLayout>

#include "core/Config.h"
#include "core/FolderContents.h"
#include "ui/Lists.h"

namespace {

// Gives files no icon and no kind, which the tree does not show. The model asks for both at each change in an
// opened folder, on the UI thread, which would be busy with that while images arrive.
class NoFileKinds : public QAbstractFileIconProvider {
public:
    QIcon icon(IconType) const override { return {}; }
    QIcon icon(const QFileInfo&) const override { return {}; }
    // The text must not be empty, since the model would not show the entry.
    QString type(const QFileInfo&) const override { return QStringLiteral("-"); }
};

}  // namespace

FolderPage::FolderPage(QWidget* parent)
    : QWidget(parent), edFileSystemPath(new QLineEdit), ShellTree(new QTreeView) {
    edFileSystemPath->setObjectName("edFileSystemPath");
    edFileSystemPath->setProperty("translated", false);
    edFileSystemPath->setAccessibleName("Folder");
    edFileSystemPath->installEventFilter(this);
    ShellTree->setObjectName("ShellTree");
    ShellTree->setAccessibleName("Folders");
    ShellTree->setProperty("framed", true);
    ShellTree->setHeaderHidden(true);
    ShellTree->setDragEnabled(true);
    ShellTree->setDragDropMode(QAbstractItemView::DragOnly);
    ShellTree->installEventFilter(this);
    SetUpTree(ShellTree);
    ShellTree->setAlternatingRowColors(false);

    auto* content = new QVBoxLayout(this);
    content->setContentsMargins(10, 6, 10, 10);
    content->setSpacing(6);
    content->addWidget(edFileSystemPath);
    content->addWidget(ShellTree, 1);
    // Folders are sorted a moment after they have been read. So the tree scrolls to the wanted folder after a
    // pause.
    m_scroll = new QTimer(this);
    m_scroll->setSingleShot(true);
    m_scroll->setInterval(150);
    connect(m_scroll, &QTimer::timeout, this, &FolderPage::ScrollToFolder);
    connect(edFileSystemPath, &QLineEdit::textEdited, this, &FolderPage::PathTyped);
    connect(edFileSystemPath, &QLineEdit::textChanged, this, [this](const QString& text) {
        // The tooltip gives the full path only when the field is too narrow for it: a field 300
        // pixels wide gets one for texts from 285 pixels on.
        const bool cut =
            edFileSystemPath->fontMetrics().horizontalAdvance(text) > edFileSystemPath->width() - 16;
        edFileSystemPath->setToolTip(cut ? text : QString());
    });
}

void FolderPage::Activate() {
    if (m_folders) return;
    // The model does not take ownership of its icon provider. Being static, this one outlives each
    // model that Activate makes.
    static NoFileKinds noKinds;
    m_folders = new QFileSystemModel(this);
    m_folders->setIconProvider(&noKinds);
    m_folders->setFilter(QDir::Dirs | QDir::NoDotAndDotDot | QDir::Drives);
    const TAdditionalSettings* settings = TConfig::GetInstance()->GetInfo()->GetAdditionalSettings();
    if (settings && !settings->AutoRefreshTreeView)
        m_folders->setOption(QFileSystemModel::DontWatchForChanges);
    // Reading begins here, so the provider, the filter and the watch option are set before.
    m_folders->setRootPath(QDir::rootPath());
    ShellTree->setModel(m_folders);
    for (int column = 1; column < m_folders->columnCount(); ++column) ShellTree->hideColumn(column);
    // setModel gives the tree a new selection model, so this connection has to be made again after
    // each call of it.
    connect(ShellTree->selectionModel(), &QItemSelectionModel::currentChanged, this,
            &FolderPage::TreeChanged);
    // Each folder that has been read restarts the timer, so the tree scrolls once, 150 ms after
    // the last of them.
    connect(m_folders, &QFileSystemModel::directoryLoaded, m_scroll, qOverload<>(&QTimer::start));
    if (!m_wanted.isEmpty()) ShowFolder(m_wanted);
}

// Without a model or a current row the path is empty, and the folder that was last asked for
// counts instead.
QString FolderPage::Folder() const {
    const QString chosen = m_folders ? m_folders->filePath(ShellTree->currentIndex()) : QString();
    return chosen.isEmpty() ? m_wanted : chosen;
}

// Without a model this only notes the folder, and Activate calls it again later. setText does not
// emit textEdited, so PathTyped does not run from here.
void FolderPage::ShowFolder(const QString& path) {
    m_wanted = QDir::cleanPath(path);
    if (!m_typing) edFileSystemPath->setText(m_wanted);
    if (!m_folders) return;
    ShellTree->setCurrentIndex(m_folders->index(m_wanted));
    ShellTree->expand(m_folders->index(m_wanted));
    m_scroll->start();
}

void FolderPage::ScrollToFolder() {
    if (!m_folders) return;
    const QModelIndex folder = m_wanted.isEmpty() ? QModelIndex() : m_folders->index(m_wanted);
    // Scrolls only while the wanted folder is still the current row, so a late timer does not pull
    // the tree away from another choice.
    if (folder.isValid() && folder == ShellTree->currentIndex())
        ShellTree->scrollTo(folder, QAbstractItemView::PositionAtCenter);
}

// A new model reads the disc afresh. Leave stores the current folder in m_wanted, from which
// Activate shows it again.
void FolderPage::RefreshTree() {
    Leave();
    Activate();
}

void FolderPage::Leave() {
    if (!m_folders) return;
    // Must come before the model goes, since Folder asks it for the current row.
    m_wanted = Folder();
    ShellTree->setModel(nullptr);
    delete std::exchange(m_folders, nullptr);
}

// Stops watching the disc when another page is shown.
void FolderPage::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    // A spontaneous event comes from the window system, for instance when the window is minimized.
    // The page is then still the chosen one and keeps its model.
    if (!event->spontaneous()) Leave();
}

void FolderPage::TreeChanged() {
    const QString folder = m_folders ? m_folders->filePath(ShellTree->currentIndex()) : QString();
    if (folder.isEmpty()) return;
    m_wanted = folder;
    if (!m_typing && !m_scanRuns) edFileSystemPath->setText(folder);
}

// The first edit notes the folder to return to; later edits must not, as the tree has followed the
// typing by then. The tree shows the part up to the last "/": "/data/ct/he" leads to "/data/ct/".
// A path ending in ".zip" is taken whole.
void FolderPage::PathTyped(const QString& text) {
    if (!std::exchange(m_typing, true)) m_before = Folder();
    const bool isArchive = text.endsWith(".zip", Qt::CaseInsensitive);
    const QString folder = isArchive ? text : text.left(text.lastIndexOf('/') + 1);
    if (folder.startsWith('/') && SafeDirectoryExists(folder)) ShowFolder(folder);
}

// Reads the text first, because ShowFolder overwrites the field once m_typing is false. For a text
// that is no folder, or during a scan, the field returns to the folder of the tree.
void FolderPage::ApplyTypedPath() {
    const QString typed = edFileSystemPath->text().trimmed();
    const bool isFolder = typed.startsWith('/') && SafeDirectoryExists(typed);
    // The tree returns to the former folder. If a scan begins, it shows the typed folder by itself.
    if (std::exchange(m_typing, false) && isFolder) ShowFolder(m_before);
    if (isFolder && !m_scanRuns) {
        emit ScanWanted(typed);
    } else {
        edFileSystemPath->setText(Folder());
        edFileSystemPath->end(false);
    }
}

// Serves both the field and the tree, so Enter in the tree also applies the path in the field.
// Escape is taken only while a scan runs; otherwise it goes on to the widget.
bool FolderPage::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::FocusOut && watched == edFileSystemPath) m_typing = false;
    if (event->type() == QEvent::ContextMenu && watched == ShellTree && TreePopup) {
        auto* click = static_cast<QContextMenuEvent*>(event);
        TreePopup->popup(click->globalPos());
        return true;
    }
    if (event->type() != QEvent::KeyPress) return false;
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key == Qt::Key_Return || key == Qt::Key_Enter) {
        ApplyTypedPath();
        return true;
    }
    if (key == Qt::Key_Escape && m_scanRuns) {
        emit CancelWanted();
        return true;
    }
    return false;
}
