/*
 * Builds the window in which studies are searched, scanned, ticked and opened, and joins its parts
 * through signals. Searches, folder scans and the database watch all lead to one list model, from
 * which the study table, the previews and the status bar take what they show. The constructor
 * makes the widgets, lays them out, connects them and sets their texts, and each step needs the
 * one before. Opening the database, choosing the first page and starting the server's checks are
 * separate calls. Closing first asks about running work and unsent jobs, and then stores the
 * layout and settings once.
 */
#include "browser/StudyBrowserForm.h"

#include <QApplication>
#include <QClipboard>
#include <QCloseEvent>
#include <QDir>
#include <QDropEvent>
#include <QListWidget>
#include <QMenuBar>
#include <QMimeData>
#include <QScrollArea>
#include <QSplitter>
#include <QTimer>
#include <QVBoxLayout>
#include <algorithm>

#include "browser/BrowserPages.h"
#include "browser/BrowserStatusBar.h"
#include "browser/BrowserTexts.h"
#include "browser/DropOverlay.h"
#include "browser/JobEnds.h"
#include "browser/LocalStudies.h"
#include "browser/ProgressPanel.h"
#include "browser/ServerWatch.h"
#include "browser/StudyActions.h"
#include "browser/StudyDeletion.h"
#include "browser/StudyOpening.h"
#include "browser/TransferMenu.h"
#include "browser/WelcomeNote.h"
#include "browser/dialogs/ImportWindow.h"
#include "browser/files/FileScan.h"
#include "browser/files/FolderCopy.h"
#include "browser/files/FolderPage.h"
#include "browser/studies/MissingImages.h"
#include "browser/studies/PatientTable.h"
#include "browser/studies/PreviewPanel.h"
#include "browser/studies/SearchMask.h"
#include "browser/studies/StudySearch.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/DatabaseWatch.h"
#include "import/StagedFiles.h"
#include "network/DcmNetThreadHandler.h"
#include "network/JobRun.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/Shortcuts.h"
#include "ui/controls/ToolBar.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ViewerForm.h"

namespace {
// Sizes in pixels. The widths and heights for the patient list and the previews apply while no
// size above zero is stored. PageShown switches the top row between the search height and the
// folder height.
constexpr int leftWidth = 320, narrowLeftWidth = 200, searchHeight = 164, folderHeight = 300,
              previewHeight = 146;

// Takes a drop as a copy, even when a move is proposed. After a move its source would delete the files.
void takeAsCopy(QDropEvent* event) {
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

// Makes the tabs wide enough for their texts in every language and size of type.
void giveTabsRoom(BrowserPages& pages) {
    // Room beside each text. Three tabs of 60, 70 and 80 pixels need 210 + 84 = 294, so the pages
    // may be 294 to 320 wide. Tabs that need 400 make both limits 400, which fixes the width.
    constexpr int besideText = 28;
    int needed = 0;
    for (int tab = 0; tab < pages.count(); ++tab)
        needed += pages.fontMetrics().horizontalAdvance(pages.tabText(tab)) + besideText;
    pages.setMinimumWidth(std::max(narrowLeftWidth, needed));
    pages.setMaximumWidth(std::max(leftWidth, needed));
}

// Leaves out the jobs that retrieve. FormCloseQuery takes this list twice and compares the jobs in
// it to find those that have been added meanwhile.
QList<TDcmNetThreadHandler::Job> sendingJobs() {
    const auto& queue = TDcmNetThreadHandler::Instance();
    QList<TDcmNetThreadHandler::Job> jobs;
    for (int i = 0; i < queue.Count(); ++i)
        if (!queue.At(i)->IsRetrieveThread()) jobs << queue.At(i);
    return jobs;
}

}  // namespace

TStudyBrowserForm::TStudyBrowserForm(QWidget* AOwner) : TNyForm(AOwner) {
    setObjectName("StudyBrowserForm");
    setAcceptDrops(true);
    MakeWidgets();
    LayOut();
    Connect();
    UpdateLanguage();
    FormCreate();
}

// Hides the window and takes away the function that counts files, since the tables are laid out once more
// while they are destroyed.
TStudyBrowserForm::~TStudyBrowserForm() {
    disconnect(qApp, nullptr, this, nullptr);  // destroying the widgets moves the focus
    hide();
    m_parts.list->SetFileCounter({}, {});
}

// ------------------------------------------------------------------------------------------ construction

void TStudyBrowserForm::MakeWidgets() {
    // The objects made below receive their partners from m_parts, so a part has to be entered here
    // before the first object that takes it, as the list and the server are before the status bar.
    m_parts.window = this;
    m_parts.server = new ServerWatch(this);
    m_parts.list = new StudyTableModel(this);
    m_parts.table = new StudyTable(m_parts.list);
    m_parts.table->setObjectName("vstStudyTable");
    m_parts.table->setAccessibleName("Studies");
    m_parts.patients = new PatientTableModel(this);
    m_parts.pages = new BrowserPages;
    m_parts.mask = new SearchMask;
    m_parts.search = new StudySearch(m_parts.list, this);

    vstPatientTable = new PatientTable(m_parts.patients);
    vstPatientTable->setObjectName("vstPatientTable");
    vstPatientTable->setAccessibleName("Patients");
    fpPatientList = new TFoldPanel(TFoldOrientation::foHorizontal);
    fpPatientList->setObjectName("fpPatientList");
    fpPreviews = new PreviewPanel(m_parts.table, m_parts.list);
    StatusBar1 = new BrowserStatusBar(m_parts.list, m_parts.server);

    m_watch = new DatabaseWatch(this);
    // The order of the next lines matters: StudyActions asks for the StudyOpening that MakeWorkers
    // creates, and the tool bar takes its buttons from the table that StudyActions fills.
    MakeWorkers();
    m_actions = new StudyActions(this);
    pnTop = new TToolBar(*Commands(), StudyActions::ToolButtons());
    TransferPopup = new TransferMenu(m_parts, this);
    // Each start() begins the 30 ms anew, so a quick run through many rows leads to one refresh of
    // the previews, after the last row.
    m_previewTimer = new QTimer(this);
    m_previewTimer->setSingleShot(true);
    m_previewTimer->setInterval(30);
}

void TStudyBrowserForm::MakeWorkers() {
    // Made here and not in LayOut, because the progress panel takes it in its constructor and the
    // workers in turn take the panel.
    m_studyArea = new QWidget;
    m_parts.progress = new ProgressPanel(m_studyArea);
    m_parts.scan = new FileScan(this, m_parts.progress, this);
    m_parts.local = new LocalStudies(m_parts, this);
    m_opening = new StudyOpening(m_parts, this);
    m_deletion = new StudyDeletion(m_parts.table, m_parts.list, m_parts.progress, this);
    // The viewer is looked up when the deletion asks, since SetViewer sets it only later and may
    // set none. Without a viewer there are no new findings to report or to discard.
    m_deletion->StudiesWithNewFindings = [this] {
        return m_parts.viewer ? m_parts.viewer->StudiesWithNewFindings() : QStringList();
    };
    m_deletion->DiscardFindings = [this](const QStringList& series) {
        if (m_parts.viewer) m_parts.viewer->DiscardFindings(series);
    };
    m_folderCopy = new FolderCopy(this, m_parts.progress, this);
}

void TStudyBrowserForm::LayOut() {
    auto* patients = new QVBoxLayout(fpPatientList->ContentsWidget());
    patients->setContentsMargins(0, 0, 0, 0);
    patients->addWidget(vstPatientTable);
    auto* studies = new QVBoxLayout(m_studyArea);
    studies->setContentsMargins(0, 0, 0, 0);
    studies->addWidget(m_parts.table);
    // The note and the overlay belong to the study area but are not added to its layout, so they
    // take no room from the table.
    m_welcome = new WelcomeNote(m_studyArea);
    m_dropOverlay = new DropOverlay(m_studyArea);

    auto* search = new QWidget;
    auto* searchLine = new QHBoxLayout(search);
    searchLine->setContentsMargins(0, 0, 0, 0);
    searchLine->setSpacing(0);
    giveTabsRoom(*m_parts.pages);
    searchLine->addWidget(m_parts.pages, 1);
    searchLine->addWidget(MakeLine(Qt::Vertical));
    auto* mask = new QScrollArea;  // scrolls sideways in a narrow window
    mask->setWidget(m_parts.mask);
    mask->setWidgetResizable(true);
    mask->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    mask->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Minimum);
    mask->setFocusPolicy(Qt::NoFocus);
    searchLine->addWidget(mask, 4);

