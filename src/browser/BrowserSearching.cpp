// TStudyBrowserForm: pages, searches, and updates of the list after changes in the database.
#include <QFileInfo>
#include <QPushButton>
#include <QTime>
#include <QTimer>
#include <algorithm>
#include <tuple>

#include "browser/BrowserPages.h"
#include "browser/BrowserStatusBar.h"
#include "browser/BrowserTexts.h"
#include "browser/LocalStudies.h"
#include "browser/ProgressPanel.h"
#include "browser/StudyBrowserForm.h"
#include "browser/dialogs/Questions.h"
#include "browser/files/FileScan.h"
#include "browser/files/FolderPage.h"
#include "browser/studies/PatientTable.h"
#include "browser/studies/PreviewPanel.h"
#include "browser/studies/SearchMask.h"
#include "browser/studies/StudySearch.h"
#include "browser/studies/StudyTable.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "dicom/PersonNames.h"
#include "network/forms/RequestErrors.h"
#include "ui/CommandTable.h"
#include "ui/Desktop.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ViewerForm.h"

namespace {

// Stands for an empty result. It is searched for in place of real keys when the list has to be
// empty and stay so.
const TStudyKeys nobody{.StudyInstanceUIDs = {"0"}};

// The folder that holds all of these files and folders.
QString commonFolder(const QStringList& paths) {
    // Starts at the first path, or at its parent if that is no existing folder, and climbs until
    // every path is the folder itself or lies below it. For "/a/b/x.dcm" and "/a/c" it tries
    // "/a/b" and ends at "/a". The slash added in the test keeps "/a/bc" from passing as a part of
    // "/a/b".
    QString folder = paths.value(0);
    if (!SafeDirectoryExists(folder)) folder = QFileInfo(folder).path();
    const auto holdsAll = [&] {
        return std::all_of(paths.begin(), paths.end(), [&](const QString& path) {
            return path == folder || path.startsWith(folder + '/');
        });
    };
    while (folder.size() > 1 && !holdsAll()) folder = QFileInfo(folder).path();
    return folder;
}

QString searchingText(const QStringList& archives) {
    return TNyLocalize::Localize("StatusSearching", "Searching %s...").replace("%s", archives.join(", "));
}

}  // namespace

void TStudyBrowserForm::ShowStatus(const QString& text) {
    StatusBar1->ShowEvent(text);
    m_showsServerStatus = false;
}

// Clears the messages about the former list.
void TStudyBrowserForm::ForgetEvents() {
    m_emptyReason.clear();
    ShowStatus({});
}

void TStudyBrowserForm::ShowNothing(const QString& reason) {
    // This must come before the reason is stored and shown, because SearchExactly calls
    // ForgetEvents, which clears both. It also switches to the page Database; with an empty list
    // the current page stays.
    if (m_parts.list->Count() > 0) SearchExactly(nobody);  // so that no study that arrives now joins the list
    m_emptyReason = Shortened(reason);
    UpdateWelcome();
    ShowStatus(reason);
}

// ------------------------------------------------------------------------------------------------- pages

void TStudyBrowserForm::PControlChange(BrowserPage page) {
    // Reacts to a choice of the user only. Pages shown by code do not emit PageChosen, so the
    // methods below repeat the steps they need from here.
    m_parts.search->Cancel();
    PageShown();
    if (page == BrowserPage::Filesystem) m_parts.pages->Folders()->Activate();
    // For the page Database PerformSearch resets this at once. On the other two pages it stays set
    // until a search or a scan begins.
    m_nothingAsked = true;
    ForgetEvents();
    if (page == BrowserPage::Database) return PerformSearch(false);
    m_parts.list->SetStudies({});
    ListReplaced(false);
}

void TStudyBrowserForm::ActivateNetworkTab() {
    // The list and a running search are left alone, in contrast to a click on the tab.
    m_parts.pages->ShowPage(BrowserPage::Network);
    PageShown();
}

void TStudyBrowserForm::ActivateFilesystemTab() {
    m_parts.pages->ShowPage(BrowserPage::Filesystem);
    // PControlChange does not run for a switch by code, so the folder page has to be activated
    // here.
    m_parts.pages->Folders()->Activate();
    PageShown();
}

