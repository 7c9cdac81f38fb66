/*
 * Finds studies in files, folders and ZIP archives and hands them over in one list. A scan passes
 * from step to step: Begin, Unpack when there are archives, Collect, Collected, Unlock when there
 * are keys, ChooseWay, Read and End; received files join at Collected. The slow steps run in the
 * background on copies of their input, and their results come back to the scan object, which alone
 * changes the members and asks the user. All steps share FCancelOperation, which stops a worker at
 * its next look. Every way through the steps must lead to End, because only End lets the next scan
 * start.
 */
#include "browser/files/FileScan.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QPointer>
#include <QSet>
#include <algorithm>

#include "browser/BrowserTexts.h"
#include "browser/ProgressPanel.h"
#include "browser/dialogs/Questions.h"
#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/Logger.h"
#include "database/HeaderClass.h"
#include "database/ReadStudies.h"
#include "exchange/ScrambledFiles.h"
#include "exchange/ZipArchive.h"
#include "exchange/mail/ReceivedArchives.h"
#include "platform/Folders.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/dialogs/EnterPwdDialog.h"
#include "ui/language/Language.h"

namespace {

constexpr char source[] = "Folder scan";

// Judges by the name alone, so a folder called "disc.zip" passes too; Scan therefore also asks
// whether the path is a file.
bool isZip(const QString& path) {
    return path.endsWith(".zip", Qt::CaseInsensitive);
}

// Whether images stay unsorted. They do when the file "NoSort.cfg" exists.
bool keepsFileOrder() {
    return QFileInfo::exists(TConfig::GetInstance()->GetInfo()->InstallDir() + "NoSort.cfg");
}

// Paths that do not exist are dropped without a message. After a cancel the list is incomplete,
// which does no harm because Collected looks at the same flag before it uses the list.
QStringList filesBelow(const QStringList& paths, bool subfolders, const std::atomic<bool>& cancelled) {
    QStringList files;
    for (const QString& path : paths) {
        if (!QFileInfo(path).isDir()) {
            if (QFileInfo(path).isFile()) files << path;
            continue;
        }
        // Without QDir::Hidden the hidden files of a folder would be passed over, while a file
        // that is named directly is taken either way.
        QDirIterator folder(path, QDir::Files | QDir::Hidden,
                            subfolders ? QDirIterator::Subdirectories : QDirIterator::NoIteratorFlags);
        while (folder.hasNext() && !cancelled) files << folder.next();
    }
    return files;
}

// The slash at the end makes prefix tests stop at whole folder names: "/a/b/" is no beginning of
// "/a/bc/1.dcm", but "/a/b" would be.
QString folderOf(const QString& file) {
    return QFileInfo(file).path() + '/';
}

// True at any depth below the folder of a DICOMDIR, and also for the DICOMDIR itself.
bool isBelow(const QString& file, const QStringList& directories) {
    return std::any_of(directories.begin(), directories.end(),
                       [&](const QString& directory) { return file.startsWith(folderOf(directory)); });
}

// The DICOMDIRs among the files, one for each disc. A DICOMDIR in a folder below another one belongs to the
// same disc.
QStringList directoriesAmong(const QStringList& files) {
    QStringList all, directories;
    for (const QString& file : files)
        if (file.endsWith("/DICOMDIR", Qt::CaseInsensitive)) all << file;
    // The shorter path has to come first, so that an outer DICOMDIR is taken before those below
    // it. "/cd/DICOMDIR" has 12 characters and "/cd/IMG/DICOMDIR" has 16; the second is then found
    // to lie below the first and is dropped.
    std::stable_sort(all.begin(), all.end(),
                     [](const QString& a, const QString& b) { return a.size() < b.size(); });
    for (const QString& file : all)
        if (!isBelow(file, directories)) directories << file;
    return directories;
}

// Joins studies and series with the same UIDs, since a study can be on two discs. An object found twice
// counts once.
void join(TArrStudyInfo& studies, const TArrStudyInfo& more) {
    for (const TStudyInfo& study : more) {
        // A study without a UID never matches, so two such studies stay apart instead of being
        // merged by their empty UIDs.
        const auto same = std::find_if(studies.begin(), studies.end(), [&](const TStudyInfo& other) {
            return !study.StudyInstanceUID.isEmpty() && other.StudyInstanceUID == study.StudyInstanceUID;
        });
        if (same == studies.end()) {
            studies << study;
            continue;
        }
        for (const TSeriesInfo& series : study.Series) {
            const auto own =
                std::find_if(same->Series.begin(), same->Series.end(),
                             [&](const TSeriesInfo& other) { return other.SerInstUID == series.SerInstUID; });
            if (own == same->Series.end()) {
                same->Series << series;
                continue;
            }
            // Holds the UIDs that the series had before this merge. With objects 1 and 2 here and
            // 2 and 3 in the other list, only 3 is added. An image without a UID cannot be
            // compared and is added in any case.
            QSet<QString> known;
            for (const TImageInfo& image : own->Images) known << image.SopInstUID;
            for (const TImageInfo& image : series.Images)
                if (image.SopInstUID.isEmpty() || !known.contains(image.SopInstUID)) own->Images << image;
        }
        same->SetDerivedValues();
    }
}

// Notes a damaged file with its study. A file that does not name its study is noted with all studies of its
// folder.
void noteDamaged(TArrStudyInfo& studies, const QString& remains) {
    // The remains are read alone. If that gives a study, its first image supplies the details of
    // the entry; if not, the entry has nothing but the file name.
    TImageInfo image;
    const TArrStudyInfo own = ReadStudies({remains}, false);
    if (!own.isEmpty()) image = own.first().Series.first().Images.first();
    image.ImgFilename = remains;
    QFile file(remains);
    constexpr int preamble = 128;
    // A DICOM file has the mark "DICM" after a preamble of 128 bytes. A file of 100 bytes leaves
    // nothing after the cut and counts as another kind. An empty file, or one that cannot be
    // opened, tells nothing about its kind and is still noted.
    const bool isOther =
        file.open(QFile::ReadOnly) && file.size() > 0 && file.read(preamble + 4).mid(preamble) != "DICM";
    if (own.isEmpty() && isOther) return;  // a file of another kind, such as a text or a program
    const auto liesThere = [folder = folderOf(remains)](const TStudyInfo& study) {
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& other : series.Images)
                if (other.ImgFilename.startsWith(folder)) return true;
        return false;
    };
    // When the header could be read, only the study with that UID gets the note. Otherwise the
    // place decides: each study with an image in the same folder or below it gets one.
    for (TStudyInfo& study : studies)
        if (own.isEmpty() ? liesThere(study) : study.StudyInstanceUID == own.first().StudyInstanceUID)
            study.Damaged << image;
}

