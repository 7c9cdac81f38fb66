#include "browser/StudyOpening.h"

#include <QTimer>
#include <algorithm>

#include "browser/BrowserPages.h"
#include "browser/BrowserTexts.h"
#include "browser/JobTexts.h"
#include "browser/ProgressPanel.h"
#include "browser/ServerWatch.h"
#include "browser/StudyBrowserForm.h"
#include "browser/dialogs/Questions.h"
#include "browser/studies/MissingImages.h"
#include "browser/studies/StudySearch.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/PartialStudies.h"
#include "database/PatientDifferences.h"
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
#include "viewer/ViewerForm.h"

namespace {

constexpr int patience = 400;  // ms, until an archive is named that does not answer
constexpr std::chrono::minutes lately(10);

const TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

bool justRetrieve() {
    return info().GetLocalSettings()->RetrievalOption == roJustRetrieve;
}

// With the first image of each series and the presentation states a study can be laid out: they are taken
// first. Returns their number.
int putAhead(const TArrStudyInfo& studies, QStringList& files) {
    QSet<QString> ahead;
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
    return int(std::stable_partition(files.begin(), files.end(), isAhead) - files.begin());
}

QString titleOf(const TStudyInfo& study) {
    return ShownName(study.PatientName) + ": " + ShownText(study.StudyDescription);
}

QString firstFile(const TStudyInfo& study) {
    for (const TSeriesInfo& series : study.Series)
        if (!series.Images.isEmpty()) return series.Images.first().ImgFilename;
    return {};
}

QString whose(const TStudyInfo& study) {
    QStringList parts{ShownName(study.PatientName), study.PatientID, FormatDicomDate(study.PatientBD)};
    parts.removeAll(QString());
    return parts.join(", ");
}

// How many images each series has when all of these files have come.
QMap<QString, int> imagesAfter(const TStudyInfo& study) {
    QMap<QString, int> images;
    for (const TSeriesInfo& series : study.Series) {
        if (study.Checked == TriStateCheck::Mix && !series.Checked) continue;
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

// Those of the archives themselves, and local ones with the archive that they came from.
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

// Studies of archives that have to be fetched, whatever the archive says.
TArrStudyInfo notHere(TArrStudyInfo studies) {
    studies.removeIf([](const TStudyInfo& study) {
        return study.ServerIP.isEmpty() || (study.Local && !info().GetCustomSettings()->AlwaysReload);
    });
    return studies;
}

}  // namespace

StudyOpening::StudyOpening(const BrowserParts& parts, QObject* parent)
    : QObject(parent), m_parts(parts), m_queue(parts) {
    connect(&m_takeOver, &FileTakeOver::Progress, m_parts.progress, &ProgressPanel::SetProgress);
}

void StudyOpening::ViewerButtonClick(bool append) {
    Open(append, m_mammography.IsDefaultViewer() && !append);
}

void StudyOpening::OpenWithSecViewer() {
    Open(false, !m_mammography.IsDefaultViewer());
}

void StudyOpening::Open(bool append, bool inMammography) {
    m_inMammography = inMammography;
    TViewerForm* viewer = m_parts.viewer;
    if (!viewer) return;
    if (m_parts.list->TickedCount() == 0) {
        if (viewer->isVisible()) viewer->BringToFront();  // the way back to what is open
        return;
    }
    const bool isShowing = viewer->isVisible();
    if (isShowing) viewer->CheckAddedFiles();
    if (ProfilingIsOn()) {
        const TStudyInfo first = m_parts.list->TickedStudies().first();
        TLogger::getInstance()->Log(
            LOG_BASIC, "PROFILING > Loading study: " + first.PatientName + " - " + first.StudyDescription);
    }
    ConfirmTransferSyntaxes();
    const TArrStudyInfo studies = m_parts.list->TickedStudies();
    if (studies.isEmpty()) return;
    append = append && isShowing;
    // A retrieve gives up the panel for the next opening; other work does not.
    const bool panelIsFree = m_panelJob != 0 && !append;
    if (TakesFilesOver() && !panelIsFree && !MayBegin()) return;
    const bool replaces = isShowing && !append && !inMammography &&
                          (m_parts.pages->Page() == BrowserPage::Database || !justRetrieve());
    if (replaces && !viewer->MayLeaveStudies()) return;
    FFirstSelected = studies.first().StudyInstanceUID;
    if (!append) BeginOpening();
    switch (m_parts.pages->Page()) {
        case BrowserPage::Network:
            return OpenFromNetwork(studies, append);
        case BrowserPage::Filesystem:
            return OpenFromFolder(studies, append);
        default:
            return OpenLocal(studies, append);
    }
}

// Asks about each study that the server does not accept; "to all" ends the questions.
bool StudyOpening::ConfirmTransferSyntaxes() {
    bool noToAll = false, unticked = false;
    TMultipleConfirmationDlg question(m_parts.window);
    const auto leaveOut = [&](const TStudyInfo& study) {
        m_parts.list->TickStudy(study.StudyInstanceUID, false);
        unticked = true;
    };
    for (const TStudyInfo& study : m_parts.list->TickedStudies()) {
        if (study.IsReadable == Readable::UnknownClass) {
            auto answer = QMessageBox::No;
            if (!noToAll) {
                question.SetMessage(BrowserText(BrowserMessage::NotFullySupported, {titleOf(study)}));
                answer = QMessageBox::StandardButton(question.ShowModal());
            }
            if (answer == QMessageBox::YesToAll) return unticked;
            noToAll = noToAll || answer == QMessageBox::NoToAll || answer == QMessageBox::Cancel;
            if (answer != QMessageBox::Yes) leaveOut(study);
        } else if (study.IsReadable == Readable::UnknownSyntax) {
            ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::UnknownSyntax),
                                         .details = titleOf(study),
                                         .type = QMessageBox::Warning});
            leaveOut(study);
        }
    }
    return unticked;
}