    m_columns = new QSplitter(Qt::Horizontal);
    m_columns->setHandleWidth(1);
    m_columns->setChildrenCollapsible(false);
    m_columns->addWidget(fpPatientList);
    m_columns->addWidget(m_studyArea);
    // Only the studies stretch, so a wider window leaves the patient list as wide as it is.
    m_columns->setStretchFactor(1, 1);
    m_rows = new QSplitter(Qt::Vertical);
    m_rows->setHandleWidth(1);
    m_rows->setChildrenCollapsible(false);
    // PageShown addresses these rows by number: 0 is the search, 1 the patients and studies, 2 the
    // previews. Another order here has to be followed there and in InitializeControls.
    m_rows->addWidget(search);
    m_rows->addWidget(m_columns);
    m_rows->addWidget(fpPreviews);
    m_rows->setStretchFactor(0, 0);
    m_rows->setStretchFactor(1, 1);
    m_rows->setStretchFactor(2, 0);

    auto* menu = new QMenuBar;
    // The commands must have been added by now, which MakeWidgets has done through StudyActions.
    Commands()->FillMenuBar(menu);
    // Widgets made without a parent become children of this window through the layouts and
    // splitters, and are deleted with it.
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    whole->setMenuBar(menu);
    whole->addWidget(pnTop);
    whole->addWidget(MakeLine());
    whole->addWidget(m_rows, 1);
    whole->addWidget(MakeLine());
    whole->addWidget(StatusBar1);
    resize(1456, 860);
}