void TStudyBrowserForm::ShowDatabasePage() {
    m_parts.search->Cancel();
    m_parts.pages->ShowPage(BrowserPage::Database);
    PageShown();
}

void TStudyBrowserForm::SearchExactly(const TStudyKeys& keys) {
    // Comes first, as it cancels a running search before the new one starts. The patient filter is
    // removed as well, or it could hide what the keys find.
    ShowDatabasePage();
    ForgetEvents();
    m_parts.list->SetPatientFilter({});
    m_parts.search->SearchExactly(keys);
    ListReplaced(false);
}

// ----------------------------------------------------------------------------------------------- searches

void TStudyBrowserForm::suchenClick() {
    // After a click on "Search" or "Today" the list has the cursor, so that a typed name begins a new search.
    // Who presses Space instead goes on from the button with Tab.
    if (const auto* button = qobject_cast<QPushButton*>(focusWidget()); button && button->underMouse())
        m_parts.table->setFocus();
    // The mask cannot search folders, so it searches the database.
    if (m_parts.pages->Page() == BrowserPage::Filesystem) {
        // Switched by code, so that PControlChange does not start a search of its own before the
        // one below.
        m_parts.pages->ShowPage(BrowserPage::Database);
        PageShown();
    }
    // Checked before anything is cleared, so the former list and its messages survive the warning.
    if (m_parts.pages->Page() == BrowserPage::Network && m_parts.pages->TickedArchives().isEmpty()) {
        ShowMessage(this,
                    {.text = BrowserText(BrowserMessage::NoArchiveSelected), .type = QMessageBox::Warning});
        return;
    }
    const QString name = m_parts.mask->BuildNetworkFilter().PatientName;
    if (ProfilingIsOn()) GetLogger()->Log(LOG_BASIC, "PROFILING > Start search for patient name: " + name);
    // With Ctrl held down, the search keeps the list and its patient filter.
    PerformSearch(false, IsCtrlDown());
    if (ProfilingIsOn()) GetLogger()->Log(LOG_BASIC, "PROFILING > Search finished for patient name: " + name);
}

bool TStudyBrowserForm::ConfirmUnfilteredNetworkQuery() {
    if (!m_parts.mask->IsUnfiltered()) return true;
    // Every answer other than Cancel lets the query go ahead.
    return TQueryAlertDialog(this).ShowModal() != QMessageBox::Cancel;
}

// Searches what the mask describes on the page that is shown. A local search is complete when
// SearchLocal returns, so the list is announced and "then" is called at the end of this method.
// For archives both steps are handed over as a callback. "then" is not called when a date is
// missing or the user declines an unfiltered query.
void TStudyBrowserForm::PerformSearch(bool fromPatientTable, bool keepList, std::function<void()> then) {
    m_nothingAsked = false;
    ForgetEvents();
    try {
        if (!keepList) m_parts.list->SetPatientFilter({});
        // An empty text means that the dates are complete. Otherwise it serves both as the status
        // and as the reason for the empty list, and no real search is made.
        m_emptyReason = m_parts.mask->MissingDate();
        if (!m_emptyReason.isEmpty()) {
            if (!keepList) m_parts.search->SearchExactly(nobody);
            ShowStatus(m_emptyReason);
            return ListReplaced(fromPatientTable);
        }
        if (m_parts.pages->Page() == BrowserPage::Network) {
            if (!ConfirmUnfilteredNetworkQuery()) return;
            // Captures its values by copy, since it may run after this method has returned.
            const auto finished = [this, fromPatientTable, then] {
                ListReplaced(fromPatientTable);
                if (then) then();
            };
            return m_parts.search->SearchArchives(m_parts.pages->TickedArchives(),
                                                  m_parts.mask->BuildNetworkFilter(), keepList, finished);
        }
        m_parts.search->SearchLocal(m_parts.mask->BuildLocalFilter(), keepList);
    } catch (const std::exception& e) {
        // Goes on below after an error, so the tables are still brought in line with the list and
        // a waiting caller still gets its "then".
        GetLogger()->LogException("PerformSearch", e);
    }
    ListReplaced(fromPatientTable);
    if (then) then();
}