void StudyOpening::Show(TArrStudyInfo studies, bool append) {
    if (studies.isEmpty()) return;
    if (m_inMammography) return m_mammography.Open(studies);
    SortStudies(studies, colStudyDate, !info().GetCustomSettings()->SortStudiesOldestFirst);
    m_parts.viewer->ShowStudies(studies, append);
}

void StudyOpening::OpenLocal(const TArrStudyInfo& studies, bool append) {
    m_parts.list->TickAll(false);
    Show(studies, append);
    FetchRest(studies);
}

// A late answer never replaces what has been opened meanwhile.
void StudyOpening::WhenStillWanted(int number, const TArrStudyInfo& studies, bool append,
                                   const std::function<void()>& open) {
    if (number == FOpeningNumber) {
        const auto again = [=, this] { WhenStillWanted(FOpeningNumber, studies, append, open); };
        if (!m_inMammography && m_queue.Waits({append, {}, again})) return;
        return open();
    }
    for (const TStudyInfo& study : studies)
        TLogger::getInstance()->Log(
            LOG_BASIC, "Study browser",
            "Another study was opened meanwhile. Left in the database: " + study.StudyInstanceUID);
}

void StudyOpening::OpenFromFolder(const TArrStudyInfo& studies, bool append) {
    const bool replaces = !append && !justRetrieve();
    const int number = FOpeningNumber;
    const auto isOpen = std::make_shared<bool>(false);
    const Then open = [this, studies, number, append, isOpen](const TArrStudyInfo& local) {
        if (std::exchange(*isOpen, true)) {
            for (const TStudyInfo& study : local) m_parts.viewer->MarkStudyLocal(study.StudyInstanceUID);
            return;
        }
        Untick(studies);
        if (justRetrieve()) return;
        WhenStillWanted(number, local, append, [=, this] { Show(local, append); });
    };
    const bool takesOver = TakesFilesOver(), wantsAll = m_inMammography || justRetrieve();
    // Who cancels keeps what is shown.
    if (takesOver && !TakeOver(studies, open, wantsAll ? Then() : open)) return;
    if (replaces) m_parts.viewer->ClearViewer();
    if (!takesOver) MakeLocal(studies, open);
}