void TStudyBrowserForm::Connect() {
    ConnectTables();
    connect(m_parts.mask, &SearchMask::SearchWanted, this, &TStudyBrowserForm::suchenClick);
    // Moves the keyboard from the mask to the first study. With an empty list the focus stays
    // where it is.
    connect(m_parts.mask, &SearchMask::ResultsWanted, this, [this] {
        if (m_parts.list->Count() == 0) return;
        m_parts.table->setFocus();
        m_parts.table->GoTo(m_parts.list->index(0, 0));
    });
    // A list that another program asked for does not come from the mask, so clearing the mask has to search.
    connect(m_parts.mask, &SearchMask::Cleared, this, [this] {
        if (DatabaseIsActive() && m_parts.search->IsExact()) PerformSearch(false);
    });
    // The filter works on the studies already listed, without a new search. It can hide all of
    // them, and then the text of the empty list has to change.
    connect(m_parts.mask, &SearchMask::StatusChanged, this, [this] {
        m_parts.list->SetStatusFilter(m_parts.mask->Status());
        UpdateWelcome();
    });
    m_parts.mask->FindStudy = [this](const QString& study) {
        return m_parts.list->PlaceOf(m_parts.list->IndexOf(study)).study;
    };
    connect(m_parts.pages, &BrowserPages::PageChosen, this, &TStudyBrowserForm::PControlChange);
    connect(m_parts.pages->Folders(), &FolderPage::ScanWanted, this,
            [this](const QString& folder) { ScanFolder({folder}); });
    connect(m_parts.pages->Folders(), &FolderPage::CancelWanted, m_parts.progress, &ProgressPanel::Cancel);
    m_parts.pages->Folders()->SetMenu(m_actions->TreePopup());
    connect(m_parts.search, &StudySearch::Started, this, &TStudyBrowserForm::SearchStarted);
    connect(m_parts.search, &StudySearch::Answered, this, &TStudyBrowserForm::ShowSearch);
    connect(m_parts.search, &StudySearch::Cancelled, this, &TStudyBrowserForm::SearchEnded);
    connect(m_parts.search, &StudySearch::Finished, this, &TStudyBrowserForm::SearchFinished);

    connect(m_watch, &DatabaseWatch::StudiesChanged, this, &TStudyBrowserForm::StudiesChanged);
    connect(m_watch, &DatabaseWatch::StudiesChanged, this,
            [](const QStringList& studies) { Archive::Instance().LookAgainAtParts(studies); });
    connect(m_watch, &DatabaseWatch::CountsChanged, m_parts.table->viewport(), qOverload<>(&QWidget::update));
    connect(m_watch, &DatabaseWatch::ImagesReceived, this, &TStudyBrowserForm::ImagesReceived);
    connect(m_watch, &DatabaseWatch::ImagesReceived, this,
            [this](const QString&, int count) { emit ImagesStored(count); });
    // The refresh waits until the pointer rests, as do the list changes of a search below.
    connect(m_watch, &DatabaseWatch::RefreshWanted, this,
            [this] { m_parts.table->WhenPointerRests([this] { RefreshDatabaseView(); }); });
    m_parts.search->WhenListMayChange = [this](std::function<void()> change) {
        m_parts.table->WhenPointerRests(std::move(change));
    };
    connect(m_parts.server, &ServerWatch::ConfigurationChanged, this,
            &TStudyBrowserForm::ReadServerConfiguration);
    // The database watch is driven by the checks of the server: every ten seconds, and also after
    // those that Ensure and Restart ask for, whether the server was found running or not.
    connect(m_parts.server, &ServerWatch::Beaten, m_watch, &DatabaseWatch::Beat);
    connect(m_parts.server, &ServerWatch::Changed, this, [this] {
        ShowServerStatus();
        // The server may have replaced a damaged database, which can now be opened.
        if (m_parts.server->IsRunning() && !Archive::Instance().IsOpen()) ServerConfigurationChanged(false);
    });
    connect(m_parts.server, &ServerWatch::Told, this, &TStudyBrowserForm::ShowStatus);
    // ServerWatch calls this in the UI thread for each notice that it shows. A study without a row
    // in the database keeps its UID.
    m_parts.server->NameOfStudy = [](const QString& study) {
        const std::optional<TStudyInfo> row = Archive::Instance().Row(study);
        return row ? DisplayName(*row) : study;
    };
    connect(m_folderCopy, &FolderCopy::Finished, this, &TStudyBrowserForm::ShowStatus);
    connect(m_parts.local, &LocalStudies::Told, this, &TStudyBrowserForm::ShowStatus);
    connect(m_welcome, &WelcomeNote::FolderWanted, this, &TStudyBrowserForm::OpenFolder);
    connect(StatusBar1, &BrowserStatusBar::JobsClicked, this, &TStudyBrowserForm::ShowJobs);
    // The log shows the news, too, so whoever opens it has seen them.
    connect(StatusBar1, &BrowserStatusBar::LogClicked, m_parts.server, &ServerWatch::ForgetNews);
    // Connected after ForgetNews, and Qt calls slots in the order of their connection, so the news
    // are forgotten before the log opens.
    connect(StatusBar1, &BrowserStatusBar::LogClicked, Commands()->Find("btnLog"), &QAction::trigger);
    connect(qApp, &QApplication::focusChanged, this,
            [this](QWidget*, QWidget* now) { OnActiveFormChange(now); });
    // While work fills the list, commands would act on rows that are about to go.
    connect(m_parts.progress, &ProgressPanel::ActiveChanged, this, [this](bool) {
        // The signal's own flag is not enough: scan, deletion and folder copy share this panel,
        // and only a scan concerns the folder page. Therefore ScanRuns() is asked.
        m_parts.pages->Folders()->SetScanRuns(ScanRuns());
        UpdateWelcome();
        Commands()->Refresh();
    });
}

