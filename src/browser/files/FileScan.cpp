#include "browser/files/FileScan.h"

#include <QDirIterator>
#include <QFileInfo>
#include <QPointer>

#include "browser/BrowserTexts.h"
#include "browser/ProgressPanel.h"
#include "browser/dialogs/Questions.h"
#include "core/Background.h"
#include "core/Config.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/HeaderClass.h"
#include "database/ReadStudies.h"
#include "exchange/ScrambledFiles.h"
#include "exchange/ZipArchive.h"
#include "exchange/mail/ReceivedArchives.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/dialogs/EnterPwdDialog.h"
#include "ui/language/Language.h"

namespace {

constexpr char source[] = "Folder scan";

bool isZip(const QString& path) {
    return path.endsWith(".zip", Qt::CaseInsensitive);
}

// The presence of this file keeps the order in which images were found.
bool keepsFileOrder() {
    return QFileInfo::exists(TConfig::GetInstance()->GetInfo()->InstallDir() + "NoSort.cfg");
}

QStringList filesBelow(const QStringList& paths, bool subfolders, const std::atomic<bool>& cancelled) {
    QStringList files;
    for (const QString& path : paths) {
        if (!QFileInfo(path).isDir()) {
            if (QFileInfo(path).isFile()) files << path;
            continue;
        }
        QDirIterator folder(path, QDir::Files | QDir::Hidden,
                            subfolders ? QDirIterator::Subdirectories : QDirIterator::NoIteratorFlags);
        while (folder.hasNext() && !cancelled) files << folder.next();
    }
    files.sort();  // folders give their files in any order
    return files;
}

void sortForDisplay(TArrStudyInfo& studies) {
    for (TStudyInfo& study : studies) {
        study.SortSeries();
        for (TSeriesInfo& series : study.Series) series.SortImages();
    }
}

}  // namespace

FileScan::FileScan(TNyCustomForm* window, ProgressPanel* progress, QObject* parent)
    : QObject(parent), m_window(window), m_progress(progress) {}

FileScan::~FileScan() {
    *FCancelOperation = true;
}

void FileScan::Scan(const QStringList& paths, Then then, bool withSubfolders) {
    if (m_running || paths.isEmpty()) return;
    Begin(std::move(then));
    if (isZip(paths.first()) && QFileInfo(paths.first()).isFile()) return Unpack(paths.first());
    Collect(paths,
            withSubfolders || TConfig::GetInstance()->GetInfo()->GetCustomSettings()->RecursiveFolderScan);
}

void FileScan::ScanReceivedFiles(Then then) {
    if (m_running) return;
    Begin(std::move(then));
    RunInBackground(
        this,
        [folder = TConfig::GetInstance()->GetInfo()->AttachDir()] {
            return ReceivedArchives::FilesOfStudies(folder);
        },
        [this](const auto& files) { Collected(files.ValueOr()); });
}

void FileScan::Begin(Then then) {
    m_running = true;
    m_then = std::move(then);
    FCancelOperation = std::make_shared<std::atomic<bool>>(false);
    m_progress->Begin(TNyLocalize::Localize("ScanSearching", "Searching for files..."),
                      [flag = FCancelOperation] { *flag = true; });
    emit Started();
}

void FileScan::Cancel() {
    *FCancelOperation = true;
}

void FileScan::End(const TArrStudyInfo& studies) {
    m_running = false;
    m_progress->End();
    const bool cancelled = *FCancelOperation;
    const TArrStudyInfo found = cancelled ? TArrStudyInfo() : studies;
    const Then then = std::exchange(m_then, nullptr);
    emit Finished(found, cancelled);
    if (then) then(found, cancelled);
}

void FileScan::Warn(const QString& text, const QString& details) {
    ShowMessage(m_window, {.text = text, .details = details, .type = QMessageBox::Warning});
}

// -------------------------------------------------------------------------------------------- collecting

void FileScan::Collect(const QStringList& paths, bool subfolders) {
    RunInBackground(
        this, [paths, subfolders, flag = FCancelOperation] { return filesBelow(paths, subfolders, *flag); },
        [this](const auto& files) { Collected(files.ValueOr()); });
}

void FileScan::Unpack(const QString& archive) {
    const QString temp = TConfig::GetInstance()->GetInfo()->TempDir(), target = temp + "ZipContent/";
    m_progress->SetText(TNyLocalize::Localize("ScanUnpacking", "Unpacking the archive..."));
    struct Result {
        ZipArchive::Outcome outcome = ZipArchive::Outcome::Failed;
        QString problem;
        QStringList leftOut;
    };
    const ZipArchive::Questions questions{
        [this, self = QPointer<QObject>(this)](bool again) {
            return AskFromBackground(self, [this, again] { return AskZipPassword(again); }).value_or("");
        },
        [panel = QPointer<ProgressPanel>(m_progress), flag = FCancelOperation](int percent) {
            QMetaObject::invokeMethod(
                qApp,
                [panel, percent] {
                    if (panel && panel->IsActive()) panel->SetShare(percent, 100);
                },
                Qt::QueuedConnection);
            return !*flag;
        }};
    RunInBackground(
        this,
        [archive, temp, target, questions] {
            Result result;
            DeleteFolder(target, temp);
            QDir().mkpath(target);
            result.outcome = ZipArchive::Unpack(archive, target, questions, result.problem, &result.leftOut);
            return result;
        },
        [this, archive, target](const auto& outcome) {
            const Result result =
                outcome.ValueOr({ZipArchive::Outcome::Failed, archive + "\n" + outcome.Problem(), {}});
            if (!result.leftOut.isEmpty() && result.outcome == ZipArchive::Outcome::Unpacked)
                Warn(TNyLocalize::Localize("ArchiveInPart", "Parts of the archive are damaged and left out."),
                     result.leftOut.mid(0, 10).join('\n') + (result.leftOut.size() > 10 ? "\n..." : ""));
            if (result.outcome == ZipArchive::Outcome::Unpacked) return Collect({target}, true);
            if (result.outcome == ZipArchive::Outcome::Cancelled) *FCancelOperation = true;
            End({});
            if (result.outcome != ZipArchive::Outcome::Cancelled)
                Warn(TNyLocalize::Localize("ArchiveNotUnpacked", "The archive could not be unpacked."),
                     ZipArchive::InWords(result.outcome, result.problem));
        });
}