// Names in the title the archive or folder that the question is about. A long path is cut at its beginning.
void nameInTitle(QWidget& dialog, const QString& path) {
    // The width is in pixels of the dialog's own font. The text is added to the title that the
    // dialog has at this moment, so the caption must be set before.
    const QString end = dialog.fontMetrics().elidedText(path, Qt::ElideLeft, 260);
    dialog.setWindowTitle(dialog.windowTitle() + ": " + end);
}

// The first lines of a list that may be long.
QString beginning(const QStringList& lines) {
    return lines.mid(0, 10).join('\n') + (lines.size() > 10 ? "\n..." : "");
}

// Sorts within the studies only; the order of the studies themselves stays as they were joined.
void sortForDisplay(TArrStudyInfo& studies) {
    for (TStudyInfo& study : studies) {
        study.SortSeries();
        for (TSeriesInfo& series : study.Series) series.SortImages();
    }
}

}  // namespace

FileScan::FileScan(TNyCustomForm* window, ProgressPanel* progress, QObject* parent)
    : QObject(parent), m_window(window), m_progress(progress) {}

// A worker may still be running. It holds its own share of the flag, so it can read it after this
// object is gone, and stops at its next look.
FileScan::~FileScan() {
    *FCancelOperation = true;
}

// When a scan runs already or there are no paths, `then` is dropped without being called, and no
// signal is sent.
void FileScan::Scan(const QStringList& paths, Then then, bool withSubfolders) {
    if (m_running || paths.isEmpty()) return;
    Begin(std::move(then));
    m_paths = paths;
    const bool subfolders =
        withSubfolders || TConfig::GetInstance()->GetInfo()->GetCustomSettings()->RecursiveFolderScan;
    QStringList archives, others;
    // A ZIP path that is a folder or does not exist goes to the others, where folders are searched
    // and missing paths fall out.
    for (const QString& path : paths) (isZip(path) && QFileInfo(path).isFile() ? archives : others) << path;
    if (archives.isEmpty())
        Collect({}, others, subfolders);
    else
        Unpack(archives, others, subfolders);
}

