/*
 * Copies the files of studies into a folder, with the folder and file names of an image box.
 * ChooseFolder sets the target and must come before Copy. Copy lists the pairs of source and
 * target, and CopyFiles lets a worker go through them without replacing anything. Files that are
 * there with other content are collected; if the user agrees, CopyFiles runs a second time for
 * these alone and adds to the counts of the first round. Tell reports the sum.
 */
#include "browser/files/FolderCopy.h"

#include <QDir>
#include <QFileInfo>
#include <atomic>
#include <cerrno>
#include <cstring>

#include "browser/BrowserTexts.h"
#include "browser/ProgressPanel.h"
#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "database/ImageBox.h"
#include "exchange/StudyFiles.h"
#include "platform/DurableFiles.h"
#include "ui/FileDialogs.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"

namespace {

// Sizes are compared first, so most unlike files need no reading. A file that cannot be opened or
// read to its end counts as different, so it is never taken for a good copy.
bool haveEqualContent(const QString& one, const QString& other) {
    QFile a(one), b(other);
    if (!a.open(QFile::ReadOnly) || !b.open(QFile::ReadOnly) || a.size() != b.size()) return false;
    while (!a.atEnd()) {
        const QByteArray part = a.read(1 << 20);
        if (part.isEmpty() || part != b.read(1 << 20)) return false;
    }
    return true;
}

// Replaces a file. The old one stays until the new one is complete.
bool replaceFile(const QString& from, const QString& to) {
    try {
        WriteFile(to, [&](QIODevice& target) {
            QFile file(from);
            if (!file.open(QFile::ReadOnly)) throw Error(from + ": " + file.errorString());
            while (!file.atEnd()) {
                const QByteArray part = file.read(1 << 20);
                // Nothing read before the end means an error. Without the throw the loop would go
                // on forever, as the position no longer moves.
                if (part.isEmpty()) throw Error(from + ": " + file.errorString());
                WriteAll(target, part);
            }
        });
        return true;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Copy to folder", e, to);
        return false;
    }
}

// The folders of the study and series may be missing in the target; mkpath also succeeds when they
// exist.
bool copyFile(const QString& from, const QString& to) {
    QFile file(from);
    return QDir().mkpath(QFileInfo(to).path()) && CopyForReaders(file, to);
}

// `result` comes in with the counts of an earlier round and is added to. `goOn` is asked before
// each file, so a cancel leaves the counts of what was done until then.
FolderCopy::Result copyFiles(const QList<FolderCopy::File>& files, bool replaces, FolderCopy::Result result,
                             const std::function<bool(int)>& goOn) {
    for (int i = 0; i < files.size() && goOn(i); ++i) {
        const auto& [from, to] = files[i];
        // Tested first, so that a source with a missing part never reaches the target or replaces
        // a file there.
        if (to.isEmpty() || !MissingPart(from).isEmpty()) {
            ++result.failed;
            result.missing << from;
        } else if (!QFile::exists(to)) {
            ++(copyFile(from, to) ? result.copied : result.failed);
        } else if (haveEqualContent(from, to)) {
            ++result.there;
        } else if (replaces) {
            ++(replaceFile(from, to) ? result.copied : result.failed);
        } else {
            // Reached only without `replaces`, so the second round cannot lead to another
            // question.
            result.different << files[i];
        }
    }
    return result;
}

}  // namespace

FolderCopy::FolderCopy(TNyCustomForm* window, ProgressPanel* progress, QObject* parent)
    : QObject(parent), m_window(window), m_progress(progress) {}

bool FolderCopy::ChooseFolder() {
    // A reference into the settings: the assignment below also keeps the choice as the proposal
    // for next time. If the user cancels, both the setting and m_folder stay as they were.
    QString& last = TConfig::GetInstance()->GetInfo()->GetAdditionalSettings()->CopyToDirectoryPath;
    QString folder = last;
    if (!SelectFolder(TNyLocalize::Localize("CopyToFolder", "Copy to folder"), {}, folder)) return false;
    m_folder = last = folder;
    return true;
}

