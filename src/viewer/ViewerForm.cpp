#include "viewer/ViewerForm.h"

#include <QCloseEvent>
#include <QVBoxLayout>

#include "core/Config.h"
#include "core/Logger.h"
#include "database/SQLiteAdapter.h"
#include "imageview/Cursors.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/controls/SidePanel.h"
#include "ui/controls/ThumbDrag.h"
#include "viewer/ActiveView.h"
#include "viewer/CreatedObjects.h"
#include "viewer/HangingProtocols.h"
#include "viewer/ImageSelection.h"
#include "viewer/LayoutCommands.h"
#include "viewer/ReadingData.h"
#include "viewer/SeriesListPopup.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/StudyDisplay.h"
#include "viewer/StudyLoader.h"
#include "viewer/StudyTabs.h"
#include "viewer/ThumbnailPanel.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewSetup.h"
#include "viewer/ViewerFrame.h"
#include "viewer/ViewerMenus.h"
#include "viewer/hosts.h"
#include "viewer/reading/Reading.h"

// The parts in the order of their dependence: each uses only those above it, and goes before them.
struct TViewerForm::Private {
    explicit Private(TViewerForm& form);

    ViewerHosts hosts;
    ReadingData data;
    StudyModel studies;
    CreatedObjects created;

    ViewerFrame* frame;
    StudyTabs* TabControl;
    TSidePanel* LeftBar;
    TNyToolPanel* NyToolPanel;
    ThumbnailPanel* fpSeriesThumb;
    std::unique_ptr<ViewPool> views;

    ActiveView active;
    SeriesPlacement placement;
    SeriesThumbnails thumbnails;
    const ViewerParts parts;

    StudyLoader loader;
    HangingProtocols hanging;
    StudyDisplay display;
    LayoutCommands layout;
    ImageSelection selection;
    SeriesListPopup seriesList;
    Reading reading;
};

TViewerForm::Private::Private(TViewerForm& form)
    : created(form, studies),
      frame(new ViewerFrame(&form)),
      TabControl(new StudyTabs(studies)),
      LeftBar(new TSidePanel),
      NyToolPanel(new TNyToolPanel),
      fpSeriesThumb(new ThumbnailPanel(studies)),
      views(std::make_unique<ViewPool>()),
      active(*views),
      placement(*views, studies),
      thumbnails(*fpSeriesThumb->SeriesScrollBox, *fpSeriesThumb->SeriesScrollBox2, studies, *views,
                 placement),
      parts{form,      *form.Commands(), data,    studies,      *views,   active,
            placement, thumbnails,       created, *NyToolPanel, *LeftBar, hosts},
      loader(studies, data, *views),
      hanging(parts),
      display(parts, loader, hanging),
      layout(parts, *frame, *fpSeriesThumb, display),
      selection(parts),
      seriesList(parts, {fpSeriesThumb->SeriesScrollBox, fpSeriesThumb->SeriesScrollBox2}),
      reading(parts) {
    fpSeriesThumb->SetPlacement(placement);
}

TViewerForm::TViewerForm(QWidget* AOwner) : TNyForm(AOwner) {
    setObjectName("ViewerForm");
    Commands()->SetKeys(CommandTable::Keys::Shown);
    AddTopMenus(*Commands());
    d = std::make_unique<Private>(*this);
    ConnectParts();
    BuildWindow();
    UpdateLanguage();
    FormCreate();
}

TViewerForm::~TViewerForm() = default;

void TViewerForm::InitializeVariables() {
    FFormSizePos = &GetInfo()->GetApplicationsForms()->ViewerForm;
}

// What is kept is the place on one monitor; over two the monitors say where the window stands.
void TViewerForm::SaveFormSizePos() {
    if (!d->views->DualMonitor()) TNyForm::SaveFormSizePos();
}

void TViewerForm::RestoreFormSizePos() {
    if (isVisible() && d->views->DualMonitor())
        d->layout.ShowWindow();
    else
        TNyForm::RestoreFormSizePos();
}

