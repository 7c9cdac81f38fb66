/*
 * Brings studies from files or archives into the local database and hands the stored rows to a
 * callback. On the network page the way leads through MayFetch, which compares patients, to
 * Retrieve or FetchAll, which queue a job; RetrieveEnded then runs what waits for that job's id.
 * On the file page TakeOver settles whose images they are, occupies the progress panel and starts
 * FileTakeOver. Rows translates the requested studies into stored ones, following m_joined where
 * images went into another study. Callbacks can run at once or much later, and not at all when the
 * user refuses a rename.
 */
#include "browser/LocalStudies.h"

#include <QTimer>
#include <algorithm>

#include "browser/BrowserPages.h"
#include "browser/BrowserTexts.h"
#include "browser/JobTexts.h"
#include "browser/ProgressPanel.h"
#include "browser/ServerWatch.h"
#include "browser/StudyBrowserForm.h"
#include "browser/studies/MissingImages.h"
#include "browser/studies/StudySearch.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Background.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/PartialStudies.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "network/JobRun.h"
#include "network/RetrieveJob.h"
#include "network/StudyComparison.h"
#include "network/forms/RequestErrors.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

constexpr int patience = 400;  // ms until the user reads which archive does not answer
// How long FetchRest leaves a study alone after a failed job, and how long FetchAll spares
// complete studies the wait for an archive that was given up.
constexpr std::chrono::minutes lately(10);

const TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

bool justRetrieve() {
    return info().GetLocalSettings()->RetrievalOption == roJustRetrieve;
}

// Puts the first image of each series and the presentation states first, since a study can be laid out with
// them. Returns their number.
int putAhead(const TArrStudyInfo& studies, QStringList& files) {
    QSet<QString> ahead;
    // toInt gives 0 for an empty or unreadable number, so such an image ranks before number 1.
    // Among equals min_element takes the one listed first.
    const auto isBefore = [](const TImageInfo& a, const TImageInfo& b) {
        return a.ImageNumber.toInt() < b.ImageNumber.toInt();
    };
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : study.Series) {
            if (!series.Images.isEmpty())
                ahead << std::min_element(series.Images.begin(), series.Images.end(), isBefore)->ImgFilename;
            for (const TImageInfo& image : series.Images)
                if (image.SopClassUID == PresentationStateFiles::sopClass) ahead << image.ImgFilename;
        }
    const auto isAhead = [&ahead](const QString& file) { return ahead.contains(file); };
    // Both groups keep their order: with files a, b, c, d and only c ahead, the list becomes c, a,
    // b, d and the result is 1. The set can also name files that are not in the list; counting
    // after the partition leaves them out.
    return int(std::stable_partition(files.begin(), files.end(), isAhead) - files.begin());
}

QString titleOf(const TStudyInfo& study) {
    return ShownName(study.PatientName) + ": " + ShownText(study.StudyDescription);
}

bool hasTooLongUid(const TStudyInfo& study) {
    // Exactly 64 characters still pass.
    const auto isTooLong = [](const QString& uid) { return uid.size() > 64; };
    return isTooLong(study.StudyInstanceUID) ||
           std::ranges::any_of(study.Series, [&](const TSeriesInfo& series) {
               return isTooLong(series.SerInstUID) ||
                      std::ranges::any_of(series.Images, isTooLong, &TImageInfo::SopInstUID);
           });
}

QString firstFile(const TStudyInfo& study) {
    for (const TSeriesInfo& series : study.Series)
        if (!series.Images.isEmpty()) return series.Images.first().ImgFilename;
    return {};
}

QString whose(const TStudyInfo& study) {
    // Missing parts are dropped, so a patient without a birth date gives "name, ID" with no
    // trailing comma.
    QStringList parts{ShownName(study.PatientName), study.PatientID, FormatDicomDate(study.PatientBD)};
    parts.removeAll(QString());
    return parts.join(", ");
}

// Two lines for a message: the study, and the patient whose images are stored here.
QStringList whoseHere(const TStudyInfo& study, const TStudyInfo& stored) {
    const QString patient = whose(study), description = ShownText(study.StudyDescription);
    return {patient.isEmpty() ? description : patient + ": " + description,
            FillPlaceholders(TNyLocalize::Localize("StoredHereAs", "Stored here as %s"), {whose(stored)})};
}