void StudyOpening::OpenFromNetwork(const TArrStudyInfo& studies, bool append) {
    const int number = FOpeningNumber;
    const TRetrievalOption option = info().GetLocalSettings()->RetrievalOption;
    const auto open = [this, studies, number, append](const TArrStudyInfo& local) {
        Untick(studies);
        if (justRetrieve()) return;
        WhenStillWanted(number, local, append, [=, this] {
            m_parts.viewer->UpdateViewerBeforeShowImagesAfterFullRetrieve(append);
            Show(local, append);
        });
    };
    if ((m_inMammography || option != roShowWhileRetrieving) && !AreTheirsHere(studies)) return;
    if (option == roShowAfterRetrieval && !append) m_parts.viewer->ClearViewer();
    if (m_inMammography && option != roJustRetrieve)  // it wants whole studies
        return FetchAll(studies, [this, studies, open](const QStringList& problems) {
            if (!problems.isEmpty())
                ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::ImagesMissing),
                                             .details = problems.join('\n'),
                                             .type = QMessageBox::Warning});
            open(LocalRows(studies));
        });
    if (option != roShowWhileRetrieving) return MakeLocal(studies, open);
    m_parts.server->Ensure([this, studies, number, append, open](bool running) {
        // What is stored as another patient's does not come from there, and findings do not go there.
        TArrStudyInfo shown = studies, theirs;
        const CorrectionNotes notes(Archive::Instance().Box(), {});
        for (TStudyInfo& study : shown) {
            if (notes.IsOthers(study))
                study = LocalRows({study}).value(0, study);
            else
                theirs << study;
        }
        const TArrStudyInfo absent = notHere(theirs);
        if (!running && !absent.isEmpty()) return Retrieve(studies, open);  // says why
        m_parts.list->TickAll(false);
        const auto showJoined = [this, studies, number, append](const TDCMNetThrdClass& job) {
            if (job.Joined().isEmpty()) return;
            const TArrStudyInfo local = LocalRows(studies);
            WhenStillWanted(number, local, append, [=, this] { Show(local, append); });
        };
        if (!absent.isEmpty()) AddRetrieveJob(absent, showJoined, false);
        FetchRest(theirs);
        WhenStillWanted(number, studies, append, [=, this] { Show(shown, append); });
        if (theirs.size() < studies.size()) AreTheirsHere(studies);  // says that others are seen
    });
}

// The user may have ticked others meanwhile.
void StudyOpening::Untick(const TArrStudyInfo& studies) {
    for (const TStudyInfo& study : studies) m_parts.list->TickStudy(study.StudyInstanceUID, false);
}

void StudyOpening::RetrieveEnded(const TDCMNetThrdClass& job) {
    m_joined.insert(job.Joined());
    if (const auto next = m_afterRetrieve.take(job.Id())) next(job);
}

// --------------------------------------------------------------------------------- into the local database

bool StudyOpening::TakesFilesOver() const {
    return m_parts.pages->Page() == BrowserPage::Filesystem &&
           info().GetServerSettings()->DatabaseDir != "direct";
}

void StudyOpening::MakeLocal(const TArrStudyInfo& studies, const Then& then) {
    if (m_parts.pages->Page() == BrowserPage::Network) return Retrieve(studies, then);
    if (!TakesFilesOver()) return then(studies);
    TakeOver(studies, then);
}

void StudyOpening::MakeWhole(const TArrStudyInfo& studies, const Then& then) {
    const bool isFromNetwork = m_parts.pages->Page() == BrowserPage::Network;
    if (isFromNetwork && !AreTheirsHere(studies)) return;
    const auto ask = [this, then](const TArrStudyInfo& local, const QStringList& problems) {
        InTurn([this, then, local, problems] {
            QStringList untold = problems;
            untold.removeIf([this](const QString& problem) { return !m_accepted[problem].hasExpired(); });
            if (!MissingImages::mayGoOn(m_parts.window, local, untold)) return;
            for (const QString& problem : std::as_const(untold)) m_accepted[problem] = QDeadlineTimer(lately);
            then(local);
        });
    };
    if (m_parts.pages->Page() == BrowserPage::Filesystem)
        return MakeLocal(studies, [ask](const TArrStudyInfo& local) { ask(local, {}); });
    FetchAll(studies, [this, studies, isFromNetwork, ask](const QStringList& problems) {
        const TArrStudyInfo local = isFromNetwork ? LocalRows(studies) : studies;
        if (!local.isEmpty()) return ask(local, problems);
        ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::NotRetrieved),
                                     .details = problems.join('\n'),
                                     .type = QMessageBox::Warning});
    });
}