void TStudyBrowserForm::ConnectTables() {
    StudyTableModel* list = m_parts.list;
    StudyTable* table = m_parts.table;
    // The model keeps these functions and calls them when it needs a number. The destructor
    // replaces this pair with empty ones.
    list->SetFileCounter([](const QString& study) { return Archive::Instance().NumberOfFiles(study); },
                         [] { Archive::Instance().CountFilesOfAllStudies(); });
    list->SetStateCounter([](const QString& study) { return Archive::Instance().NumberOfStates(study); });
    list->SetExpectedFiles(MissingImages::expected);
    connect(list, &StudyTableModel::SeriesWanted, this, &TStudyBrowserForm::FillSeries);
    connect(list, &StudyTableModel::ImagesWanted, this, &TStudyBrowserForm::FillImages);
    connect(list, &StudyTableModel::TicksChanged, Commands(), &CommandTable::Refresh);
    connect(list, &StudyTableModel::CountChanged, this, &TStudyBrowserForm::UpdateWelcome);
    connect(table, &StudyTable::Opened, this, &TStudyBrowserForm::StudyRowClicked);
    connect(table, &StudyTable::NameTyped, m_parts.mask, &SearchMask::BeginName);
    connect(table, &StudyTable::MenuWanted, this, &TStudyBrowserForm::ShowStudyPopup);
    // Goes through the action instead of calling DeleteSelection, since trigger() does nothing on
    // a disabled action. So CanDelete decides here, too.
    connect(table, &StudyTable::DeleteWanted, this, [this] {
        Commands()->Refresh();  // another row may have been chosen
        Commands()->Find("miDelete")->trigger();
    });

    // The filter stays in the model after this signal has ended, so it holds its own copy of the
    // patient. The patient table's rule decides which studies belong to one row, so both tables
    // agree.
    connect(vstPatientTable, &PatientTable::PatientChosen, this, [list](const TStudyInfo& patient) {
        list->SetPatientFilter(
            [patient](const TStudyInfo& study) { return PatientTableModel::HaveOneRow(study, patient); });
    });
    connect(vstPatientTable, &PatientTable::AllChosen, this, [list] { list->SetPatientFilter({}); });
    connect(vstPatientTable, &PatientTable::SearchWanted, this, &TStudyBrowserForm::SearchForPatient);

    // The start() without arguments keeps the interval of 30 ms and restarts a running timer. All
    // the signals below therefore end in a single RefreshPreviews.
    const auto refresh = qOverload<>(&QTimer::start);
    connect(m_previewTimer, &QTimer::timeout, this, &TStudyBrowserForm::RefreshPreviews);
    connect(table, &StudyTable::RowFocused, m_previewTimer, refresh);
    connect(table, &QTreeView::expanded, m_previewTimer, refresh);
    connect(table, &QTreeView::collapsed, m_previewTimer, refresh);
    connect(list, &StudyTableModel::TicksChanged, m_previewTimer, refresh);
    connect(fpPreviews, &TFoldPanel::AfterExpand, m_previewTimer, refresh);
}

void TStudyBrowserForm::InitializeVariables() {
    // Points into the configuration itself and is no copy, so what is written through it changes
    // the stored form settings.
    FFormSizePos = &GetInfo()->GetApplicationsForms()->StudyBrowserForm;
    ShortCuts = std::make_unique<TShortCuts>(GetInfo()->CommonAppDataDir() + "ShortCuts.ini");
    // The list of archives comes from these settings, and so do the server's title and the hint
    // for an empty archive page, which UpdateWelcome renews.
    GetInfo()->Observers()->AddDicomSettingsObserver(this, [this] {
        m_parts.pages->FillArchives();
        UpdateWelcome();
    });
}

// Fonts are applied first, then the columns, then the panel's width, because NeededWidth depends
// on the first two.
void TStudyBrowserForm::InitializeControls() {
    const TCustomSettings& custom = *GetInfo()->GetCustomSettings();
    const TLocalSettings& local = *GetInfo()->GetLocalSettings();
    const TPatientTableSettings& patients = *GetInfo()->GetPatientTableSettings();
    m_parts.mask->RestoreSettings(custom);
    m_parts.pages->RestoreSettings(custom);
    m_parts.table->ApplySettings();  // the widths of captions depend on the font
    vstPatientTable->ApplySettings();
    m_parts.table->RestoreColumns(*GetInfo()->GetStudytableSettings());
    vstPatientTable->RestoreColumns(patients);
    // The stored width, or 320 without one, but never less than the captions need. With a folded
    // size of 24 and captions of 330, a stored 250 becomes 354.
    fpPatientList->SetLastDim(qMax(patients.PanelWidth > 0 ? patients.PanelWidth : leftWidth,
                                   fpPatientList->CollapsedSize() + vstPatientTable->NeededWidth()));
    // A stored width of zero means that nobody has chosen one yet, so the window's width decides
    // about folding. FormClose leaves the zero in place while that is so.
    m_foldsByWidth = patients.PanelWidth == 0;
    fpPatientList->SetFoldStatus(patients.PanelIsExpanded ? TFoldStatus::fsExpanded
                                                          : TFoldStatus::fsCollapsed);
    connect(fpPatientList, &TFoldPanel::OnFoldClick, this, [this] { m_foldsByWidth = false; });
    connect(m_columns, &QSplitter::splitterMoved, this, [this] { m_foldsByWidth = false; });
    fpPreviews->SetLastDim(local.PreviewPanelHeight > 0 ? local.PreviewPanelHeight : previewHeight);
    fpPreviews->SetFoldStatus(local.PreviewPanelExpanded ? TFoldStatus::fsExpanded
                                                         : TFoldStatus::fsCollapsed);
    const int left = fpPatientList->isExpanded() ? fpPatientList->LastDim() : fpPatientList->CollapsedSize();
    // The values need not add up to the real width, since QSplitter spreads the difference itself.
    // The same holds for the rows.
    m_columns->setSizes({left, width()});
    m_rows->setSizes({searchHeight, height(), fpPreviews->isExpanded() ? fpPreviews->LastDim() : 24});
    // Comes last, so that restoring the columns above does not already count as a change to be
    // stored.
    WatchColumns();
}