// How many images each series of the study has when all its files have come.
QMap<QString, int> imagesAfter(const TStudyInfo& study) {
    QMap<QString, int> images;
    for (const TSeriesInfo& series : study.Series) {
        // With a partly ticked study only the ticked series bring files, so the others get no
        // expected number.
        if (study.Checked == TriStateCheck::Mix && !series.Checked) continue;
        // A set, because incoming and stored images can overlap: 30 stored and 20 coming, 5 of
        // them the same, make 45 and not 50.
        QSet<QString> uids;
        for (const TImageInfo& image : series.Images)
            if (image.SopClassUID != PresentationStateFiles::sopClass) uids << image.SopInstUID;
        for (const TImageInfo& image :
             Archive::Instance().ImagesOf(study.StudyInstanceUID, series.SerInstUID))
            uids << image.SopInstUID;
        if (!uids.isEmpty()) images[series.SerInstUID] = int(uids.size());
    }
    return images;
}

// The rows by which archives can be asked for these studies. Rows of archives stay as they are; each local
// study is replaced by its StudySearch::RowsOfArchives.
TArrStudyInfo asArchivesKnow(const TArrStudyInfo& studies) {
    TArrStudyInfo rows;
    for (const TStudyInfo& study : studies) {
        if (!study.ServerIP.isEmpty())
            rows << study;
        else
            rows << StudySearch::RowsOfArchives(study);
    }
    return rows;
}

// Leaves only the studies of archives that must be fetched: those that are not here or, when the settings say
// so, all.
TArrStudyInfo notHere(TArrStudyInfo studies) {
    studies.removeIf([](const TStudyInfo& study) {
        // An empty ServerIP marks a row that did not come from an archive, so there is nothing to
        // fetch it from. With AlwaysReload off, a study that is Local drops out as well, even if
        // it is incomplete; FetchRest and FetchAll deal with its missing images.
        return study.ServerIP.isEmpty() || (study.Local && !info().GetCustomSettings()->AlwaysReload);
    });
    return studies;
}

}  // namespace

LocalStudies::LocalStudies(const BrowserParts& parts, QObject* parent) : QObject(parent), m_parts(parts) {
    connect(&m_takeOver, &FileTakeOver::Progress, m_parts.progress, &ProgressPanel::SetProgress);
}

void LocalStudies::RetrieveEnded(const TDCMNetThrdClass& job) {
    // Has to come before the callback, which usually calls Rows and through PlaceOf looks up where
    // the images went.
    m_joined.insert(job.Joined());
    // Taking the entry out first makes each callback run once and leaves the map free for a new
    // job that the callback adds. Jobs that were added elsewhere have no entry, and take then
    // gives an empty function.
    if (const auto next = m_afterRetrieve.take(job.Id())) next(job);
}

// -------------------------------------------------------------------------------------- patients in archives

// A study as an archive lists it, and as it is stored here.
struct LocalStudies::Renaming {
    TStudyInfo row, stored;
};

void LocalStudies::MayFetch(const TArrStudyInfo& studies, For purpose, const std::function<void()>& then) {
    // Only rows of archives can disagree with what is stored here. If none is left, `then` runs
    // before this method returns; otherwise it runs after the comparison in the background.
    TArrStudyInfo rows = studies;
    rows.removeIf([](const TStudyInfo& study) { return study.ServerIP.isEmpty(); });
    if (rows.isEmpty()) return then();
    CompareNames(rows, purpose, then);
}

void LocalStudies::CompareNames(const TArrStudyInfo& rows, For purpose, const std::function<void()>& then) {
    // The stored study to compare each row with. Images that leave this computer are taken from the study
    // that they are in now.
    QStringList places;
    // places[i] belongs to rows[i]. The list is made before the background task starts, because
    // PlaceOf reads m_joined, which belongs to this object's thread.
    for (const TStudyInfo& row : rows)
        places << (purpose == For::Leaving ? PlaceOf(row) : row.StudyInstanceUID);
    RunInBackground(
        this,
        [rows, places] {
            const CorrectionNotes notes = CorrectionNotes::Here();
            QList<Renaming> others;
            for (int i = 0; i < rows.size(); ++i)
                if (const std::optional<TStudyInfo> stored =
                        notes.StoredAsOther(rows[i], places[i], rows[i].ServerIP.isEmpty()))
                    others << Renaming{rows[i], *stored};
            return others;
        },
        [=, this](const auto& others) {
            if (!others) return;  // the comparison has failed, which the program reports by itself
            if (others->isEmpty()) return then();
            // hasWaited is set when the step is queued, not when it runs: it is true if another
            // question is open or waiting at that moment. A step that found the queue empty uses
            // its fresh result directly.
            InTurn([=, this, others = *others, hasWaited = !m_steps.isEmpty()] {
                // The user's answer to an earlier question can have renamed the studies, so they are compared
                // again.
                if (hasWaited) return CompareNames(rows, purpose, then);
                if (MayRename(others, purpose)) then();
            });
        });
}

