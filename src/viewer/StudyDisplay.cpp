#include "viewer/StudyDisplay.h"

#include <QApplication>

#include "core/Config.h"
#include "core/Logger.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "ui/controls/SidePanel.h"
#include "ui/language/Language.h"
#include "viewer/HangingProtocols.h"
#include "viewer/ReadingData.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyLoader.h"
#include "viewer/ViewPool.h"

namespace {

constexpr int usualInterval = 5000, whileRetrieving = 2000;  // ms

}  // namespace

StudyDisplay::StudyDisplay(const ViewerParts& parts, StudyLoader& loader, HangingProtocols& hanging)
    : m_parts(parts), m_loader(loader), m_hanging(hanging) {
    connect(&UpdateTimer, &QTimer::timeout, this, &StudyDisplay::UpdateTimerTimer);
    connect(&loader, &StudyLoader::Loaded, this, &StudyDisplay::loaded);
    connect(&hanging, &HangingProtocols::AlternativeChosen, this, &StudyDisplay::chooseAlternative);
}

void StudyDisplay::resetViews() {
    m_hanging.Forget();
    for (TdView* view : m_parts.views.Views()) view->FAutoContrast = m_parts.data.autoContrast;
    m_parts.placement.IsPlaced = false;
    m_parts.views.Reset();
    if (QAction* stack = m_parts.commands.Find("Stack1")) stack->trigger();
}

void StudyDisplay::Show() {
    FAutoTileActivated = false;
    resetViews();
    UpdateTimerTimer();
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

void StudyDisplay::UpdateTimerTimer() {
    const int active = m_parts.studies.ActiveIndex();
    if (active < 0) return;
    const bool retrieving = TDcmNetThreadHandler::Instance().RunningRetrieve() != nullptr;
    UpdateTimer.start(retrieving ? whileRetrieving : usualInterval);
    if (FAutoTileActivated && readerIsBusy()) return;
    for (int index = 0; index < m_parts.studies.Count(); ++index) m_parts.studies.Refresh(index);
    if (FAutoTileActivated) return;  // also when the study has been deleted: its picture stays
    const bool isEmpty = m_parts.studies.Series(active).isEmpty();
    m_parts.views.SetNotice(
        isEmpty ? TNyLocalize::Localize("NoImagesYet", "No images of this study have arrived yet.")
                : QString());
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
    const int scope = m_loader.ScopeOf(m_parts.studies.ActiveStudyUid());
    m_hanging.FSkipScopeChange = scope >= 0;
    if (scope < 0) return;
    if (QAction* command = m_parts.commands.Find(scope == 0 ? "Series2" : "Image4")) command->trigger();
}

void StudyDisplay::layOut() {
    const TCustomSettings& custom = *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
    FAutoTileActivated = true;
    applyStoredScope();
    if (const QString beside = m_parts.placement.StudyToStandBeside(); !beside.isEmpty())
        m_parts.placement.SetSecondStudy(beside);
    const QString protocol = m_hanging.FileOfStudy();
    const bool applied = !protocol.isEmpty() && m_hanging.ApplyHangingProtocol(protocol, 0);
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
    const QString file = m_hanging.Model().FileName;
    m_parts.placement.IsPlaced = false;
    m_parts.views.Reset();
    m_parts.data.presentations.ResetStudy(m_parts.studies.ActiveStudyUid());
    m_hanging.ApplyHangingProtocol(file, protocolIndex);
}

void StudyDisplay::RefreshAutoLayoutForMultiSequence(bool force) {
    if (force)
        Show();
    else
        UpdateTimerTimer();
}