// Stores the columns when they change, since the program may not end in the usual way.
void TStudyBrowserForm::WatchColumns() {
    auto* changed = new QTimer(this);
    changed->setSingleShot(true);
    // Dragging a column border emits many signals. The file is written once, a second after the
    // last of them.
    changed->setInterval(1000);
    // The element type is spelled out because the two tables have different classes, from which
    // none could be deduced.
    for (const QTreeView* table : std::initializer_list<const QTreeView*>{m_parts.table, vstPatientTable}) {
        connect(table->header(), &QHeaderView::sectionResized, changed, qOverload<>(&QTimer::start));
        connect(table->header(), &QHeaderView::sectionMoved, changed, qOverload<>(&QTimer::start));
    }
    connect(changed, &QTimer::timeout, this, [this] {
        m_parts.table->KeepColumns(*GetInfo()->GetStudytableSettings());
        vstPatientTable->KeepColumns(*GetInfo()->GetPatientTableSettings());
        TConfig::GetInstance()->WriteIni();
    });
}

// Applies changed settings to the open window. Everything measured by its text is measured again,
// and the tables get their settings before GivePatientsRoom asks how wide the captions are.
void TStudyBrowserForm::UpdateCompProperties() {
    pnTop->SetButtonSize(GetInfo()->GetLocalSettings()->ToolButtonSize);
    giveTabsRoom(*m_parts.pages);
    m_actions->ArrangeLines(pnTop);
    m_parts.table->ApplySettings();
    vstPatientTable->ApplySettings();
    GivePatientsRoom();
    PageShown();
    StatusBar1->UpdateTexts();
}

void TStudyBrowserForm::changeEvent(QEvent* event) {
    TNyForm::changeEvent(event);
    // The viewer may have been opened or closed while another window was active, which changes
    // what the commands may do.
    if (event->type() == QEvent::ActivationChange && isActiveWindow()) Commands()->Refresh();
}

// In a narrow window the patient list is folded, until somebody has folded or opened it himself.
void TStudyBrowserForm::FoldByWidth() {
    // The 1456 pixels that LayOut gives the window lie below this limit, so at that size the
    // patient list is folded.
    constexpr int wide = 1500;
    // A panel folded for an empty database is left to UpdateWelcome, which calls this again after
    // unfolding it. Before the window is visible its width does not count yet.
    if (!m_foldsByWidth || m_foldedWhileEmpty.contains(fpPatientList) || !isVisible()) return;
    const TFoldStatus wanted = width() < wide ? TFoldStatus::fsCollapsed : TFoldStatus::fsExpanded;
    if (fpPatientList->isCollapsed() != (wanted == TFoldStatus::fsCollapsed))
        fpPatientList->SetFoldStatus(wanted);
}

void TStudyBrowserForm::resizeEvent(QResizeEvent* event) {
    TNyForm::resizeEvent(event);
    FoldByWidth();
}

void TStudyBrowserForm::showEvent(QShowEvent* event) {
    TNyForm::showEvent(event);
    // Size changes before the window was visible have been ignored, so the first decision is made
    // here.
    FoldByWidth();
}

// Fits the window to the page that is shown now. The folder tree needs more room than the lists of other
// pages.
void TStudyBrowserForm::PageShown() {
    const BrowserPage page = m_parts.pages->Page();
    // There is one list for all pages, so a scan must not go on filling it once another page is
    // shown.
    if (page != BrowserPage::Filesystem && ScanRuns()) m_parts.scan->Cancel();
    m_parts.table->SetPage(page);
    QList<int> sizes = m_rows->sizes();
    const int wanted = page == BrowserPage::Filesystem ? folderHeight : searchHeight;
    // The studies give or take the difference, and the previews keep their height. From 164, 600
    // and 96, the folder page makes 300, 464 and 96, with the same sum of 860.
    sizes[1] += sizes[0] - wanted;
    sizes[0] = wanted;
    m_rows->setSizes(sizes);
}

// Runs at construction and again whenever the language changes. The browser's texts are loaded
// before anything fetches them, and the widths are fitted after the new captions are set.
void TStudyBrowserForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    LoadBrowserTexts();
    setWindowTitle(GetFormCaption());
    const QStringList grid = StudyGridTexts();
    m_parts.list->SetTexts(grid, BrowserText(BrowserWord::Loading));
    m_parts.patients->SetCaptions({grid[colPatientName], grid[colPatientID], grid[colBirthDate]});
    // The panel can hold the pages instead of the patient list. Then it bears the name of the
    // folder tab.
    fpPatientList->SetCaption(fpPatientList->isAncestorOf(m_parts.pages)
                                  ? m_parts.pages->tabText(int(BrowserPage::Filesystem))
                                  : TNyLocalize::Localize("PatientList", "Patients"));
    fpPreviews->SetCaption(TNyLocalize::Localize("PreviewIcons", "Preview Icons"));
    fpPreviews->Refresh(m_parts.pages->Page());  // the panel's hint is in the new language, too
    giveTabsRoom(*m_parts.pages);
    // Relies on the first entry of this list being the local image box, whose name is translated,
    // unlike an archive's.
    m_parts.pages->findChild<QListWidget*>("CheckListBox2")
        ->item(0)
        ->setText(TNyLocalize::Localize("LocalImagebox", "Imagebox"));
    m_parts.table->FitColumns();
    FitCaptions(vstPatientTable->header());
    GivePatientsRoom();
    StatusBar1->UpdateTexts();
    // Only when the status line still shows the server's state. Otherwise the translation would
    // push away a newer message.
    if (m_showsServerStatus) ShowServerStatus();
    UpdateWelcome();
}