void TViewerForm::ConnectParts() {
    connect(d->TabControl, &StudyTabs::StudyClicked, this, &TViewerForm::ShowStudy);
    connect(d->fpSeriesThumb, &ThumbnailPanel::StudyWanted, this, &TViewerForm::ShowStudy);
    connect(&d->seriesList, &SeriesListPopup::StudyWanted, this, &TViewerForm::ShowStudy);
    connect(&d->reading, &Reading::StudyWanted, this, &TViewerForm::ShowStudy);
    connect(&d->reading, &Reading::Busy, this, [this](bool busy) { d->display.SetTimersEnabled(!busy); });
    connect(d->views.get(), &ViewPool::SeriesDropped, this, [this](TdView* view, const ThumbDrag& series) {
        const int study = d->studies.IndexOf(series.StudyInstanceUID);
        const SeriesPlace place = d->studies.PlaceOf(study, series.ThumbID);
        if (!d->placement.MayStandIn(view, place)) return;
        d->views->SetActiveView(view);
        d->placement.LoadSeriesIntoView(view, place);
    });
    for (TdView* view : d->views->Views()) {
        connect(view, &TdView::OnDblClick, this, [this, view] { d->placement.ToggleSplitView(view); });
        connect(view, &TdView::OnLockSidebars, d->frame, &ViewerFrame::SetSidebarsAreLocked);
    }
    connect(&d->placement, &SeriesPlacement::SeriesShown, this,
            [this](TdView* view, const SeriesPlace& place) {
                view->SetShowBitmapOverlay(d->hanging.ShowsBitmapOverlay(place.studyUid));
            });
    connect(&d->display, &StudyDisplay::LaidOut, this, [this] {
        if (ProfilingIsOn()) GetLogger()->Log(LOG_BASIC, "PROFILING > Viewer is shown");
    });
    connect(d->LeftBar, &TSidePanel::OnButtonSelect, this,
            [this](int mode) { GetInfo()->GetCustomSettings()->LeftToolBarIndex = mode; });
}

void TViewerForm::BuildWindow() {
    AddViewerCommands({d->parts, d->layout, d->selection, d->seriesList, d->hanging, [this] { close(); }});
    d->reading.FillToolPanel();
    d->reading.FillSideBar();
    d->NyToolPanel->AddEndButton(Commands()->Find("CloseBtn"));
    d->NyToolPanel->UpdateNyToolPanel(GetInfo()->CommonAppDataDir() + "DefaultTools.ini", false);

    d->frame->SetParts({MakeViewerHeader(*Commands(), d->TabControl), d->LeftBar, d->views.get(),
                        d->fpSeriesThumb, d->NyToolPanel});
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->addWidget(d->frame);
    setMinimumSize(960, 600);
}

void TViewerForm::RestoreWindowState() {
    TNyForm::RestoreWindowState();
    d->layout.RestoreWindowState();
}

void TViewerForm::SaveWindowState() {
    TNyForm::SaveWindowState();
    d->layout.SaveWindowState();
}

void TViewerForm::UpdateCompProperties() {
    const int size = GetInfo()->GetLocalSettings()->ToolButtonSize;
    d->LeftBar->SetButtonSize(size);
    d->NyToolPanel->SetButtonSize(size);
    Cursors::SetSize(GetInfo()->GetLocalSettings()->ToolCursorSize.toInt());
    if (isVisible()) ApplyTextStyle(*d->views);
    d->frame->Arrange();
}

void TViewerForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    d->TabControl->UpdateStudyTabs();
    setWindowTitle(d->hosts.browser ? d->hosts.browser->GetFormCaption() : GetInfo()->GetApplicationName());
}

void TViewerForm::SetHosts(IStudyBrowser* browser, IRisNotifier* ris) {
    d->hosts = {browser, ris};
    UpdateLanguage();
    Commands()->Refresh();
}

// --- opening

void TViewerForm::ShowStudies(const TArrStudyInfo& studies, bool append) {
    const bool adds = append && isVisible() && d->studies.Count() > 0;
    if (!adds) {
        CheckAddedFiles();
        ClearViewer();
    }
    // The layout follows the window's size, so the window comes first.
    setWindowState(windowState() & ~Qt::WindowMinimized);
    if (!isVisible()) d->layout.ShowWindow();
    raise();
    activateWindow();
    d->views->setFocus();
    if (adds)
        AddStudiesToViewer(studies);
    else
        OpenStudies(studies);
}

void TViewerForm::OpenStudies(const TArrStudyInfo& studies) {
    GetLogger()->Log(LOG_DEBUG, "Viewer", "Viewer will be opened.");
    if (d->hosts.ris) d->hosts.ris->CallWindowControl(6);
    TDcmNetThreadHandler::Instance().DropWaitingPriorJobs();
    ApplyViewerCacheSize(d->data);
    InitViews(*d->views, d->data);
    const TServerSettings* server = GetInfo()->GetServerSettings();
    if (server->DatabaseDir != "direct") {
        TSQLiteAdapter database;
        database.SetIBDirectory(server->ImageBoxDir);
        database.SetDBDirectory(server->DatabaseDir);
    }
    d->studies.Open(studies);
    d->placement.SecondStudyWasClosed = false;
    // A prior study that is still being fetched was opened for comparison.
    const auto isRemote = [](const TStudyInfo& study) {
        return !study.Local && study.Server != "Filesystem";
    };
    if (d->studies.Count() > 1 && std::any_of(studies.cbegin() + 1, studies.cend(), isRemote))
        d->placement.SetSecondStudy(d->studies.StudyUid(1));
    d->display.Show();
    for (int index = 1; index < d->studies.Count(); ++index) d->loader.Load(d->studies.StudyUid(index));
    if (d->hosts.browser) d->hosts.browser->HideProgressPanel();
    NotifyRisStudyOpen();
}