// Starts with a finished list of files, so Unpack and Collect are left out. As m_paths stays
// empty, LeftOut is empty after such a scan. If the search fails, the empty list ends the scan as
// one that found nothing.
void FileScan::ScanReceivedFiles(const QString& folder, Then then) {
    if (m_running) return;
    Begin(std::move(then));
    RunInBackground(
        this, [folder] { return ReceivedArchives::FilesOfStudies(folder); },
        [this](const auto& files) { Collected(files.ValueOr()); });
}

void FileScan::Begin(Then then) {
    m_running = true;
    m_then = std::move(then);
    m_paths.clear();
    m_leftOut.clear();
    m_unpacked.RemoveUnused();
    // Each scan has a flag of its own. A Cancel that comes after the end of a scan marks only the
    // old flag and cannot stop the next scan.
    FCancelOperation = std::make_shared<std::atomic<bool>>(false);
    m_progress->Begin(TNyLocalize::Localize("ScanSearching", "Searching for files..."),
                      [flag = FCancelOperation] { *flag = true; });
    m_progress->AllowClosing();
    emit Started();
}

// Only sets the mark. The scan ends later, when the present step has noticed it and comes to End,
// which then calls `then` with an empty list.
void FileScan::Cancel() {
    *FCancelOperation = true;
}

void FileScan::End(const TArrStudyInfo& studies) {
    m_running = false;
    m_progress->End();
    // Read once, so that the list, the signal and `then` agree even if a receiver starts a new
    // scan, which replaces the flag.
    const bool cancelled = *FCancelOperation;
    TArrStudyInfo found = cancelled ? TArrStudyInfo() : studies;
    // Only the entries of damaged files are changed to the path for people. The images keep the
    // path under which they were read.
    for (TStudyInfo& study : found)
        for (TImageInfo& image : study.Damaged)
            image.ImgFilename = m_unpacked.PathForPeople(image.ImgFilename);
    m_unpacked.Remember(found);
    if (found.isEmpty()) m_unpacked.RemoveUnused();
    // With a single path the result itself tells whether something was found. After a cancel every
    // path would seem to be left out. This must come before Finished, so that receivers can ask
    // for LeftOut.
    if (!cancelled && m_paths.size() > 1) FindLeftOut(found);
    // Taken out before the signal, because a receiver may start a scan at once, and Begin would
    // then overwrite m_then. m_running is already false here for the same reason.
    const Then then = std::exchange(m_then, nullptr);
    emit Finished(found, cancelled);
    if (then) then(found, cancelled);
}