QString TStudyBrowserForm::GetFormCaption() const {
    return GetInfo()->GetApplicationName() + ' ' + GetInfo()->GetApplicationVersion();
}

// Call once, since every call makes and connects another JobEnds. Both arguments may be null, and
// later uses test for it.
void TStudyBrowserForm::SetViewer(TViewerForm* viewer, IRisNotifier* ris) {
    m_parts.viewer = viewer;
    m_ris = ris;
    // Made after the viewer has been entered in m_parts, which JobEnds receives.
    m_jobEnds = new JobEnds(m_parts, this);
    connect(m_jobEnds, &JobEnds::StudiesArrived, this, &TStudyBrowserForm::StudiesChanged);
    connect(m_jobEnds, &JobEnds::Told, this, &TStudyBrowserForm::ShowStatus);
    connect(m_watch, &DatabaseWatch::ImagesReceived, m_jobEnds, &JobEnds::ImagesReceived);
    if (viewer) viewer->SetHosts(this, ris);
}

// ------------------------------------------------------------------------------------------------- start

void TStudyBrowserForm::OpenDatabase() {
    // An empty text means success. It is passed on as well, so that the pages drop a problem they
    // were told of before.
    const QString problem = Archive::Instance().Open();
    m_parts.pages->SetDatabaseProblem(problem);
    const TServerSettings& server = *GetInfo()->GetServerSettings();
    GetLogger()->Log(LOG_BASIC, "Directories:\nImagebox [" + server.ImageBoxDir + "]\nDatabase [" +
                                    server.DatabaseDir + "]");
    // The watch starts only with an open database. If opening fails now,
    // ServerConfigurationChanged comes back here later and can start it then.
    if (Archive::Instance().IsOpen()) m_watch->Start();
    if (!problem.isEmpty())
        ShowMessage(
            this, {.text = TNyLocalize::Localize("DatabaseNotOpened", "The study database cannot be opened."),
                   .details = problem,
                   .type = QMessageBox::Critical});
}

// Reads the server's settings again after its configuration program has run, which can change title, port or
// folders.
void TStudyBrowserForm::ReadServerConfiguration() {
    TServerSettings& server = *GetInfo()->GetServerSettings();
    // Only a change of these two folders requires the database to be opened again; a new title or
    // port needs just a refresh. The bar between them keeps "a" with "bc" apart from "ab" with
    // "c".
    const QString before = server.DatabaseDir + '|' + server.ImageBoxDir;
    server.ReadServerConfig();
    ServerConfigurationChanged(before != server.DatabaseDir + '|' + server.ImageBoxDir);
}

// Folds the panels for patients and pictures while the database is empty. They unfold with the first study.
void TStudyBrowserForm::FoldWhileEmpty() {
    // A database that could not be opened says nothing about its studies, so the panels stay as
    // they are.
    if (!Archive::Instance().IsOpen() || !Archive::Instance().IsEmpty()) return;
    for (TFoldPanel* panel : {fpPatientList, static_cast<TFoldPanel*>(fpPreviews)}) {
        // A panel that the user keeps folded is not noted, or the first study would unfold it
        // against his wish.
        if (panel->isCollapsed()) continue;
        // FormClose counts the panels noted here as open, so this passing state does not end up in
        // the settings.
        m_foldedWhileEmpty << panel;
        panel->Collaps();
    }
}

void TStudyBrowserForm::StartPages() {
    // Has to run after OpenDatabase, since the folding and the choice of page both depend on
    // whether the database is open.
    FoldWhileEmpty();
    if (m_parts.pages->Page() == BrowserPage::Database && !Archive::Instance().IsOpen())
        m_parts.pages->ShowPage(BrowserPage::Filesystem);
    // The start shows local studies, since no archive has been searched yet.
    if (m_parts.pages->Page() == BrowserPage::Network && Archive::Instance().IsOpen())
        m_parts.pages->ShowPage(BrowserPage::Database);
    // The path is empty when the program was last closed on another page, and the folder may be
    // gone. In both cases the tree starts at the home folder.
    const QString last = GetInfo()->GetAdditionalSettings()->ImportPath;
    m_parts.pages->Folders()->ShowFolder(SafeDirectoryExists(last) ? last : QDir::homePath());
    m_parts.list->SetStatusFilter(m_parts.mask->Status());
    // Called directly, because the stored page may have been right already, and then none of the
    // calls of ShowPage above has run.
    PControlChange(m_parts.pages->Page());
    m_parts.mask->FocusFirst();
}

void TStudyBrowserForm::StartWatching() {
    m_parts.server->Start();
}

void TStudyBrowserForm::AllowConfiguration(std::function<void()> configure) {
    m_welcome->AllowConfiguration();
    connect(m_welcome, &WelcomeNote::ConfigurationWanted, this, std::move(configure));
}