void LocalStudies::CompareNames(const QStringList& studyUids, const std::function<void()>& then) {
    TArrStudyInfo rows;
    // UIDs without a row in the database are passed over, and with none left the comparison finds
    // nothing and goes on.
    for (const QString& uid : studyUids)
        if (const auto row = Archive::Instance().Row(uid)) rows << *row;
    CompareNames(rows, For::Leaving, then);
}

bool LocalStudies::MayRename(const QList<Renaming>& others, For purpose) {
    // The first row decides the wording for the whole list, so one call must not mix rows of
    // archives with stored ones. MayFetch drops the latter before it compares.
    const bool isLocal = others.first().row.ServerIP.isEmpty();
    TArrStudyInfo rows;
    QStringList lines;
    for (const Renaming& other : others) {
        rows << other.row;
        lines << (isLocal ? whose(other.stored) + QString::fromUtf8(" → ") + whose(other.row)
                          : other.row.Server + ", " + whoseHere(other.row, other.stored).join('\n'));
    }
    Message message{.details = lines.join('\n'), .type = QMessageBox::Warning};
    const auto isOfCopy = [](const Renaming& other) {
        return CorrectionNotes::IsOfCopy(other.row, other.stored);
    };
    if (isLocal) {
        message.text =
            TNyLocalize::Localize("RenameParts",
                                  "Reports or images of these studies name another patient than the rest. Do "
                                  "you want to rename them?");
        message.buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel;
        message.defaultButton = QMessageBox::Cancel;
    } else if (std::any_of(others.begin(), others.end(), isOfCopy)) {
        message.text = TNyLocalize::Localize(
            "ArchiveHasCopy",
            "The archive seems to have an anonymous copy of images that are stored here. If an emergency "
            "patient has got a name there, enter name and ID here with \"Modify\" first.");
    } else if (purpose == For::Leaving) {
        // Images that are about to leave get no offer to rename, only the advice. The message has
        // no Yes button, so the method returns false and the chain ends here.
        message.text = TNyLocalize::Localize(
            "ArchiveNamesOther",
            "The archive names another patient than the images stored here. If it is the same patient, open "
            "the study first. If one of the two is an anonymous copy, delete the images stored here first, "
            "but only if an archive has them too.");
    } else {
        message.text = TNyLocalize::Localize(
            "RenameAsArchive",
            "The archive names another patient than the images stored here. Do you want to rename the stored "
            "images? Choose Cancel if one of the two is an anonymous copy.");
        message.buttons = QMessageBox::Cancel | QMessageBox::Yes;
        message.defaultButton = QMessageBox::Cancel;
        message.captions = {TNyLocalize::Localize("RenameStored", "Rename stored images")};
    }
    QWidget* front = static_cast<TStudyBrowserForm*>(m_parts.window)->TopmostWindow();
    const auto answer = ShowMessage(front, message);
    // Only the question about local parts offers No, and there it means to go on without renaming.
    // Any other answer but Yes stops, and so does Yes when no RenameStored handler is set or when
    // the handler returns false.
    if (answer == QMessageBox::No) return true;  // they leave as they are
    if (answer != QMessageBox::Yes || !RenameStored || !RenameStored(rows, purpose == For::Viewer))
        return false;
    // Lifts the pause that FetchRest keeps after a failed job, so that the next call asks for the
    // missing images of these studies again.
    for (const TStudyInfo& row : std::as_const(rows)) m_failed.remove(row.StudyInstanceUID);
    return true;
}

// --------------------------------------------------------------------------------- into the local database

bool LocalStudies::TakesFilesOver() const {
    // With DatabaseDir set to "direct" the files are used where they lie, and MakeLocal and
    // MakeWhole pass the studies on unchanged.
    return m_parts.pages->Page() == BrowserPage::Filesystem &&
           info().GetServerSettings()->DatabaseDir != "direct";
}