void TStudyBrowserForm::ListReplaced(bool fromPatientTable) {
    // True leaves the patient table as it is: either the search came from a patient in it, or the
    // caller has already refreshed it, as RefreshDatabaseView does.
    if (!fromPatientTable) m_parts.patients->SetStudies(m_parts.list->AllStudies());
    UpdateWelcome();
    Commands()->Refresh();
}

// Delays the progress display. A search that ends within 400 ms stops the timer in SearchEnded,
// and only the status line has mentioned it.
void TStudyBrowserForm::SearchStarted(const QStringList& archives) {
    constexpr int patience = 400;  // ms
    ShowStatus(searchingText(archives));
    UpdateWelcome();
    if (!m_searchTimer) m_searchTimer = new QTimer(this);
    // The timer is reused. Without this, each search would add one more connection, and a single
    // timeout would call ShowSearch several times.
    m_searchTimer->disconnect();
    m_searchTimer->setSingleShot(true);
    connect(m_searchTimer, &QTimer::timeout, this, &TStudyBrowserForm::ShowSearch);
    m_searchTimer->start(patience);
}

// Names the archives that have not answered yet.
void TStudyBrowserForm::ShowSearch() {
    const QString text = searchingText(m_parts.search->Waiting());
    ShowStatus(text);
    // While the timer still runs, a call only updates the status text. A single-shot timer is no
    // longer active when its timeout arrives, so that call passes on to the progress display.
    // SearchStarted must have created the timer before.
    if (m_searchTimer->isActive()) return;
    m_parts.progress->BeginBeside(text, [this] {
        // Collected before Cancel, while the search still knows which archives are open. Archives
        // that failed count as incomplete too.
        const QStringList left = m_parts.search->Failed() + m_parts.search->Waiting();
        m_parts.search->Cancel();
        ListReplaced(false);
        ShowStatus(TNyLocalize::Localize("StatusSearchCancelled", "Search cancelled; incomplete: %s")
                       .replace("%s", left.join(", ")));
    });
}

void TStudyBrowserForm::SearchEnded() {
    // The timer is null until the first archive search has started.
    if (m_searchTimer) m_searchTimer->stop();
    m_parts.progress->EndBeside();
}

void TStudyBrowserForm::SearchFinished(const QStringList& archives, const QStringList& problems) {
    SearchEnded();
    if (problems.isEmpty())
        return ShowStatus(TNyLocalize::Localize("StatusSearched", "%s: search finished")
                              .replace("%s", archives.join(", ")));
    const QString text = TNyLocalize::Localize("StatusNotSearched", "Not searched: %s")
                             .replace("%s", m_parts.search->Failed().join(", "));
    QStringList reasons;
    for (const QString& problem : problems) reasons << LocalizedNodeReason(problem);
    // The status line names only the archives that failed; the reason for an empty list also has
    // the causes, set off by a blank line.
    m_emptyReason = text + "\n\n" + reasons.join('\n');
    ShowStatus(text);
    // The message is shown later, so that work after the search does not wait for the user's answer.
    QTimer::singleShot(0, this, [this, reasons] {
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("ArchivesFailed", "Not all archives could be searched."),
                     .details = reasons.join('\n'),
                     .type = QMessageBox::Warning});
    });
}

void TStudyBrowserForm::SearchForPatient(const TStudyInfo& patient) {
    // Emptied first, so that criteria typed earlier do not narrow the search for this patient. The
    // search then runs on whichever page is shown, and the patient table keeps its rows.
    m_parts.mask->ClearSearchFilterMask();
    m_parts.mask->SetPatient(patient.PatientID, patient.PatientName);
    PerformSearch(true);
}

// Repeats the current search and refreshes the rows instead of starting a new list. On the other
// pages the rows come from elsewhere, so only their marks are renewed.
void TStudyBrowserForm::RefreshDatabaseView() {
    if (m_parts.pages->Page() != BrowserPage::Database) return UpdateLocalFlagOnStudyList();
    try {
        m_parts.list->RefreshStudies(m_parts.search->FindAgain());
    } catch (const std::exception& e) {
        // The list keeps its rows when the search fails, and the patient table is then refreshed
        // from those.
        GetLogger()->LogException("RefreshDatabaseView", e);
    }
    vstPatientTable->RefreshStudies(m_parts.list->AllStudies());
    ListReplaced(true);
}