// Compares paths in the form for people, since m_paths has them as the user gave them. The found
// paths are sorted once, so that each given path needs only a binary search.
void FileScan::FindLeftOut(const TArrStudyInfo& studies) {
    QStringList found;
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& image : series.Images)
                found << QDir::cleanPath(m_unpacked.PathForPeople(image.ImgFilename));
    found.sort();
    const QStringList directories = directoriesAmong(m_paths);  // files beside a DICOMDIR belong to its disc
    for (const QString& path : m_paths) {
        const QString clean = QDir::cleanPath(path), within = clean + '/';
        // The first entry that does not sort before "/a/b/" lies in that folder if any entry does.
        // With "/a/b/1.dcm" and "/a/bc/2.dcm" found, "/a/b" hits the first one, while "/a/bd"
        // finds no entry with its beginning and is left out.
        const auto inside = std::lower_bound(found.begin(), found.end(), within);
        const bool isThere = std::binary_search(found.begin(), found.end(), clean) ||
                             (inside != found.end() && inside->startsWith(within));
        if (!isThere && !isBelow(path, directories) && !path.endsWith(".enc", Qt::CaseInsensitive))
            m_leftOut << path;
    }
}

// The returned function is called by a worker for each file. It passes on every 20th number only,
// so that the panel is not flooded, but looks at the flag each time; false tells the reader to
// stop.
std::function<bool(int)> FileScan::Progress(int count) {
    return [show = m_progress->FromWorker(&ProgressPanel::SetProgress, count),
            flag = FCancelOperation](int done) {
        if (done % 20 == 0) show(done);
        return !*flag;
    };
}

void FileScan::Warn(const QString& text, const QString& details) {
    ShowMessage(m_window, {.text = text, .details = details, .type = QMessageBox::Warning});
}

// -------------------------------------------------------------------------------------------- collecting

void FileScan::Collect(const QStringList& unpacked, const QStringList& paths, bool subfolders) {
    RunInBackground(
        this,
        [unpacked, paths, subfolders, flag = FCancelOperation] {
            // Unpacked folders are searched at all depths whatever the settings say, since they
            // stand for one archive. Only the given paths follow `subfolders`.
            QStringList files = filesBelow(unpacked, true, *flag) + filesBelow(paths, subfolders, *flag);
            files.sort();  // folders give their files in any order
            // A file can be given by itself and once more through its folder.
            files.removeDuplicates();
            return files;
        },
        [this](const auto& files) { Collected(files.ValueOr()); });
}

void FileScan::Unpack(const QStringList& archives, const QStringList& others, bool subfolders) {
    m_progress->SetText(TNyLocalize::Localize("ScanUnpacking", "Unpacking the archive..."));
    struct Content {
        QString archive, folder;
        ZipArchive::Outcome outcome = ZipArchive::Outcome::Cancelled;
        QString problem;
        QStringList leftOut;
    };
    QList<Content> contents;
    // The target folders are made here and not by the worker, so m_unpacked needs no lock.
    for (const QString& archive : archives) contents.append({archive, m_unpacked.Add(archive), {}, {}, {}});
    // Called by the worker, which must not open a dialog itself, so the question is passed to the
    // scan object. The QPointer covers the case that the scan is gone by then; without an answer
    // the password is empty.
    const auto password = [this, self = QPointer<QObject>(this)](const QString& archive, bool again) {
        return AskFromBackground(self, [=, this] { return AskZipPassword(archive, again); }).value_or("");
    };
    const auto goOn = [show = m_progress->FromWorker(&ProgressPanel::SetShare, 100),
                       flag = FCancelOperation](int percent) {
        show(percent);
        return !*flag;
    };
    RunInBackground(
        this,
        [contents, password, goOn, flag = FCancelOperation]() mutable {
            for (Content& content : contents) {
                if (*flag) break;
                const ZipArchive::Questions questions{
                    [&](bool again) { return password(content.archive, again); }, goOn};
                try {
                    content.outcome = ZipArchive::Unpack(content.archive, content.folder, questions,
                                                         content.problem, &content.leftOut);
                } catch (...) {
                    // A failure is noted with its own archive, so that the remaining archives are
                    // still unpacked.
                    content.outcome = ZipArchive::Outcome::Failed;
                    content.problem = content.archive + '\n' + LogCaught(source);
                }
            }
            return contents;
        },
        [this, others, subfolders](const auto& outcome) {
            QStringList folders, inPart, failed;
            for (const Content& content : outcome.ValueOr()) {
                // An archive that was broken off by the user gives neither a folder nor a message;
                // any other outcome but success is reported.
                if (content.outcome == ZipArchive::Outcome::Unpacked)
                    folders << content.folder;
                else if (content.outcome != ZipArchive::Outcome::Cancelled)
                    failed << ZipArchive::InWords(content.outcome, content.problem);
                if (content.outcome == ZipArchive::Outcome::Unpacked && !content.leftOut.isEmpty())
                    inPart << content.archive + '\n' + beginning(content.leftOut);
                // The user has heard of this archive already, or has broken it off, so FindLeftOut
                // must not report it again.
                if (content.outcome != ZipArchive::Outcome::Unpacked) m_paths.removeAll(content.archive);
            }
            const bool isOver = *FCancelOperation || (folders.isEmpty() && others.isEmpty());
            if (isOver) {
                // Nothing to read and no failure means that the archives were broken off, so the
                // scan counts as cancelled. If one failed, the scan ends as an empty one instead,
                // unless the flag is set already.
                if (failed.isEmpty()) *FCancelOperation = true;
                // Comes before the warnings, so that the progress panel is closed and the result
                // is given while a message waits for the user.
                End({});
            }
            if (!inPart.isEmpty())
                Warn(TNyLocalize::Localize("ArchiveInPart", "Parts of the archive are damaged and left out."),
                     inPart.join('\n'));
            if (!failed.isEmpty())
                Warn(TNyLocalize::Localize("ArchiveNotUnpacked", "The archive could not be unpacked."),
                     failed.join('\n'));
            if (!isOver) Collect(folders, others, subfolders);
        });
}

