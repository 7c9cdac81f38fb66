#include "viewer/hanging/HangingEditor.h"

#include "imageview/ReadingData.h"
#include "picture/states/PrivatePRContainer.h"
#include "ui/CommandTable.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewPool.h"
#include "viewer/hanging/HangingProtocolForm.h"
#include "viewer/hanging/HangingProtocols.h"

namespace {

// Clears recorded values of the series that were changed in the protocol, since they would hide the change.
// All else that the reader has set stays.
void forgetChanged(const HangingProtocol& before, const HangingProtocol& saved, TprivatePRContainer& states) {
    for (int i = 0; i < saved.series.size(); ++i) {
        const THPArray &old = before.series[i].hanging, &now = saved.series[i].hanging;
        TdcmPRObj* state = states.GetPRObj(now.FSerInstUID);
        if (!state) continue;
        state->ForgetProtocol();
        PRGroups changed;
        changed.setFlag(PRGroup::Turn, old.FRotation != now.FRotation);
        changed.setFlag(PRGroup::Area, old.FZoomType != now.FZoomType || old.FZoom != now.FZoom);
        changed.setFlag(PRGroup::Window, old.FWindowType != now.FWindowType || old.FWidth != now.FWidth ||
                                             old.FCenter != now.FCenter);
        if (changed) state->Clear(changed);
    }
}

}  // namespace

HangingEditor::HangingEditor(const ViewerParts& parts) : m_parts(parts) {
    const auto possible = [this] { return !m_parts.hanging.PathForStudy().isEmpty(); };
    parts.commands.Add({.names = {"HangingProtocolls1"},
                        .caption = "Hanging Protocols",
                        .icon = "hanging",
                        .run = [this] { open(); },
                        .enabled = possible});
    // The tool button has a frame while a protocol places the series. The menu entry has no check mark, which
    // would look like a switch.
    parts.commands.Add({.names = {"HangingBtn"},
                        .caption = "Hanging Protocol",
                        .icon = "hanging",
                        .run = [this] { open(); },
                        .enabled = possible,
                        .checked = [this] { return m_parts.hanging.PlacesSeries(); },
                        .shortCaption = "Hanging"});
}

void HangingEditor::open() {
    const HangingProtocols& hanging = m_parts.hanging;
    const TStudyInfo study = hanging.StudyToMatch();
    const auto picture = [this, studyUid = study.StudyInstanceUID](const QString& seriesUid) {
        return m_parts.thumbnails.Picture({studyUid, seriesUid});
    };
    const HangingProtocol screen = hanging.FromScreen(study);
    THangingProtocolForm form({.file = hanging.PathForStudy(),
                               .olderFile = hanging.OlderFileOfStudy(),
                               .layout = screen,
                               .study = study,
                               .pictures = {m_parts.views.MonitorArea(1).size(), picture},
                               .shown = hanging.Current(),
                               .isOnOneMonitor = hanging.IsOnOneMonitor()},
                              &m_parts.window);
    if (form.ShowModal() != QDialog::Accepted ||
        hanging.StudyToMatch().StudyInstanceUID != study.StudyInstanceUID)
        return;
    if (form.Result == 0) return m_parts.display.ShowAnew();
    // The reader's measurements and settings stay, except for those that were changed in the protocol.
    forgetChanged(screen, form.Saved(), m_parts.data.presentations);
    m_parts.placement.IsPlaced = false;
    m_parts.views.Reset();
    m_parts.hanging.ApplyHangingProtocol(form.Result - 1);
}