// Takes one of three ways: on the network page it compares patients and retrieves, on the file
// page it takes the files over, and otherwise it hands the studies straight on. If TakeOver
// declines to start, `then` is not called.
void LocalStudies::MakeLocal(const TArrStudyInfo& studies, const Then& then) {
    if (m_parts.pages->Page() == BrowserPage::Network)
        return MayFetch(studies, For::Keeping, [=, this] { Retrieve(studies, then); });
    if (!TakesFilesOver()) return then(studies);
    TakeOver(studies, then);
}

// For callers that need complete studies. On the network page the lambdas below run in the reverse
// of their written order: MayFetch, FetchAll, fetched, MayFetch again, found, ask. The last one
// lets the user decide whether to go on with images missing.
void LocalStudies::MakeWhole(const TArrStudyInfo& studies, const Then& then) {
    const auto ask = [this, then](const TArrStudyInfo& local, const QStringList& problems) {
        // A question of CompareNames can be open at this moment, so this one has to queue as well.
        InTurn([this, then, local, problems] {
            if (MissingImages::mayGoOn(m_parts.window, local, problems)) then(local);
        });
    };
    if (m_parts.pages->Page() == BrowserPage::Filesystem) {
        const Then next = [ask](const TArrStudyInfo& local) { ask(local, {}); };
        if (!TakesFilesOver()) return next(studies);
        TakeOver(studies, next, {}, For::Leaving);
        return;
    }
    const bool isFromNetwork = m_parts.pages->Page() == BrowserPage::Network;
    const auto found = [this, studies, isFromNetwork, ask](const QStringList& problems) {
        // Rows of an archive must be exchanged for stored rows, since a fetch can have brought
        // nothing or put the images into another study. An empty result means that there is
        // nothing to hand on, so the problems are shown and the chain ends.
        const TArrStudyInfo local = isFromNetwork ? Rows(studies) : studies;
        if (!local.isEmpty()) return ask(local, problems);
        ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::NotRetrieved),
                                     .details = problems.join('\n'),
                                     .type = QMessageBox::Warning});
    };
    // Compares the patients once more: the fetched images can be the originals of a copy that is here, or can
    // have turned out to be in another study.
    const auto fetched = [=, this](const QStringList& problems) {
        MayFetch(studies, For::Leaving, [=] { found(problems); });
    };
    MayFetch(studies, For::Leaving, [=, this] { FetchAll(studies, fetched); });
}

void LocalStudies::HandOn(const TArrStudyInfo& studies, const Then& then) {
    MakeWhole(studies, [=, this](const TArrStudyInfo& whole) {
        // MakeWhole has compared the archive's rows with the stored ones. This comparison starts
        // from the rows that are to leave and also finds parts within them that name another
        // patient.
        CompareNames(whole, For::Leaving, [=] { then(whole); });
    });
}

// Runs steps one after the other, so that no question covers another one.
void LocalStudies::InTurn(const std::function<void()>& step) {
    // A step that opens a dialog lets events run, and these can call InTurn again. The running
    // step stays in the list until it returns, so such a call finds more than one entry, only
    // queues its step and leaves the running to the outer loop.
    m_steps << step;
    if (m_steps.size() > 1) return;
    // Calls a copy of the step, because a step that queues another one can make the list move its
    // elements while the first is still running.
    for (; !m_steps.isEmpty(); m_steps.removeFirst()) std::function<void()>(m_steps.first())();
}

QString LocalStudies::PlaceOf(const TStudyInfo& study) const {
    const QString& uid = study.StudyInstanceUID;
    // A study stored under its own UID stays there, even if some of its images have joined another
    // one. Failing that, the place noted by a finished job counts, then the first study that holds
    // one of the series, and at last the UID itself, for which Rows finds nothing.
    if (Archive::Instance().Row(uid)) return uid;
    QStringList series;
    for (const TSeriesInfo& one : study.Series) series << one.SerInstUID;
    return m_joined.value(uid, PartialStudies::StudiesOf(series).values().value(0, uid));
}