// Asks once for each call. The repetition is left to the caller, who sets `again`, whereas
// AskPassword repeats by itself.
QString FileScan::AskZipPassword(const QString& archive, bool again) {
    TEnterPwdDialog dialog(m_window);
    dialog.SetZIPPasswordCaption();
    nameInTitle(dialog, archive);
    if (again) dialog.SetShowPasswordIsWrong();
    return dialog.ShowModal() == QDialog::Accepted ? dialog.Password() : QString();
}

// Here both kinds of scan meet. Remains of damaged files are set apart, so that Read does not take
// them for whole images but notes them with the studies. If there is nothing besides remains, the
// scan ends empty.
void FileScan::Collected(QStringList files) {
    m_damaged.clear();
    for (const QString& file : std::as_const(files))
        if (file.endsWith(ZipArchive::Remains)) m_damaged << file;
    files.removeIf([](const QString& file) { return file.endsWith(ZipArchive::Remains); });
    if (*FCancelOperation || files.isEmpty()) return End({});
    const QStringList keys = ScrambledFiles::KeysIn(files);
    if (keys.isEmpty())
        ChooseWay(files);
    else
        Unlock(files, keys);
}

// --------------------------------------------------------------------------------------------- scrambled

bool FileScan::AskPassword(const QString& folder, const std::function<bool(const QString&)>& isRight) {
    // Asks until the password is right or the user gives up; there is no limit. The same dialog is
    // used again, so it can show that the last entry was wrong.
    TEnterPwdDialog dialog(m_window);
    dialog.SetEncryptionCaption();
    nameInTitle(dialog, folder);
    while (dialog.ShowModal() == QDialog::Accepted) {
        if (isRight(dialog.Password())) return true;
        dialog.SetShowPasswordIsWrong();
    }
    return false;
}