// An archive's copy without names has the UIDs of the originals: who hands on the one must not get the other.
bool StudyOpening::AreTheirsHere(const TArrStudyInfo& studies) const {
    const CorrectionNotes notes(Archive::Instance().Box(), {});
    QStringList others;
    for (const TStudyInfo& study : studies)
        if (notes.IsOthers(study)) others << titleOf(study) + '\n' + LocalizedReason(storedAsOthers);
    if (!others.isEmpty())
        ShowMessage(static_cast<TStudyBrowserForm*>(m_parts.window)->TopmostWindow(),
                    {.text = BrowserText(BrowserMessage::NotRetrieved),
                     .details = others.join('\n'),
                     .type = QMessageBox::Warning});
    return others.isEmpty();
}

// What is asked meanwhile waits: one question over the other is answered without being read.
void StudyOpening::InTurn(const std::function<void()>& step) {
    m_steps << step;
    if (m_steps.size() > 1) return;
    for (; !m_steps.isEmpty(); m_steps.removeFirst()) std::function<void()>(m_steps.first())();
}

// As the database knows them; of partly ticked ones the same series. What was merged or renumbered here is
// found by its series.
TArrStudyInfo StudyOpening::LocalRows(const TArrStudyInfo& studies) {
    const Archive& archive = Archive::Instance();
    TArrStudyInfo rows;
    for (const TStudyInfo& study : studies) {
        std::optional<TStudyInfo> row = archive.Row(study.StudyInstanceUID);
        if (!row) {
            QStringList series;
            for (const TSeriesInfo& one : study.Series) series << one.SerInstUID;
            const QStringList places = PartialStudies::StudiesOf(series).values();
            row = archive.Row(m_joined.value(study.StudyInstanceUID, places.value(0)));
            if (!row) continue;
            emit Told(FillPlaceholders(
                TNyLocalize::Localize("StudyJoined", "The images of %s are in this study here: %s"),
                {titleOf(study), DisplayName(*row)}));
        }
        row->Checked = study.Checked;
        if (study.Checked == TriStateCheck::Mix) row->Series = study.Series;
        const auto isSame = [&](const auto& other) {
            return other.StudyInstanceUID == row->StudyInstanceUID;
        };
        if (std::none_of(rows.begin(), rows.end(), isSame)) rows.append(*std::move(row));
    }
    return rows;
}

void StudyOpening::BeginOpening() {
    ++FOpeningNumber;
    m_queue.Clear();
    ReleasePanel(m_panelJob);  // that retrieve goes on behind the work; nothing waits for it any more
}

void StudyOpening::ReleasePanel(int job) {
    if (job == 0 || job != m_panelJob) return;
    m_panelJob = 0;
    m_parts.progress->End();
}

bool StudyOpening::MayBegin() const {
    if (!m_parts.progress->IsActive()) return true;
    ShowMessage(m_parts.window,
                {.text = BrowserText(BrowserMessage::JobMustNotStop), .type = QMessageBox::Information});
    return false;
}

// An anonymised copy bears the UIDs of its original: who only looks at it must not lose whose that is.
// Returns the studies that the user gives to another patient; what he does not leaves the list.
QStringList StudyOpening::MayChangePatient(TArrStudyInfo& studies) const {
    const CorrectionNotes notes(Archive::Instance().Box(), info().GetServerSettings()->DatabaseDir);
    QStringList uids, lines;
    for (const TStudyInfo& study : std::as_const(studies)) {
        const QString& uid = study.StudyInstanceUID;
        const std::optional<TStudyInfo> stored = Archive::Instance().Row(uid);
        if (!stored || PatientDifferences(study, *stored) == 0 ||
            notes.OrderFor(TdcmHdrObj(firstFile(study))))
            continue;
        uids << uid;
        lines << whose(study) + ": " + ShownText(study.StudyDescription)
              << FillPlaceholders(TNyLocalize::Localize("StoredHereAs", "Stored here as %s"),
                                  {whose(*stored)});
    }
    if (uids.isEmpty() ||
        ShowMessage(m_parts.window,
                    {.text = TNyLocalize::Localize("TakeOverOthers",
                                                   "These studies are stored here as another patient's. Do "
                                                   "you want to change whose they are?"),
                     .details = lines.join('\n'),
                     .type = QMessageBox::Warning,
                     .buttons = QMessageBox::Cancel | QMessageBox::Yes,
                     .defaultButton = QMessageBox::Cancel,
                     .captions = {TNyLocalize::Localize("TakeOverAllTheSame", "Take over all the same")}}) ==
            QMessageBox::Yes)
        return uids;
    studies.removeIf([&](const TStudyInfo& study) { return uids.contains(study.StudyInstanceUID); });
    return {};
}