TArrStudyInfo LocalStudies::Rows(const TArrStudyInfo& studies) {
    const Archive& archive = Archive::Instance();
    TArrStudyInfo rows;
    for (const TStudyInfo& study : studies) {
        std::optional<TStudyInfo> row = archive.Row(PlaceOf(study));
        // Studies of which nothing is stored are left out, so the result can be shorter than the
        // request; callers compare sizes or test for an empty list.
        if (!row) continue;
        if (row->StudyInstanceUID != study.StudyInstanceUID)
            emit Told(FillPlaceholders(
                TNyLocalize::Localize("StudyJoined", "The images of %s are in this study here: %s"),
                {titleOf(study), DisplayName(*row)}));
        // The ticks come from the requested study, since the database row knows nothing of the
        // user's choice. Only a partly ticked study also brings its own series along, because they
        // carry the single ticks.
        row->Checked = study.Checked;
        if (study.Checked == TriStateCheck::Mix) row->Series = study.Series;
        const auto isSame = [&](const auto& other) {
            return other.StudyInstanceUID == row->StudyInstanceUID;
        };
        // Two requested studies can have joined the same stored one. They give a single row, with
        // the ticks of the first.
        if (std::none_of(rows.begin(), rows.end(), isSame)) rows.append(*std::move(row));
    }
    return rows;
}

void LocalStudies::ReleasePanel(int job) {
    // Job 0 stands for no job. The panel is ended only by the job that occupies it; otherwise a
    // background fetch that finishes would close the panel of a running import.
    if (job == 0 || job != m_panelJob) return;
    m_panelJob = 0;
    m_parts.progress->End();
}

bool LocalStudies::MayBegin() const {
    if (!m_parts.progress->IsActive()) return true;
    ShowMessage(m_parts.window,
                {.text = BrowserText(BrowserMessage::JobMustNotStop), .type = QMessageBox::Information});
    return false;
}

// Asks before a copy that has the UIDs of its original, such as an anonymised one, makes the stored images
// another patient's. Returns the studies for which the user agrees, and removes the others from `studies`.
QStringList LocalStudies::MayChangePatient(TArrStudyInfo& studies, For purpose) const {
    const CorrectionNotes notes = CorrectionNotes::Here();
    // Compare yields an ordered value, and anything below the limit counts as the same patient.
    // The limit depends on the purpose, so a match can pass for one purpose and raise the question
    // for another.
    const PatientMatch limit = purpose == For::Leaving ? PatientMatch::LeftOut : PatientMatch::Corrected;
    const auto isHis = [limit](const PatientIdentity& object, const TStudyInfo& stored) {
        return Compare(object, stored.Patient()) < limit;
    };
    QStringList uids, lines;
    for (const TStudyInfo& study : std::as_const(studies)) {
        const QString& uid = study.StudyInstanceUID;
        const std::optional<TStudyInfo> stored = Archive::Instance().Row(uid);
        // The listed data are compared first, so that a file is opened only for a study that
        // already seems to differ.
        if (!stored || isHis(study.Patient(), *stored)) continue;
        // The file decides, since a DICOMDIR can lack letters of the name.
        const TdcmHdrObj file(firstFile(study));
        if (isHis(PatientIdentity::Of(file), *stored) || notes.ChangesFor(file)) continue;
        uids << uid;
        lines << whoseHere(study, *stored);
    }
    if (uids.isEmpty()) return {};
    Message message{.details = lines.join('\n'), .type = QMessageBox::Warning};
    if (purpose == For::Leaving) {
        message.text = TNyLocalize::Localize(
            "CopiesLeftOut",
            "These studies are left out: the images stored here, with other patient data, would take their "
            "place. \"Send\" takes the files as they are. Or delete the images stored here first, but only "
            "if an archive has them too.");
    } else {
        message.text =
            TNyLocalize::Localize("TakeOverOthers",
                                  "These studies are stored here as another patient's. Do you want "
                                  "to change whose they are?");
        message.buttons = QMessageBox::Cancel | QMessageBox::Yes;
        message.defaultButton = QMessageBox::Cancel;
        message.captions = {TNyLocalize::Localize("TakeOverAllTheSame", "Take over all the same")};
        if (uids.size() < studies.size())
            message.captions << TNyLocalize::Localize("LeaveThemOut", "Leave them out");
    }
    // Yes returns the disputed UIDs and leaves the list alone. Any other answer removes them: of 3
    // studies with 1 disputed, 2 go on, and with all 3 disputed the list is empty and TakeOver
    // stops.
    if (ShowMessage(m_parts.window, message) == QMessageBox::Yes) return uids;
    studies.removeIf([&](const TStudyInfo& study) { return uids.contains(study.StudyInstanceUID); });
    return {};
}