void FileScan::Unlock(const QStringList& files, const QStringList& keys) {
    struct Locked {
        QString key, name, folder;
    };
    QList<Locked> opened;
    QStringList closed;
    for (const QString& key : keys) {
        const QString origin = QFileInfo(key).path(), name = m_unpacked.PathForPeople(origin);
        bool isOpen = false;
        // A key that cannot be read is logged and its folder counts as closed; the other keys are
        // still tried.
        try {
            const QString password = ScrambledFiles::PasswordOf(key);
            isOpen = AskPassword(name, [&](const QString& typed) { return typed == password; });
        } catch (const std::exception& e) {
            TLogger::getInstance()->LogException(source, e, key);
        }
        if (isOpen)
            opened.append({key, name, m_unpacked.Add(origin)});
        else
            closed << name;
    }
    struct Plain {
        QStringList files, closed;
    };
    RunInBackground(
        this,
        [files, opened, closed] {
            // The list goes from key to key, each taking what the one before has returned. If a
            // key fails, the assignment does not happen, so the list stays as it was and the next
            // key goes on with it.
            Plain plain{files, closed};
            for (const Locked& locked : opened) {
                try {
                    if (locked.folder.isEmpty()) throw Error("No folder for the plain files");
                    plain.files = ScrambledFiles::Unscramble(plain.files, locked.key, locked.folder);
                } catch (const std::exception& e) {
                    TLogger::getInstance()->LogException(source, e, locked.key);
                    plain.closed << locked.name;
                }
            }
            return plain;
        },
        [this, files, closed](const auto& outcome) {
            // A folder that stays closed does not end the scan. If the whole step fails, the list
            // from before goes on, so other files are still read.
            const Plain plain = outcome.ValueOr({files, closed});
            if (!plain.closed.isEmpty()) Warn(BrowserText(BrowserWord::NotUnlocked), beginning(plain.closed));
            ChooseWay(plain.files);
        });
}

// ----------------------------------------------------------------------------------------------- reading

void FileScan::ChooseWay(const QStringList& files) {
    const QStringList directories = directoriesAmong(files);
    QStringList names;
    for (const QString& directory : directories) names << m_unpacked.PathForPeople(directory);
    // The question comes only when there is a choice. One DICOMDIR given alone makes 1 of 1 files
    // and is used at once; one among 200 images leads to the question. Any answer but Yes means
    // that all files are read one by one.
    const bool use = !directories.isEmpty() &&
                     (directories.size() == files.size() ||
                      TDcmDirFoundDialog(beginning(names), m_window).ShowModal() == QMessageBox::Yes);
    Read(use ? directories : QStringList(), files);
}

void FileScan::Read(const QStringList& directories, const QStringList& files) {
    m_progress->SetText(TNyLocalize::Localize("ScanReading", "Reading files..."));
    // "NoSort.cfg" prevents sorting in any case. The setting counts only when a DICOMDIR is used,
    // whose own order is then kept.
    const bool sorts = !keepsFileOrder() &&
                       (directories.isEmpty() ||
                        !TConfig::GetInstance()->GetInfo()->GetCustomSettings()->PellamViewerNoDICOMDirSort);
    RunInBackground(
        this,
        [directories, files, damaged = m_damaged, sorts, goOn = Progress(int(files.size()))] {
            THeaderClass reader;
            reader.ReadSetupCFG(Folders::server() + "setup.cfg");
            TArrStudyInfo studies;
            QStringList sound;
            for (const QString& directory : directories) {
                TArrStudyInfo listed;
                try {
                    reader.DicomDir(directory, listed);
                } catch (const std::exception& e) {
                    TLogger::getInstance()->LogException(source, e, directory);
                }
                // When a DICOMDIR is damaged, the files beside it are read instead.
                if (!listed.isEmpty()) sound << directory;
                join(studies, listed);
            }
            QStringList others;
            // Files of a disc with a usable DICOMDIR are known from it and are not read again.
            // Without such a disc `sound` is empty and all files are read.
            for (const QString& file : files)
                if (!isBelow(file, sound)) others << file;
            if (!others.isEmpty()) join(studies, ReadStudies(others, sorts, goOn, reader));
            // Has to follow the joins, because it looks for the studies that the damaged files
            // belong to.
            for (const QString& file : damaged) noteDamaged(studies, file);
            for (TStudyInfo& study : studies) study.Server = "Filesystem";
            // Sorting comes last, since a joined series has the images of the second source simply
            // added at its end.
            if (sorts) sortForDisplay(studies);
            return studies;
        },
        [this](const auto& studies) { End(studies.ValueOr()); });
}