bool StudyOpening::TakeOver(TArrStudyInfo studies, const Then& then, const Then& withFirstImages) {
    if (!MayBegin()) return false;
    const QStringList mayChangePatient = MayChangePatient(studies);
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
    if (withFirstImages && mayChangePatient.isEmpty())  // else it would open under the former name
        ahead.then = [this, studies, withFirstImages] {
            const TArrStudyInfo local = LocalRows(studies);
            if (local.size() == studies.size()) withFirstImages(local);
        };
    const auto uses = std::make_shared<std::vector<std::shared_ptr<void>>>();
    for (const TStudyInfo& study : studies) {
        uses->push_back(Archive::Instance().Use(study.StudyInstanceUID, "imported"));
        Archive::Instance().Parts()->Begin(study.StudyInstanceUID, {}, {}, imagesAfter(study));
    }
    m_parts.progress->Begin(BrowserText(BrowserWord::Loading), [this] { m_takeOver.Cancel(); });
    const auto ended = [this, studies, then, uses](const FileTakeOver::Result& result) {
        uses->clear();
        m_parts.progress->End();
        QWidget* front = static_cast<TStudyBrowserForm*>(m_parts.window)->TopmostWindow();
        const QStringList& failed = result.failed;
        TakenOver(studies, result.cancelled || !failed.isEmpty());
        if (result.cancelled) {
            if (const QStringList parts = MissingImages::describe(studies); !parts.isEmpty())
                ShowMessage(front,
                            {.text = TNyLocalize::Localize("TakenOverInPart", "Not all images are here:"),
                             .details = parts.join('\n'),
                             .type = QMessageBox::Information});
            return;
        }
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
            ShowMessage(front,
                        {.text = TNyLocalize::Localize(
                             "FilesNotTakenOver", "Some files could not be taken over into the database."),
                         .details = (result.problem.isEmpty() ? QString() : result.problem + "\n\n") +
                                    failed.mid(0, 10).join('\n') + more,
                         .type = QMessageBox::Warning});
        }
        TArrStudyInfo local = LocalRows(studies);
        // What was refused can be another form of a stored image: then none is missing here.
        for (TStudyInfo& study : local) study.Partial = study.Partial || !failed.isEmpty();
        then(local);
    };
    m_takeOver.Start(files, mayChangePatient, ended, ahead);
    return true;
}

void StudyOpening::TakenOver(const TArrStudyInfo& studies, bool inPart) {
    for (const TStudyInfo& study : studies) {
        const QString uid = study.StudyInstanceUID;
        const auto parts = Archive::Instance().Parts();
        inPart ? parts->Settle(uid) : parts->End(uid, {}, {});
        for (const TImageInfo& image : study.Damaged) {
            const ImageBox box = Archive::Instance().Box();
            parts->AddCutOff(uid, image.SopInstUID.isEmpty()
                                      ? image.ImgFilename
                                      : box.imageFile(uid, image.SerInstUID, image.SopInstUID));
        }
        emit Archive::Instance().Notices().changed(uid);
    }
}

