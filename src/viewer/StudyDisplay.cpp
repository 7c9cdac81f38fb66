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
    : parts(parts), loader(loader), hanging(hanging) {
    connect(&UpdateTimer, &QTimer::timeout, this, &StudyDisplay::UpdateTimerTimer);
    connect(&loader, &StudyLoader::Loaded, this, &StudyDisplay::loaded);
    connect(&hanging, &HangingProtocols::AlternativeChosen, this, &StudyDisplay::chooseAlternative);
}

void StudyDisplay::resetViews() {
    hanging.Forget();
    for (TdView* view : parts.views.Views()) view->FAutoContrast = parts.data.autoContrast;
    parts.placement.IsPlaced = false;
    parts.views.Reset();
    if (QAction* stack = parts.commands.Find("Stack1")) stack->trigger();
}

void StudyDisplay::Show() {
    FAutoTileActivated = false;
    resetViews();
    UpdateTimerTimer();
}

void StudyDisplay::Stop() {
    UpdateTimer.stop();
    parts.views.SetNotice({});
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
    const int active = parts.studies.ActiveIndex();
    if (active < 0) return;
    const bool retrieving = TDcmNetThreadHandler::Instance().RunningRetrieve() != nullptr;
    UpdateTimer.start(retrieving ? whileRetrieving : usualInterval);
    if (FAutoTileActivated && readerIsBusy()) return;
    for (int index = 0; index < parts.studies.Count(); ++index) parts.studies.Refresh(index);
    if (FAutoTileActivated) return;  // also when the study has been deleted: its picture stays
    const bool isEmpty = parts.studies.Series(active).isEmpty();
    parts.views.SetNotice(
        isEmpty ? TNyLocalize::Localize("NoImagesYet", "No images of this study have arrived yet.")
                : QString());
    if (isEmpty) return;
    if (loader.IsLoaded(parts.studies.ActiveStudyUid()))
        layOut();
    else
        loader.Load(parts.studies.ActiveStudyUid());
}

void StudyDisplay::loaded(const QString& studyUid) {
    if (studyUid == parts.studies.ActiveStudyUid() && !FAutoTileActivated) layOut();
}

// A scope that the stored states agree on goes before that of a protocol.
void StudyDisplay::applyStoredScope() {
    const int scope = loader.ScopeOf(parts.studies.ActiveStudyUid());
    hanging.FSkipScopeChange = scope >= 0;
    if (scope < 0) return;
    if (QAction* command = parts.commands.Find(scope == 0 ? "Series2" : "Image4")) command->trigger();
}

void StudyDisplay::layOut() {
    const TCustomSettings& custom = *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
    FAutoTileActivated = true;
    applyStoredScope();
    if (const QString beside = parts.placement.StudyToStandBeside(); !beside.isEmpty())
        parts.placement.SetSecondStudy(beside);
    const QString protocol = hanging.FileOfStudy();
    const bool applied = !protocol.isEmpty() && hanging.ApplyHangingProtocol(protocol, 0);
    if (!applied) {
        if (custom.AutoTileViews)
            parts.placement.ApplyAutoSplitLayout();
        else
            parts.placement.RestoreMonitorSplits();
        parts.placement.IsPlaced = true;
        parts.placement.AutoLoadSeries(1);
        if (parts.views.DualMonitor()) parts.placement.AutoLoadSeries(2);
    }
    if (!applied) parts.sideBar.SetToolbarMode(custom.LeftToolBarIndex);
    emit LaidOut();
}

void StudyDisplay::chooseAlternative(int protocolIndex) {
    const QString file = hanging.Model().FileName;
    parts.placement.IsPlaced = false;
    parts.views.Reset();
    parts.data.presentations.ResetStudy(parts.studies.ActiveStudyUid());
    hanging.ApplyHangingProtocol(file, protocolIndex);
}

void StudyDisplay::RefreshAutoLayoutForMultiSequence(bool force) {
    if (force)
        Show();
    else
        UpdateTimerTimer();
}
