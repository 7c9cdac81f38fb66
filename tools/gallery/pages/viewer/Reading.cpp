// Windows that reading opens beside the diagnostic one.

#include "Gallery.h"
#include "viewer/display/SelectRotationDialog.h"
#include "viewer/display/WinSettingsDialog.h"
#include "viewer/hanging/HangingProtocolForm.h"
#include "viewer/reading/LupeForm.h"

namespace {

const GalleryPage magnifierPage("magnifier", [] { return new TLupeForm(nullptr); });
const GalleryPage rotationPage("rotation", [] { return new TSelectRotationDialog; });
const GalleryPage hangingPage("hanging", [] {
    HangingProtocol layout{.name = {}, .monitor1 = QPoint(2, 1), .monitor2 = {}, .series = {}};
    for (const char* key : {"PD.FS.cor.3mm", "T1.sag.3mm", "Localizer"})
        layout.series.append(HangingProtocol::Series{key, {}});
    THPArray& first = layout.series[0].hanging;
    first.FPosition = 1;
    first.FRotation = 90;
    first.FZoomType = 2;
    first.FZoom = 85;
    THPArray& second = layout.series[1].hanging;
    second.FPosition = 28;
    second.FMonitor = 2;
    second.FWidth = 1400;
    second.FCenter = -400;
    second.FWindowType = 2;
    TStudyInfo study;
    study.Modalities = "MR";
    return new THangingProtocolForm({.file = "MR.ini",
                                     .section = "Localizer,PD.FS.cor.3mm,T1.sag.3mm",
                                     .layout = layout,
                                     .study = study});
});
const GalleryPage presetsPage("window-settings", [] { return new TWinSettingsDialog; });

}  // namespace