QString FileScan::AskZipPassword(bool again) {
    TEnterPwdDialog dialog(m_window);
    dialog.SetZIPPasswordCaption();
    if (again) dialog.SetShowPasswordIsWrong();
    return dialog.ShowModal() == QDialog::Accepted ? dialog.Password() : QString();
}

void FileScan::Collected(QStringList files) {
    if (*FCancelOperation || files.isEmpty()) return End({});
    const QStringList keys = ScrambledFiles::KeysIn(files);
    if (keys.isEmpty())
        ChooseWay(files);
    else
        Unlock(files, keys);
}

// --------------------------------------------------------------------------------------------- scrambled

bool FileScan::AskPassword(const std::function<bool(const QString&)>& isRight) {
    TEnterPwdDialog dialog(m_window);
    dialog.SetEncryptionCaption();
    while (dialog.ShowModal() == QDialog::Accepted) {
        if (isRight(dialog.Password())) return true;
        dialog.SetShowPasswordIsWrong();
    }
    return false;
}

void FileScan::Unlock(const QStringList& files, const QStringList& keys) {
    QStringList unlocked;
    try {
        for (const QString& key : keys) {
            const QString password = ScrambledFiles::PasswordOf(key);
            if (AskPassword([&](const QString& typed) { return typed == password; })) unlocked << key;
        }
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException(source, e);
    }
    if (unlocked.size() < keys.size()) Warn(BrowserText(BrowserWord::NotUnlocked));
    if (unlocked.isEmpty()) return ChooseWay(files);

    const QString temp = TConfig::GetInstance()->GetInfo()->TempDir();
    RunInBackground(
        this,
        [files, unlocked, temp] {
            QStringList plain = files;
            const QString folder = temp + "Unscrambled/";
            DeleteFolder(folder, temp);
            try {
                for (int i = 0; i < unlocked.size(); ++i)
                    plain = ScrambledFiles::Unscramble(plain, unlocked[i], folder + QString("%1/").arg(i));
            } catch (const std::exception& e) {
                TLogger::getInstance()->LogException(source, e);
            }
            return plain;
        },
        [this, files](const auto& plain) { ChooseWay(plain.ValueOr(files)); });
}

// ----------------------------------------------------------------------------------------------- reading

void FileScan::ChooseWay(const QStringList& files) {
    QString dicomDir;  // the one nearest to the top
    for (const QString& file : files)
        if (QFileInfo(file).fileName().compare("DICOMDIR", Qt::CaseInsensitive) == 0 &&
            (dicomDir.isEmpty() || file.count('/') < dicomDir.count('/')))
            dicomDir = file;
    if (dicomDir.isEmpty()) return ReadFiles(files);
    const bool use =
        files.size() == 1 || TDcmDirFoundDialog(dicomDir, m_window).ShowModal() == QMessageBox::Yes;
    if (use)
        ReadDirectory(dicomDir, files);
    else
        ReadFiles(files);
}

void FileScan::ReadDirectory(const QString& dicomDir, const QStringList& files) {
    const bool sorts = !keepsFileOrder() &&
                       !TConfig::GetInstance()->GetInfo()->GetCustomSettings()->PellamViewerNoDICOMDirSort;
    RunInBackground(
        this,
        [dicomDir, sorts] {
            TArrStudyInfo studies;
            try {
                THeaderClass().DicomDir(dicomDir, studies);
            } catch (const std::exception& e) {
                TLogger::getInstance()->LogException(source, e, dicomDir);
            }
            for (TStudyInfo& study : studies) study.Server = "Filesystem";
            if (sorts) sortForDisplay(studies);
            return studies;
        },
        [this, files](const auto& outcome) {
            const TArrStudyInfo studies = outcome.ValueOr();
            // A damaged directory is no reason to show nothing: the files themselves tell as much.
            if (studies.isEmpty() && files.size() > 1) return ReadFiles(files);
            End(studies);
        });
}

void FileScan::ReadFiles(const QStringList& files) {
    const int count = int(files.size());
    m_progress->SetText(TNyLocalize::Localize("ScanReading", "Reading files..."));
    const QPointer<ProgressPanel> panel = m_progress;
    const auto goOn = [panel, count, flag = FCancelOperation](int done) {
        if (done % 20 == 0)
            QMetaObject::invokeMethod(
                qApp,
                [panel, done, count] {
                    if (panel && panel->IsActive()) panel->SetProgress(done, count);
                },
                Qt::QueuedConnection);
        return !*flag;
    };
    RunInBackground(
        this, [files, goOn, sorts = !keepsFileOrder()] { return ReadStudies(files, sorts, goOn); },
        [this](const auto& studies) { End(studies.ValueOr()); });
}