// Copies files under the names that they have in the image box.
void FolderCopy::Copy(const TArrStudyInfo& studies) {
    if (m_progress->IsActive()) return;
    const ImageBox target(m_folder);
    QList<File> files;
    // Kept until Tell, which compares them with the studies again after the copying.
    m_studies = studies;
    m_files.clear();
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : WithObjects(study).Series)
            for (const TImageInfo& image : series.Images) {
                files.append({image.ImgFilename,
                              target.imageFile(study.StudyInstanceUID, series.SerInstUID, image.SopInstUID)});
                m_files << image.ImgFilename;
            }
    CopyFiles(files, false, {});
}

void FolderCopy::CopyFiles(const QList<File>& files, bool replaces, const Result& before) {
    const auto cancelled = std::make_shared<std::atomic<bool>>(false);
    m_progress->Begin(TNyLocalize::Localize("Copying", "Copying files..."),
                      [cancelled] { *cancelled = true; });
    const int count = int(files.size());
    const auto goOn = [show = m_progress->FromWorker(&ProgressPanel::SetProgress, count),
                       cancelled](int done) {
        if (done % 10 == 0) show(done);
        return !*cancelled;
    };
    RunInBackground(
        this,
        [files, replaces, before, goOn, folder = m_folder] {
            const Result result = copyFiles(files, replaces, before, goOn);
            // Copied data may still wait in the system's memory, so success is told only after the
            // flush. It is left out when this round copied nothing.
            if (result.copied > before.copied && !DurableFiles::flushDisc(folder))
                throw Error(folder + ": " + std::strerror(errno));
            return result;
        },
        [this, before, count, cancelled](const auto& outcome) {
            m_progress->End();
            // If the work or the flush fails, none of this round counts as copied. With 6 copied
            // and 3 there before, a failed round of 1 file gives 6, 3 and 1 failed.
            Result result = outcome.ValueOr({before.copied, before.there, before.failed + count});
            if (result.different.isEmpty() || *cancelled) return Tell(result, outcome.Problem());
            // Emptied before `result` goes into the second round, which starts from it; otherwise
            // the same files would be asked about again.
            const QList<File> different = std::exchange(result.different, {});
            const Message question{
                .text = TNyLocalize::Localize("CopyReplace",
                                              "%d files are there with other content. Replace them?")
                            .replace("%d", QString::number(different.size())),
                .details = m_folder,
                .type = QMessageBox::Question,
                .buttons = QMessageBox::Yes | QMessageBox::No,
                .defaultButton = QMessageBox::No};
            if (ShowMessage(m_window, question) == QMessageBox::Yes)
                CopyFiles(different, true, result);
            else
                Tell(result, {});
        });
}

// Reports the result. Files that were there before count as copied.
void FolderCopy::Tell(const Result& result, const QString& problem) {
    const QString text =
        BrowserText(BrowserMessage::FilesCopied,
                    {QString::number(result.copied + result.there), QString::number(result.failed)});
    QStringList details{m_folder};
    if (result.there > 0)
        details << TNyLocalize::Localize("CopyThere", "Were there already: %d")
                       .replace("%d", QString::number(result.there));
    if (!problem.isEmpty()) details << problem;
    constexpr int most = 10;
    details << result.missing.mid(0, most);
    if (result.missing.size() > most) details << "...";
    // Both lists cover the whole job, also after a second round that dealt with only a few files.
    const QStringList arrived = ArrivedMeanwhile(m_studies, m_files);
    if (!arrived.isEmpty()) details << ArrivedMeanwhileText() << arrived;
    // Sent before the message, which waits for the user.
    emit Finished(text);
    ShowMessage(m_window, {.text = text,
                           .details = details.join('\n'),
                           .type = result.failed || !arrived.isEmpty() ? QMessageBox::Warning
                                                                       : QMessageBox::Information});
}
