#include "viewer/StudyDisplay.h"

#include <QApplication>

#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "ui/NyForm.h"
#include "ui/controls/SidePanel.h"
#include "ui/language/Language.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyLoader.h"
#include "viewer/ViewPool.h"
#include "viewer/display/ViewCommands.h"
#include "viewer/hanging/HangingProtocols.h"
#include "viewer/hosts.h"
#include "viewer/reading/ToolSet.h"

namespace {

constexpr int defaultInterval = 5000, whileRetrieving = 2000;  // ms

}  // namespace

StudyDisplay::StudyDisplay(const ViewerParts& parts, StudyLoader& loader) : m_parts(parts), m_loader(loader) {
    connect(&UpdateTimer, &QTimer::timeout, this, &StudyDisplay::UpdateTimerTimer);
    connect(&loader, &StudyLoader::Loaded, this, &StudyDisplay::loaded);
    connect(&parts.hanging, &HangingProtocols::AlternativeChosen, this, &StudyDisplay::chooseAlternative);
}

void StudyDisplay::resetViews() {
    m_parts.placement.IsPlaced = false;
    m_parts.views.Reset();
    m_parts.hanging.Forget();
    for (TdView* view : m_parts.views.Views()) view->FAutoContrast = m_parts.data.autoContrast;
    m_parts.tools.Choose(ToolSet::Stack);
}

void StudyDisplay::Show() {
    FAutoTileActivated = false;
    resetViews();
    UpdateTimerTimer();
}

void StudyDisplay::ShowStudy(int index) {
    StudyModel& studies = m_parts.studies;
    SeriesPlacement& placement = m_parts.placement;
    if (index < 0 || index >= studies.Count()) return;
    // The study beside the active one gives way when it becomes the active one itself.
    if (placement.SecondStudy() == studies.StudyUid(index))
        placement.SetSecondStudy(studies.StudyUid((index + 1) % studies.Count()));
    if (m_parts.sideBar.ToolbarMode() == 0)
        m_parts.sideBar.SetToolbarMode(4);  // views of another study start uncoupled
    studies.SetActiveIndex(index);
    Show();
    NotifyRisStudyOpen();
}

void StudyDisplay::NotifyRisStudyOpen() {
    const StudyModel& studies = m_parts.studies;
    if (m_parts.hosts.ris && studies.Count() > 0)
        m_parts.hosts.ris->CallStudyOpen(studies.Study(studies.ActiveIndex()));
}

void StudyDisplay::Stop() {
    UpdateTimer.stop();
    m_parts.views.SetNotice({});
    FAutoTileActivated = false;
    resetViews();
}

void StudyDisplay::SetTimersEnabled(bool on) {
    if (on)
        UpdateTimerTimer();
    else
        UpdateTimer.stop();
}

// A menu, a dialog or a drag would lose what it works with.
bool StudyDisplay::readerIsBusy() const {
    return QApplication::activePopupWidget() || QApplication::activeModalWidget() ||
           QGuiApplication::mouseButtons() != Qt::NoButton;
}

QString StudyDisplay::reasonForNoImages() const {
    return Archive::Instance().NumberOfFiles(m_parts.studies.ActiveStudyUid()) > 0
               ? TNyLocalize::Localize("NothingToShow", "This study holds nothing that can be shown here.")
               : TNyLocalize::Localize("NoImagesYet", "No images of this study have arrived yet.");
}

void StudyDisplay::UpdateTimerTimer() {
    const int active = m_parts.studies.ActiveIndex();
    if (active < 0) return;
    const bool retrieving = TDcmNetThreadHandler::Instance().RunningRetrieve() != nullptr;
    UpdateTimer.start(retrieving ? whileRetrieving : defaultInterval);
    if (FAutoTileActivated && readerIsBusy()) return;
    for (int index = 0; index < m_parts.studies.Count(); ++index) m_parts.studies.Refresh(index);
    if (FAutoTileActivated) return;  // also when the study has been deleted: its picture stays
    const bool isEmpty = m_parts.studies.Series(active).isEmpty();
    m_parts.views.SetNotice(isEmpty ? reasonForNoImages() : QString());
    if (isEmpty) return;
    if (m_loader.IsLoaded(m_parts.studies.ActiveStudyUid()))
        layOut();
    else
        m_loader.Load(m_parts.studies.ActiveStudyUid());
}

void StudyDisplay::loaded(const QString& studyUid) {
    if (studyUid == m_parts.studies.ActiveStudyUid() && !FAutoTileActivated) layOut();
}

// A scope that the stored states agree on goes before that of a protocol.
void StudyDisplay::applyStoredScope() {
    const QString studyUid = m_parts.studies.ActiveStudyUid();
    const int scope = m_loader.ScopeOf(studyUid);
    m_parts.hanging.FSkipScopeChange = scope >= 0;
    if (scope < 0) return;
    ViewChoice choice = m_parts.viewCommands.Own();
    choice.scope = scope;
    m_parts.viewCommands.Rule(studyUid, choice);
}

void StudyDisplay::layOut() {
    const TCustomSettings& custom = *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
    FAutoTileActivated = true;
    applyStoredScope();
    if (const QString beside = m_parts.placement.StudyToStandBeside(); !beside.isEmpty())
        m_parts.placement.SetSecondStudy(beside);
    const QString protocol = m_parts.hanging.FileOfStudy();
    const bool applied = !protocol.isEmpty() && m_parts.hanging.ApplyHangingProtocol(protocol, 0);
    if (!applied) {
        if (custom.AutoTileViews)
            m_parts.placement.ApplyAutoSplitLayout();
        else
            m_parts.placement.RestoreMonitorSplits();
        m_parts.placement.IsPlaced = true;
        m_parts.placement.AutoLoadSeries(1);
        if (m_parts.views.DualMonitor()) m_parts.placement.AutoLoadSeries(2);
    }
    if (!applied) m_parts.sideBar.SetToolbarMode(custom.LeftToolBarIndex);
    emit LaidOut();
}

void StudyDisplay::chooseAlternative(int protocolIndex) {
    const QString file = m_parts.hanging.Model().FileName;
    m_parts.placement.IsPlaced = false;
    m_parts.views.Reset();
    m_parts.data.presentations.ResetStudy(m_parts.studies.ActiveStudyUid());
    m_parts.hanging.ApplyHangingProtocol(file, protocolIndex);
}

void StudyDisplay::RefreshAutoLayoutForMultiSequence(bool force) {
    if (force)
        Show();
    else
        UpdateTimerTimer();
}
