#include "browser/files/FolderCopy.h"

#include <QDir>
#include <QFileInfo>
#include <QPointer>
#include <atomic>

#include "browser/BrowserTexts.h"
#include "browser/ProgressPanel.h"
#include "core/Background.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "ui/FileDialogs.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"

namespace {

struct CopyResult {
    int copied = 0, failed = 0;
};

CopyResult copyFiles(const QList<FolderCopy::File>& files, const std::function<bool(int)>& goOn) {
    CopyResult result;
    for (int i = 0; i < files.size() && goOn(i); ++i) {
        const auto& [from, to] = files[i];
        const bool copied = !to.isEmpty() && QDir().mkpath(QFileInfo(to).path()) && QFile::copy(from, to);
        ++(copied ? result.copied : result.failed);
    }
    return result;
}

}  // namespace

FolderCopy::FolderCopy(TNyCustomForm* window, ProgressPanel* progress, QObject* parent)
    : QObject(parent), m_window(window), m_progress(progress) {}

bool FolderCopy::ChooseFolder() {
    QString& last = TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->CopyToDirectoryPath;
    QString folder = last;
    if (!SelectFolder(TNyLocalize::Localize("CopyToFolder", "Copy to folder"), {}, folder)) return false;
    m_folder = last = folder;
    return true;
}

// The names are those of the image box. Without a database the row itself knows its files.
QList<FolderCopy::File> FolderCopy::FilesOf(const TStudyInfo& study) const {
    const ImageBox target(m_folder);
    const QString uid = study.StudyInstanceUID;
    const bool isLocal = Archive::Instance().IsOpen();
    QList<File> files;
    for (const TSeriesInfo& series : isLocal ? Archive::Instance().SeriesOf(uid) : study.Series) {
        const bool wanted = study.Checked != TriStateCheck::Mix ||
                            std::any_of(study.Series.begin(), study.Series.end(), [&](const auto& own) {
                                return own.Checked && own.SerInstUID == series.SerInstUID;
                            });
        if (!wanted) continue;
        for (const TImageInfo& image :
             isLocal ? Archive::Instance().ImagesOf(uid, series.SerInstUID) : series.Images)
            files.append({image.ImgFilename, target.imageFile(uid, series.SerInstUID, image.SopInstUID)});
    }
    return files;
}

void FolderCopy::Copy(const TArrStudyInfo& studies) {
    if (m_progress->IsActive()) return;
    QList<File> files;
    for (const TStudyInfo& study : studies) files += FilesOf(study);
    const auto cancelled = std::make_shared<std::atomic<bool>>(false);
    m_progress->Begin(TNyLocalize::Localize("Copying", "Copying files..."),
                      [cancelled] { *cancelled = true; });
    const int count = int(files.size());
    const auto goOn = [panel = QPointer<ProgressPanel>(m_progress), count, cancelled](int done) {
        if (done % 10 == 0)
            QMetaObject::invokeMethod(
                qApp,
                [panel, done, count] {
                    if (panel && panel->IsActive()) panel->SetProgress(done, count);
                },
                Qt::QueuedConnection);
        return !*cancelled;
    };
    RunInBackground(
        this, [files, goOn] { return copyFiles(files, goOn); },
        [this, count](const auto& outcome) {
            m_progress->End();
            const CopyResult result = outcome.ValueOr({0, count});
            const QString text = BrowserText(BrowserMessage::FilesCopied, {QString::number(result.copied),
                                                                           QString::number(result.failed)});
            emit Finished(text);
            ShowMessage(m_window, {.text = text,
                                   .details = (m_folder + '\n' + outcome.Problem()).trimmed(),
                                   .type = result.failed ? QMessageBox::Warning : QMessageBox::Information});
        });
}