// Opens nothing and holds up nobody: what has come joins the studies that are shown.
void StudyOpening::FetchRest(const TArrStudyInfo& studies) {
    TArrStudyInfo rows = asArchivesKnow(studies);
    rows.removeIf([this](const TStudyInfo& row) {
        return !row.Local || !m_failed.value(row.StudyInstanceUID).hasExpired();
    });
    if (rows.isEmpty()) return;
    FindMissing(this, rows, [this](const MissingStudies& missing) {
        if (missing.rows.isEmpty()) return;
        m_parts.server->Ensure([this, rows = missing.rows](bool running) {
            const auto ended = [this, rows](const TDCMNetThrdClass& job) {
                for (const TStudyInfo& row : rows)
                    if (!job.Success()) m_failed[row.StudyInstanceUID] = QDeadlineTimer(lately);
            };
            if (running) AddRetrieveJob(rows, ended, false);
        });
    });
}

// `then` hears why something is missing, after all has been tried. A retrieve that is stopped calls nobody.
void StudyOpening::FetchAll(const TArrStudyInfo& studies,
                            const std::function<void(const QStringList& problems)>& then) {
    TArrStudyInfo here = asArchivesKnow(studies);
    here.removeIf([](const TStudyInfo& row) { return !row.Local; });
    const auto fetch = [this, studies, then](const MissingStudies& missing) {
        if (m_questions.children().isEmpty()) m_parts.progress->EndBeside();
        QStringList problems;
        for (const QString& silent : missing.silent) problems << LocalizedNodeReason(silent);
        const TArrStudyInfo rows = notHere(studies) + missing.rows;
        if (rows.isEmpty()) return then(problems);
        m_parts.server->Ensure([this, rows, problems, then](bool running) {
            if (!running) return then(problems + QStringList{BrowserText(BrowserMessage::ServerNotRunning)});
            const auto ended = [problems, then](const TDCMNetThrdClass& job) {
                const QString failures = FailuresOf(job);
                if (!job.AbortAssociation())
                    then(problems + (failures.isEmpty() ? QStringList() : QStringList(failures)));
            };
            AddRetrieveJob(rows, ended, true, true);
        });
    };
    if (here.isEmpty()) return fetch({});
    QObject* question = FindMissing(&m_questions, here, fetch);
    QTimer::singleShot(patience, question, [this, question, archive = here.first().Server] {
        if (!question->parent()) return;  // it has answered, and the user is asked
        m_parts.progress->BeginBeside(
            TNyLocalize::Localize("StatusSearching", "Searching %s...").replace("%s", archive), [this] {
                qDeleteAll(m_questions.children());
                m_parts.progress->EndBeside();
            });
    });
}

void StudyOpening::Retrieve(const TArrStudyInfo& studies, const Then& then) {
    const TArrStudyInfo absent = notHere(studies);
    FetchRest(studies);
    if (absent.isEmpty()) return then(LocalRows(studies));
    m_parts.server->Ensure([this, studies, absent, then](bool running) {
        if (!running) {
            ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::ServerNotRunning),
                                         .details = m_parts.server->Text(),
                                         .type = QMessageBox::Warning});
            return;
        }
        const auto ended = [this, studies, then](const TDCMNetThrdClass& job) {
            if (!job.AbortAssociation()) then(LocalRows(studies));
        };
        AddRetrieveJob(absent, ended, !justRetrieve());
        if (justRetrieve()) Untick(studies);
    });
}

void StudyOpening::AddRetrieveJob(const TArrStudyInfo& missing, const Ended& ended, bool showPanel,
                                  bool ownerReports) {
    const TDcmNetThreadHandler::Job job = MakeRetrieveJob(missing);
    job->OwnerReports = ownerReports;
    showPanel = showPanel && !m_parts.progress->IsActive();
    TDcmNetThreadHandler::Instance().Add(job);
    const int id = job->Id();
    m_afterRetrieve.insert(id, [this, ended, id](const TDCMNetThrdClass& done) {
        ReleasePanel(id);
        if (ended) ended(done);
    });
    if (!showPanel) return;
    m_panelJob = id;
    job->OnMove = [this, id](int position, int maximum) {
        if (id == m_panelJob) m_parts.progress->SetShare(position, maximum);
    };
    const TStudyInfo& first = missing.first();
    const QString text = TNyLocalize::Localize("Retrieving", "Retrieving %s");
    m_parts.progress->Begin(QString(text).replace("%s", titleOf(first)),
                            [id] { TDcmNetThreadHandler::Instance().Abort(id); });
    m_parts.progress->AllowClosing();
}