// Returns false when nothing was started, and then neither callback runs. After true, `then` runs
// at the end of the import unless it is cancelled; withFirstImages can run earlier, when the files
// put ahead have come.
bool LocalStudies::TakeOver(TArrStudyInfo studies, const Then& then, const Then& withFirstImages,
                            For purpose) {
    if (!MayBegin()) return false;
    const QStringList mayChangePatient = MayChangePatient(studies, purpose);
    // Other work may have begun while the user was asked.
    if (studies.isEmpty() || !MayBegin()) return false;
    QStringList files;
    TStudyInfoHelper::GetCheckedFilenames(studies, files);
    if (files.isEmpty()) {
        QStringList titles;
        for (const TStudyInfo& study : studies) titles << titleOf(study);
        ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::NoDicomFiles),
                                     .details = titles.join('\n'),
                                     .type = QMessageBox::Warning});
        return false;
    }
    FileTakeOver::Ahead ahead{putAhead(studies, files), {}};
    if (withFirstImages && mayChangePatient.isEmpty())  // else the images would open under the former name
        ahead.then = [this, studies, withFirstImages] {
            const TArrStudyInfo local = Rows(studies);
            // The early callback is for the complete selection only. If one study has no row yet,
            // or two have joined into one, the sizes differ and the caller waits for the end.
            if (local.size() == studies.size()) withFirstImages(local);
        };
    // Keeps the studies marked as in use while the import runs. The pointer is shared so that the
    // callback, whose own captures are constant, can still clear the list.
    const auto uses = std::make_shared<std::vector<std::shared_ptr<void>>>();
    for (const TStudyInfo& study : studies) {
        uses->push_back(Archive::Instance().Use(study.StudyInstanceUID, "imported"));
        // The expected number per series is noted before the first file is placed, while the
        // archive still shows the former state. TakenOver settles it afterwards.
        Archive::Instance().Parts()->Begin(study.StudyInstanceUID, {}, {}, imagesAfter(study));
    }
    m_parts.progress->Begin(BrowserText(BrowserWord::Loading), [this] { m_takeOver.Cancel(); });
    const auto ended = [this, studies, then, uses](const FileTakeOver::Result& result) {
        // Uses and panel are released before any message opens, since a dialog can stay open for
        // long and would otherwise keep the studies and the panel occupied.
        uses->clear();
        m_parts.progress->End();
        QWidget* front = static_cast<TStudyBrowserForm*>(m_parts.window)->TopmostWindow();
        const QStringList& failed = result.failed;
        // Settles the marks first, because MissingImages::describe and Rows below are to see the
        // state after the import.
        TakenOver(studies, result.cancelled || !failed.isEmpty());
        // A cancelled import ends here without calling `then`. The user is told only if images are
        // missing; a cancel that came after the last needed file stays silent.
        if (result.cancelled) {
            if (const QStringList parts = MissingImages::describe(studies); !parts.isEmpty())
                ShowMessage(front,
                            {.text = TNyLocalize::Localize("TakenOverInPart", "Not all images are here:"),
                             .details = parts.join('\n'),
                             .type = QMessageBox::Information});
            return;
        }
        // Damaged files do not stop the chain: the message appears and the studies still go on to
        // `then`. Of 12 names the first 10 are shown, followed by "...".
        if (!result.cutOff.isEmpty())
            ShowMessage(
                front,
                {.text = FillPlaceholders(
                     TNyLocalize::Localize("FilesCutOff",
                                           "%d files are damaged: only a part of their images is here."),
                     {QString::number(result.cutOff.size())}),
                 .details = result.cutOff.mid(0, 10).join('\n') + (result.cutOff.size() > 10 ? "\n..." : ""),
                 .type = QMessageBox::Warning});
        if (!failed.isEmpty()) {
            const QString more = failed.size() > 10 ? "\n..." : "";
            QString reason = result.problem;
            // The long UIDs are offered as the reason only when the import itself has named no
            // problem.
            if (reason.isEmpty() && std::ranges::any_of(studies, hasTooLongUid))
                reason = TNyLocalize::Localize(
                    "UidTooLong",
                    "DICOM allows UIDs of up to 64 characters, and some files have longer ones.");
            ShowMessage(front,
                        {.text = TNyLocalize::Localize(
                             "FilesNotTakenOver", "Some files could not be taken over into the database."),
                         .details = (reason.isEmpty() ? QString() : reason + "\n\n") +
                                    failed.mid(0, 10).join('\n') + more,
                         .type = QMessageBox::Warning});
        }
        TArrStudyInfo local = Rows(studies);
        // Marks the rows as partial when files were refused, for callers that need all files. The database
        // may have no such mark, since a refused file can be another form of a stored one.
        for (TStudyInfo& study : local) study.Partial = study.Partial || !failed.isEmpty();
        then(local);
    };
    m_takeOver.Start(files, mayChangePatient, ended, ahead);
    return true;
}