// Empties the list and shows the page Filesystem. False while other work goes on.
bool TStudyBrowserForm::BeginScan(const QString& folder) {
    // Tested before any change, so a refused scan leaves the page, the list and the running search
    // untouched.
    if (ScanRuns() || !m_parts.local->MayBegin()) return false;
    m_parts.search->Cancel();
    m_nothingAsked = false;
    ForgetEvents();
    ActivateFilesystemTab();
    if (!folder.isEmpty()) m_parts.pages->Folders()->ShowFolder(folder);
    m_parts.list->SetPatientFilter({});
    m_parts.list->SetStudies({});
    ListReplaced(false);
    return true;
}

// Lists what a scan has found, unless another page is shown by now. True when rows were listed.
bool TStudyBrowserForm::ShowFound(const TArrStudyInfo& studies, bool cancelled) {
    // The user can change the page during a scan, and the list then belongs to that page.
    if (m_parts.pages->Page() != BrowserPage::Filesystem) return false;
    // A copy, because ApplyFlags writes the marks into the rows.
    TArrStudyInfo rows = studies;
    for (TStudyInfo& row : rows) Archive::Instance().ApplyFlags(row);
    m_parts.list->SetStudies(SharedStudies(rows.cbegin(), rows.cend()));
    m_parts.table->setCurrentIndex(m_parts.list->index(0, 0));
    ListReplaced(false);
    // A cancelled scan has not seen all files, so it cannot say that there are none.
    if (rows.isEmpty() && !cancelled) ShowStatus(BrowserText(BrowserMessage::NoDicomFiles));
    return !rows.isEmpty();
}

void TStudyBrowserForm::ScanFolder(const QStringList& paths, std::function<void(bool)> then,
                                   bool withSubfolders) {
    // A refused scan ends here without a call of "then". ScanReceivedFiles differs: it reports
    // false in that case.
    if (!BeginScan(commonFolder(paths))) return;
    m_parts.scan->Scan(
        paths,
        [this, then](const TArrStudyInfo& studies, bool cancelled) {
            const bool found = ShowFound(studies, cancelled);
            // ShowFound returns false both for no rows and for another page. "then" is to hear
            // only of the first, so the page is tested separately.
            const bool isShown = m_parts.pages->Page() == BrowserPage::Filesystem;
            if (then && isShown && !cancelled) then(found);
        },
        withSubfolders);
}

// "then" must not be empty, as it is called without a test. It also gets a result when the scan
// was cancelled or another page is shown.
void TStudyBrowserForm::ScanReceivedFiles(const QString& folder, std::function<void(bool)> then) {
    if (!BeginScan({})) return then(false);
    m_parts.scan->ScanReceivedFiles(folder, [this, then](const TArrStudyInfo& studies, bool cancelled) {
        then(ShowFound(studies, cancelled));
    });
}

// ------------------------------------------------------------------------------- rows below a study

void TStudyBrowserForm::FillSeries(const TStudyInfo& study) {
    // A study with a ServerIP is asked for over the network; for the others the series are read
    // from the local archive at once.
    if (!study.ServerIP.isEmpty()) return m_parts.search->FindSeries(study);
    m_parts.list->SetSeries(study.StudyInstanceUID, study.Server,
                            Archive::Instance().SeriesOf(study.StudyInstanceUID));
}

void TStudyBrowserForm::FillImages(const TStudyInfo& study, const QString& seriesUid) {
    if (!study.ServerIP.isEmpty()) return m_parts.search->FindImages(study, seriesUid);
    m_parts.list->SetImages(study.StudyInstanceUID, study.Server, seriesUid,
                            Archive::Instance().ImagesOf(study.StudyInstanceUID, seriesUid));
}

void TStudyBrowserForm::RefreshPreviews() {
    fpPreviews->Refresh(m_parts.pages->Page());
}

// ---------------------------------------------------------------------------------- changes in the database

