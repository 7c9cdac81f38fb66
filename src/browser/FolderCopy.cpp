/*
 * Copies studies from the image box into a chosen folder. ChooseFolder stores the target, so it
 * has to succeed before Copy, which collects the file names on the calling thread and leaves the
 * copying to a background task. That task reports progress and checks for a cancel through goOn;
 * at its end the panel is released and the counts are shown.
 */
#include "browser/FolderCopy.h"

#include <QDir>
#include <QFileInfo>
#include <QPointer>
#include <atomic>

#include "browser/BrowserTexts.h"
#include "browser/LocalStudies.h"
#include "browser/ProgressPanel.h"
#include "core/Background.h"
#include "core/Config.h"
#include "database/SQLiteConnection.h"
#include "ui/FileDialogs.h"
#include "ui/Language.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"

namespace {

struct CopyResult {
    int copied = 0, failed = 0;
};

// The names below the image box are the names in the folder.
CopyResult CopyFiles(const QStringList& files, const QString& imageBox, const QString& folder,
                     const std::function<bool(int)>& goOn) {
    CopyResult result;
    for (int i = 0; i < files.size() && goOn(i); ++i) {
        // A file 1.2/3.4/a.dcm below the image box goes to 1.2/3.4/a.dcm below the folder.
        const QString target = folder + '/' + QDir(imageBox).relativeFilePath(files[i]);
        QDir().mkpath(QFileInfo(target).path());
        // QFile::copy does not overwrite, so a file that exists already counts as failed: with 2
        // of 12 there, the message says 10 copied and 2 not.
        ++(QFile::copy(files[i], target) ? result.copied : result.failed);
    }
    return result;
}

}  // namespace

FolderCopy::FolderCopy(TNyCustomForm* window, LocalStudies* database, ProgressPanel* progress,
                       QObject* parent)
    : QObject(parent), m_window(window), m_database(database), m_progress(progress) {}

bool FolderCopy::ChooseFolder() {
    // A reference into the settings, so the assignment below also makes the folder the next
    // suggestion.
    QString& last = TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->CopyToDirectoryPath;
    QString folder = last;
    if (!SelectFolder(TNyLocalize::Localize("CopyToFolder", "Copy to folder"), {}, folder)) return false;
    m_folder = last = folder;
    return true;
}

void FolderCopy::Copy(const TArrStudyInfo& studies) {
    if (!m_database->IsOpen() || m_progress->IsActive()) return;
    const ImageBox& box = m_database->Database()->Connection().Box();
    QStringList files;
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : m_database->SeriesOf(study.StudyInstanceUID)) {
            // Only a study in state Mix is filtered by its ticked series; otherwise all its series
            // go along.
            const bool wanted = study.Checked != TriStateCheck::Mix ||
                                std::any_of(study.Series.begin(), study.Series.end(), [&](const auto& own) {
                                    return own.Checked && own.SerInstUID == series.SerInstUID;
                                });
            if (!wanted) continue;
            for (const TImageInfo& image : m_database->ImagesOf(study.StudyInstanceUID, series.SerInstUID))
                files << image.ImgFilename;
        }
    // Held jointly by the panel's cancel callback and the worker, so neither depends on the
    // other's lifetime.
    const auto cancelled = std::make_shared<std::atomic<bool>>(false);
    m_progress->Begin(TNyLocalize::Localize("Copying", "Copying files..."),
                      [cancelled] { *cancelled = true; });
    const int count = int(files.size());
    const auto goOn = [panel = QPointer<ProgressPanel>(m_progress), count, cancelled](int done) {
        // With 25 files this reports at 0, 10 and 20. The panel is touched on the application's
        // thread only, and it may be gone or inactive by the time the queued call runs.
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
        this,
        [files, goOn, imageBox = box.folder(), folder = m_folder] {
            return CopyFiles(files, imageBox, folder, goOn);
        },
        [this](const CopyResult& result) {
            m_progress->End();
            const QString text = BrowserText(BrowserMessage::FilesCopied, {QString::number(result.copied),
                                                                           QString::number(result.failed)});
            emit Finished(text);
            ShowMessage(m_window, {.text = text,
                                   .details = m_folder,
                                   .type = result.failed ? QMessageBox::Warning : QMessageBox::Information});
        });
}