void LocalStudies::TakenOver(const TArrStudyInfo& studies, bool inPart) {
    for (const TStudyInfo& study : studies) {
        const QString uid = study.StudyInstanceUID;
        const auto parts = Archive::Instance().Parts();
        // End closes the entry that TakeOver began. After a cancel or a refused file images may be
        // missing, so the mark is updated instead.
        inPart ? parts->UpdateMark(uid) : parts->End(uid, {}, {});
        for (const TImageInfo& image : study.Damaged) {
            const ImageBox box = Archive::Instance().Box();
            // An image without a UID can be named only by its source file; the others are named by
            // their place in the image box.
            parts->AddCutOff(uid, image.SopInstUID.isEmpty()
                                      ? image.ImgFilename
                                      : box.imageFile(uid, image.SerInstUID, image.SopInstUID));
        }
        // Sent for each study, also after a cancel, since some of its files may have been entered.
        emit Archive::Instance().Notices().changed(uid);
    }
}

// Fetches in the background images of local studies that only archives have. They join the studies that are
// shown.
void LocalStudies::FetchRest(const TArrStudyInfo& studies) {
    TArrStudyInfo rows = asArchivesKnow(studies);
    // Studies that are not here are left to the caller's own job. A study without an entry in
    // m_failed passes, because a default QDeadlineTimer has already expired.
    rows.removeIf([this](const TStudyInfo& row) {
        return !row.Local || !m_failed.value(row.StudyInstanceUID).hasExpired();
    });
    if (rows.isEmpty()) return;
    FindMissing(this, rows, [this](const MissingStudies& missing) {
        if (missing.rows.isEmpty()) return;
        m_parts.server->Ensure([this, rows = missing.rows](bool running) {
            const auto ended = [this, rows](const TDCMNetThrdClass& job) {
                // One failed job pauses all its rows for ten minutes, not only the one that
                // failed. Otherwise each opening of the study would start the same job again.
                for (const TStudyInfo& row : rows)
                    if (!job.Success()) m_failed[row.StudyInstanceUID] = QDeadlineTimer(lately);
            };
            // Without a running server nothing happens and nothing is said, as the stored images
            // can be used all the same.
            if (running) AddRetrieveJob(rows, ended, false);
        });
    });
}

// Asks the archives what the local studies lack, then fetches this and the absent studies in one
// job. `then` gets the problems as texts, an empty list meaning none; it also runs when the server
// is down or the job has failed, but not after an abort.
void LocalStudies::FetchAll(const TArrStudyInfo& studies,
                            const std::function<void(const QStringList& problems)>& then) {
    TArrStudyInfo here = asArchivesKnow(studies);
    // Keeps the stored studies whose archive is worth asking. A partial study always asks, while
    // one that seems complete skips an archive given up within the last ten minutes.
    here.removeIf([this](const TStudyInfo& row) {
        return !row.Local || (!row.Partial && !m_silent.value(row.Server).hasExpired());
    });
    const auto fetch = [this, studies, then](const MissingStudies& missing) {
        // Several questions can be open at once, so the searching text goes only when the last one
        // is done.
        if (m_questions.children().isEmpty()) m_parts.progress->EndBeside();
        for (const QString& archive : missing.givenUp) m_silent[archive] = QDeadlineTimer(lately);
        QStringList problems;
        // For a complete study a silent archive does not matter.
        if (!MissingImages::describe(studies).isEmpty())
            for (const QString& silent : missing.silent) problems << LocalizedNodeReason(silent);
        const TArrStudyInfo rows = notHere(studies) + missing.rows;
        // Nothing to fetch, so the problems of silent archives go straight back and no server is
        // needed.
        if (rows.isEmpty()) return then(problems);
        m_parts.server->Ensure([this, rows, problems, then](bool running) {
            if (!running) return then(problems + QStringList{BrowserText(BrowserMessage::ServerNotRunning)});
            const auto ended = [problems, then](const TDCMNetThrdClass& job) {
                const QString failures = FailuresOf(job);
                // After an abort the chain ends silently, since the user has stopped it.
                if (!job.AbortAssociation())
                    then(problems + (failures.isEmpty() ? QStringList() : QStringList(failures)));
            };
            // The last argument makes JobEnds keep its own failure messages back; the failures
            // reach the user through `problems` instead.
            AddRetrieveJob(rows, ended, true, true);
        });
    };
    if (here.isEmpty()) return fetch({});
    QObject* question = FindMissing(&m_questions, here, fetch);
    // An answer within 400 ms shows no text at all, which spares the user a flicker. The question
    // is the timer's context, so deleting it also drops the pending call. Only the first archive
    // is named.
    QTimer::singleShot(patience, question, [this, question, archive = here.first().Server] {
        if (!question->parent()) return;  // the archive has answered meanwhile
        m_parts.progress->BeginBeside(
            TNyLocalize::Localize("StatusSearching", "Searching %s...").replace("%s", archive), [this] {
                qDeleteAll(m_questions.children());
                m_parts.progress->EndBeside();
            });
    });
}