void TStudyBrowserForm::StudiesChanged(const QStringList& studyUids) {
    // The list waits for the pointer to rest, so that rows do not move under it. The viewer below
    // is updated right away. The UIDs are copied because the function can run later.
    m_parts.table->WhenPointerRests([this, studyUids] {
        constexpr int most = 50;  // with more changes a new search is quicker
        // 50 changed studies are handled one by one, 51 lead to a new search.
        if (studyUids.size() > most)
            RefreshDatabaseView();
        else
            for (const QString& study : studyUids) StudyChanged(study);
        UpdateWelcome();
    });
    TViewerForm* viewer = m_parts.viewer;
    // Has to stay ahead of the first use of viewer, which is null until the program's start has
    // made it.
    if (!ViewerIsShowing()) return;
    bool shown = false;
    for (const QString& study : studyUids) {
        if (!viewer->ShowsStudy(study)) continue;
        viewer->MarkStudyLocal(study);
        shown = true;
    }
    // One update after the loop serves all marked studies.
    if (shown) viewer->UpdateTimerTimer();
}

// Compares the study in the database (row) with the one in the list (before). With both the row is
// replaced, with only the first it is added if it fits the search, with only the second it is
// removed.
void TStudyBrowserForm::StudyChanged(const QString& studyUid) {
    StudyTableModel* list = m_parts.list;
    const std::optional<SharedStudy> row = Archive::Instance().Listed(studyUid);
    if (m_parts.pages->Page() != BrowserPage::Database) {
        // Only the marks change: numbers and texts of the row are those of the archive or folder.
        if (list->Contains(studyUid))
            list->ChangeStudies([&](TStudyInfo& study) {
                if (study.StudyInstanceUID == studyUid) Archive::Instance().ApplyFlags(study);
            });
        return;
    }
    // Fetched before the list changes, since the former patient data are needed below.
    const std::optional<SharedStudy> before = list->Row(studyUid);
    // Fits is asked only for studies that are not listed yet. A listed one stays, even if its new
    // data no longer match the search.
    if (!before && (!row || !m_parts.search->Fits(studyUid))) return;
    if (row)
        list->PutStudy(*row);
    else
        list->RemoveStudy(studyUid);
    if (before && row) list->ReloadSeries(studyUid);

    const auto patientOf = [](const TStudyInfo& study) {
        return std::tie(study.PatientID, study.PatientName, study.PatientBD);
    };
    // With the same patient as before, the patient table has nothing to change.
    if (before && row && patientOf(*before) == patientOf(*row)) return;
    if (before) {
        const TStudyInfo& patient = *before;
        const SharedStudies all = list->AllStudies();
        // The former patient loses the row only if no other listed study shares it. When a study
        // moves from patient A to B, A stays as long as another study of A is listed, and B is
        // added below.
        const bool hasOthers = std::any_of(all.begin(), all.end(), [&](const TStudyInfo& other) {
            return other.StudyInstanceUID != studyUid && PatientTableModel::HaveOneRow(other, patient);
        });
        if (!hasOthers) m_parts.patients->RemovePatientOf(patient);
    }
    if (row) m_parts.patients->AddPatientOf(*row);
}

// Reports how many images the study has now. This total is right even when several devices send, or when an
// image comes late.
void TStudyBrowserForm::ImagesReceived(const QString& studyUid) {
    if (m_parts.pages->Page() == BrowserPage::Database) TellImagesHere(studyUid);
}

void TStudyBrowserForm::TellImagesHere(const QString& studyUid) {
    const Archive& archive = Archive::Instance();
    const std::optional<TStudyInfo> row = archive.Row(studyUid);
    // States are stored as files but are not counted as images: 12 files with 2 states are
    // reported as 10 images. Below 1 the status line keeps its text.
    const int count = archive.NumberOfFiles(studyUid) - archive.NumberOfStates(studyUid);
    if (!row || count < 1) return;
    ShowStatus(FillPlaceholders(
        count == 1 ? TNyLocalize::Localize("StatusOneReceived", "%s %s: 1 image is here")
                   : TNyLocalize::Localize("StatusReceived", "%s %s: %d images are here"),
        {QTime::currentTime().toString("HH:mm"), ShownName(row->PatientName), QString::number(count)}));
}

// Rows of the page Database are not touched here, since StudiesChanged keeps them up to date.
void TStudyBrowserForm::UpdateLocalFlagOnStudyList() {
    if (m_parts.pages->Page() == BrowserPage::Database) return;
    m_parts.list->ChangeStudies([](TStudyInfo& study) { Archive::Instance().ApplyFlags(study); });
}