void TViewerForm::AddStudiesToViewer(const TArrStudyInfo& studies) {
    const int before = d->studies.Count();
    const int last = d->studies.Add(studies);
    for (int index = before; index < d->studies.Count(); ++index) {
        d->loader.Load(d->studies.StudyUid(index));
        d->TabControl->Blink(d->studies.StudyUid(index));
    }
    if (studies.size() == 1 && last >= 0 && last < before) return ShowStudy(last);
    if (!d->placement.StudyToStandBeside().isEmpty())
        d->placement.OpenSecondStudy(d->studies.StudyUid(before));
}

void TViewerForm::ShowStudy(int index) {
    if (index < 0 || index >= d->studies.Count()) return;
    // The study beside the active one gives way when it becomes the active one itself.
    if (d->placement.SecondStudy() == d->studies.StudyUid(index))
        d->placement.SetSecondStudy(d->studies.StudyUid((index + 1) % d->studies.Count()));
    if (d->LeftBar->ToolbarMode() == 0)
        d->LeftBar->SetToolbarMode(4);  // views of another study start uncoupled
    d->studies.SetActiveIndex(index);
    d->display.Show();
    NotifyRisStudyOpen();
}

void TViewerForm::NotifyRisStudyOpen() {
    if (d->hosts.ris && d->studies.Count() > 0)
        d->hosts.ris->CallStudyOpen(d->studies.Study(d->studies.ActiveIndex()));
}

void TViewerForm::ClearViewer() {
    d->loader.Forget();
    d->display.Stop();
    d->placement.SetSecondStudy({});
    d->studies.Clear();
    d->thumbnails.Clear();
    d->data.Clear();
}

void TViewerForm::closeEvent(QCloseEvent* event) {
    CheckAddedFiles();
    event->accept();
    hide();
    GetLogger()->Log(LOG_DEBUG, "Viewer", "Viewer will be closed.");
    ClearViewer();
    TDcmNetThreadHandler::Instance().DropWaitingPriorJobs();
    if (d->hosts.browser) {
        d->hosts.browser->ClearFocusedStudy();
        d->hosts.browser->UncheckAllStudiesAndUpdateFlags();
    }
    if (d->hosts.ris) d->hosts.ris->CallWindowControl(4);
    emit Closed();
}

// --- what others ask

bool TViewerForm::ShowsStudy(const QString& studyUid) const {
    return isVisible() && d->studies.IndexOf(studyUid) >= 0;
}

void TViewerForm::MarkStudyLocal(const QString& studyUid) {
    d->studies.MarkStudyLocal(studyUid);
    d->TabControl->UpdateStudyTabs();
}

void TViewerForm::UpdateTimerTimer() {
    d->display.UpdateTimerTimer();
}

void TViewerForm::RefreshAutoLayoutForMultiSequence(bool Force) {
    d->display.RefreshAutoLayoutForMultiSequence(Force);
}

void TViewerForm::UpdateViewerBeforeShowImagesAfterFullRetrieve(bool Append) {
    if (!Append) ClearViewer();
}

void TViewerForm::CheckAddedFiles() {
    d->created.CheckAddedFiles();
}

const ViewerParts& TViewerForm::Parts() const {
    return d->parts;
}

TdView* TViewerForm::GetActViewer() const {
    return d->views->ActiveView();
}

TdView* TViewerForm::GetFirstdViewOfActTab() const {
    for (TdView* view : d->views->Views())
        if (const SeriesPlace place = d->placement.PlaceOf(view);
            !place.IsEmpty() && place.studyUid == d->studies.ActiveStudyUid())
            return view;
    return nullptr;
}

TStudyInfo TViewerForm::GetStudyInfoForViewListIndex(int Index) const {
    return d->studies.Study(Index);
}

void TViewerForm::LoadLocalStudy(int Index) {
    d->studies.Refresh(Index);
}

void TViewerForm::RefreshSeriesThumbnails(int Index) {
    d->thumbnails.RefreshSeriesThumbnails(Index);
}

void TViewerForm::AddCreatedObject(const QString& FileName, const QString& StudyInstanceUID) {
    d->created.Add(FileName, StudyInstanceUID);
    d->studies.Refresh(d->studies.IndexOf(StudyInstanceUID));
}