void TStudyBrowserForm::ServerConfigurationChanged(bool foldersChanged) {
    // Remembered first, since OpenDatabase changes the answer.
    const bool wasOpen = Archive::Instance().IsOpen();
    if (foldersChanged || !wasOpen) OpenDatabase();
    // A database that has just become usable needs its page set up as at the start. If it was open
    // before, new contents are enough.
    if (!wasOpen && Archive::Instance().IsOpen()) {
        m_parts.pages->ShowChosenPage();
        return PControlChange(m_parts.pages->Page());
    }
    RefreshDatabaseView();
}

// Widens the patient list to its captions, which are longer in some languages and with large type.
void TStudyBrowserForm::GivePatientsRoom() {
    // Only widens the list, so a greater width chosen by the user stays. While the panel is
    // folded, just the width for its next opening is changed.
    const int needed = fpPatientList->CollapsedSize() + vstPatientTable->NeededWidth();
    if (fpPatientList->LastDim() >= needed) return;
    fpPatientList->SetLastDim(needed);
    if (fpPatientList->isExpanded()) m_columns->setSizes({needed, m_columns->width() - needed});
}

void TStudyBrowserForm::UpdateWelcome() {
    // There is no note until LayOut has made it.
    if (!m_welcome) return;
    // The first study has arrived. The width is corrected before the panels unfold, so that they
    // open wide enough.
    if (m_parts.list->Count() > 0 && !m_foldedWhileEmpty.isEmpty()) {
        GivePatientsRoom();
        // The list is emptied before the first panel unfolds. FoldByWidth would otherwise still
        // find the patient list in it and return without deciding.
        for (TFoldPanel* panel : std::exchange(m_foldedWhileEmpty, {})) panel->Expand();
        FoldByWidth();
    }
    const bool first = m_parts.pages->Page() == BrowserPage::Database && Archive::Instance().IsOpen() &&
                       Archive::Instance().IsEmpty();
    const TServerSettings& server = *GetInfo()->GetServerSettings();
    // A running server may still use its former port, so its own answer comes before the settings.
    m_welcome->ShowServer(server.AETitle,
                          m_parts.server->IsRunning() ? m_parts.server->Port() : server.ServerPort);
    m_welcome->setVisible(first);
    // While studies are on their way, a text such as "No studies found" would be wrong, and under
    // the welcome note it would be in the way.
    const bool isFilling = ScanRuns() || m_parts.search->IsRunning();
    SetEmptyText(m_parts.table, first || isFilling ? QString() : EmptyListText());
}

// Says why the list is empty or, before the first search or scan of a page, what to do there.
QString TStudyBrowserForm::EmptyListText() const {
    // The most particular reason wins: a stored one first, then the hint for a page where nothing
    // has been asked yet, then the filter that hides studies, and last the plain statement that
    // there are none.
    if (!m_emptyReason.isEmpty()) return m_emptyReason;
    if (m_nothingAsked && m_parts.pages->Page() == BrowserPage::Network)
        return m_parts.pages->HasArchives()
                   ? TNyLocalize::Localize("AskArchives", "Tick an archive and search for studies")
                   : TNyLocalize::Localize("EnterArchive",
                                           "Enter an archive under \"Settings\", \"DICOM configuration\"");
    if (m_nothingAsked && m_parts.pages->Page() == BrowserPage::Filesystem)
        return TNyLocalize::Localize("ChooseFolder", "Choose a folder and press Enter, or drop files here");
    if (m_parts.list->HidesStudies())
        return TNyLocalize::Localize("AllStudiesHidden", "The filter \"Status\" hides all studies");
    return TNyLocalize::Localize("NoStudies", "No studies found");
}

void TStudyBrowserForm::ShowServerStatus() {
    const auto withPort = [](const char* key, const char* english, const QString& port) {
        return FillPlaceholders(TNyLocalize::Localize(key, english), {port});
    };
    const QString port = m_parts.server->Port(), next = GetInfo()->GetServerSettings()->ServerPort;
    QString text = m_parts.server->IsRunning()
                       ? withPort("StatusServerRuns", "The server is running on port %s.", port)
                       : BrowserText(BrowserMessage::ServerNotRunning);
    // A changed port counts only after a restart. With the server on 104 and 11112 in the
    // settings, the line names 104 as the running port and 11112 as the next one.
    if (m_parts.server->IsRunning() && port != next)
        text += " " + withPort("StatusNextPort", "Port %s counts from the server's next start.", next);
    ShowStatus(text);
    // Set after ShowStatus, so that the mark holds whatever that call does to it. UpdateLanguage
    // reads it.
    m_showsServerStatus = true;
}

// --------------------------------------------------------------------------------------------------- end

bool TStudyBrowserForm::IsWorking() const {
    // Besides the progress panel, every function in m_workers is asked whether its work still
    // runs. Sending jobs are not counted here; MayStopWork treats them separately.
    return !m_parts.progress->AllowsClosing() ||
           std::any_of(m_workers.begin(), m_workers.end(), [](const auto& worker) { return worker(); });
}