// Calls `then` when no study is absent, or when the storage server runs and can receive them. Else tells the
// user.
void LocalStudies::WithServer(const TArrStudyInfo& absent, const std::function<void()>& then) {
    // Studies that are all here must open even when the storage server cannot run.
    if (absent.isEmpty()) return then();
    m_parts.server->Ensure([this, then](bool running) {
        if (running) return then();
        ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::ServerNotRunning),
                                     .details = m_parts.server->Text(),
                                     .type = QMessageBox::Warning});
    });
}

// For work that does not wait for the images: `begun` runs as soon as the jobs are queued.
// `joined` runs at the end of the job for absent studies, and only if images went into a study
// other than the requested one.
void LocalStudies::FetchBeside(const TArrStudyInfo& studies, const std::function<void()>& begun,
                               const std::function<void()>& joined) {
    const TArrStudyInfo absent = notHere(studies);
    WithServer(absent, [=, this] {
        const auto ended = [joined](const TDCMNetThrdClass& job) {
            if (joined && !job.Joined().isEmpty()) joined();
        };
        if (!absent.isEmpty()) AddRetrieveJob(absent, ended, false);
        FetchRest(studies);
        if (begun) begun();
    });
}

// `then` gets the rows stored after the job, also when it failed in part, so the list can be
// shorter than requested or empty. Missing images of studies that are already here are fetched
// separately and not waited for.
void LocalStudies::Retrieve(const TArrStudyInfo& studies, const Then& then) {
    const TArrStudyInfo absent = notHere(studies);
    FetchRest(studies);
    WithServer(absent, [this, studies, absent, then] {
        if (absent.isEmpty()) return then(Rows(studies));
        const auto ended = [this, studies, then](const TDCMNetThrdClass& job) {
            if (!job.AbortAssociation()) then(Rows(studies));
        };
        // In the mode that only retrieves, the job runs without the panel and the ticks are
        // cleared at once, so that the user can choose further studies. The callback still comes
        // at the job's end.
        AddRetrieveJob(absent, ended, !justRetrieve());
        if (justRetrieve()) m_parts.list->Untick(studies);
    });
}

// Common end of all retrieve paths: queues one job for all rows and registers what follows its
// end. `missing` must not be empty when the panel is shown, as its first study gives the title.
void LocalStudies::AddRetrieveJob(const TArrStudyInfo& missing, const Ended& ended, bool showPanel,
                                  bool ownerReports) {
    const TDcmNetThreadHandler::Job job = MakeRetrieveJob(missing);
    // Set before the job is queued, because JobEnds reads it to decide whether to report failures
    // itself.
    job->OwnerReports = ownerReports;
    // A panel that is already in use stays with its owner, and this job then runs without one.
    showPanel = showPanel && !m_parts.progress->IsActive();
    TDcmNetThreadHandler::Instance().Add(job);
    const int id = job->Id();
    m_afterRetrieve.insert(id, [this, ended, id](const TDCMNetThrdClass& done) {
        // The panel is freed before the callback, which may want to begin work that needs it.
        ReleasePanel(id);
        if (ended) ended(done);
    });
    if (!showPanel) return;
    m_panelJob = id;
    job->OnMove = [this, id](int position, int maximum) {
        // Progress that arrives after the panel was released, or went to another job, is dropped.
        if (id == m_panelJob) m_parts.progress->SetShare(position, maximum);
    };
    const TStudyInfo& first = missing.first();
    const QString text = TNyLocalize::Localize("Retrieving", "Retrieving %s");
    m_parts.progress->Begin(QString(text).replace("%s", titleOf(first)),
                            [id] { TDcmNetThreadHandler::Instance().Abort(id); });
    m_parts.progress->AllowClosing();
}