bool TStudyBrowserForm::MayStopWork() {
    // Such work cannot be given up, so there is only a message and no choice. Sending may be cut
    // off, but only after a question whose default is No. Without either the answer is yes, and no
    // window appears.
    if (IsWorking()) {
        ShowMessage(this,
                    {.text = BrowserText(BrowserMessage::JobMustNotStop), .type = QMessageBox::Warning});
        return false;
    }
    return sendingJobs().isEmpty() ||
           ShowMessage(this, {.text = BrowserText(BrowserMessage::StillSending),
                              .type = QMessageBox::Question,
                              .buttons = QMessageBox::Yes | QMessageBox::No,
                              .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

bool TStudyBrowserForm::FormCloseQuery() {
    // Taken before the viewer closes, since closing it can add jobs.
    const auto before = sendingJobs();
    if (!MayStopWork()) return false;
    if (m_parts.viewer && !m_parts.viewer->MayEndProgram()) return false;
    // The viewer may refuse to close, and then the program stays open as well.
    if (ViewerIsShowing() && !m_parts.viewer->close()) return false;
    // The viewer has sent new findings and pictures. These jobs must not be cut off either.
    const auto now = sendingJobs();
    // Jobs to which the user has already agreed do not lead to a second question. With A before
    // and A and B now, he is asked again; with A alone, or when A has finished, he is not.
    const bool hasBegun =
        std::any_of(now.begin(), now.end(), [&](const auto& job) { return !before.contains(job); });
    return !hasBegun || MayStopWork();
}

void TStudyBrowserForm::closeEvent(QCloseEvent* event) {
    // After EndWithoutQuestions the window closes without asking, however often it is told to.
    if (!m_closed && !FormCloseQuery()) return event->ignore();
    event->accept();
    EndWithoutQuestions();
}

void TStudyBrowserForm::EndWithoutQuestions() {
    // The exchange lets FormClose store the settings only once, though a close event may follow a
    // direct call.
    if (!std::exchange(m_closed, true)) FormClose();
    emit Closed();
}

void TStudyBrowserForm::FormClose() {
    TAdditionalSettings& additional = *GetInfo()->GetAdditionalSettings();
    // Kept only when the program ends on the folder page. Otherwise it is emptied, and the next
    // start shows the home folder.
    additional.ImportPath =
        m_parts.pages->Page() == BrowserPage::Filesystem ? m_parts.pages->Folders()->Folder() : QString();
    if (m_ris) m_ris->CallWindowControl(5);

    m_parts.table->KeepColumns(*GetInfo()->GetStudytableSettings());
    TPatientTableSettings& patients = *GetInfo()->GetPatientTableSettings();
    vstPatientTable->KeepColumns(patients);
    // While the window's width decides, nothing is written, so the stored zero remains and the
    // next start goes by the width again.
    if (!m_foldsByWidth) {
        patients.PanelWidth = fpPatientList->LastDim();
        patients.PanelIsExpanded = fpPatientList->isExpanded() || m_foldedWhileEmpty.contains(fpPatientList);
    }
    m_parts.mask->KeepSettings(*GetInfo()->GetCustomSettings());
    m_parts.pages->KeepSettings(*GetInfo()->GetCustomSettings());
    TLocalSettings& local = *GetInfo()->GetLocalSettings();
    local.PreviewPanelHeight = fpPreviews->LastDim();
    local.PreviewPanelExpanded = fpPreviews->isExpanded() || m_foldedWhileEmpty.contains(fpPreviews);
    // Empties the clipboard only when its contents come from this program; those of other programs
    // stay.
    if (QClipboard* clipboard = QApplication::clipboard(); clipboard->ownsClipboard()) clipboard->clear();
}

// ------------------------------------------------------------------------------------------------- drops

void TStudyBrowserForm::TellLeftOut(const QStringList& paths) {
    if (paths.isEmpty()) return;
    // Names at most ten paths. For twelve there are ten lines and then dots.
    ShowMessage(this, {.text = TNyLocalize::Localize("DropLeftOut",
                                                     "These hold no further DICOM images and are left out:"),
                       .details = paths.mid(0, 10).join('\n') + (paths.size() > 10 ? "\n..." : "")});
}

void TStudyBrowserForm::dragEnterEvent(QDragEnterEvent* event) {
    const QList<QUrl> urls = event->mimeData()->urls();
    // An event that is not accepted brings no drop here. Only the first address is tested;
    // dropEvent sorts out the others.
    if (ScanRuns() || urls.isEmpty() || !urls.first().isLocalFile()) return;
    takeAsCopy(event);
    m_dropOverlay->ShowOver();
}

void TStudyBrowserForm::dragLeaveEvent(QDragLeaveEvent*) {
    m_dropOverlay->hide();
}

void TStudyBrowserForm::dropEvent(QDropEvent* event) {
    // A drop is not followed by a leave event, so the overlay has to be hidden here, too.
    m_dropOverlay->hide();
    QStringList paths;
    for (const QUrl& url : event->mimeData()->urls())
        if (url.isLocalFile()) paths << url.toLocalFile();
    takeAsCopy(event);
    // The test for an empty list is needed because all_of is true for no elements. A single file
    // that cannot be imported sends the whole drop to the scan.
    const bool arePictures = !paths.isEmpty() && std::all_of(paths.begin(), paths.end(), IsImportable);
    // The program that the files come from waits until the drop has been handled, so the files are read
    // afterwards.
    QTimer::singleShot(0, this, [this, paths, arePictures] {
        // While no import window is provided, pictures are scanned like other files, and those
        // without DICOM images are named at the end.
        if (arePictures && m_actions->IsProvided("btnImport"))
            ShowImport(*this, paths);
        else
            ScanFolder(paths, [this](bool) { TellLeftOut(m_parts.scan->LeftOut()); });
    });
}
