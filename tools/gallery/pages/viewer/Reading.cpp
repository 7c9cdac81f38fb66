// Gallery pages: windows that open beside the diagnostic window.

#include <QTabWidget>

#include "Gallery.h"
#include "viewer/display/SelectRotationDialog.h"
#include "viewer/display/WinSettingsDialog.h"
#include "viewer/hanging/HangingProtocolForm.h"
#include "viewer/reading/LupeForm.h"

namespace {

const GalleryPage magnifierPage("magnifier", [] { return new TLupeForm(nullptr); });
const GalleryPage rotationPage("rotation", [] { return new TSelectRotationDialog; });
QDialog* hangingForm(int page) {
    HangingProtocol layout{.name = {}, .monitor1 = QPoint(2, 1), .monitor2 = QPoint(2, 2), .series = {}};
    TStudyInfo study;
    study.Modalities = "MR";
    for (const char* text : {"PD FS cor 3mm", "T1 sag 3mm", "Localizer"}) {
        TSeriesInfo series;
        series.SerDesc = series.SerInstUID = text;
        series.SerModality = "MR";
        study.Series.append(series);
        layout.series.append(HangingProtocol::Series{text, {}});
        layout.series.last().hanging.FSerInstUID = text;
    }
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
    const auto picture = [](const QString&) {
        QImage grey(64, 64, QImage::Format_Grayscale8);
        grey.fill(90);
        return grey;
    };
    auto* form = new THangingProtocolForm(
        {.file = "MR.ini", .layout = layout, .study = study, .pictures = {{960, 940}, picture}});
    form->findChild<QTabWidget*>()->setCurrentIndex(page);
    return form;
}
const GalleryPage hangingPage("hanging", [] { return hangingForm(1); });
const GalleryPage hangingGeneralPage("hanging-general", [] { return hangingForm(0); });
const GalleryPage hangingSetupPage("hanging-setup", [] { return hangingForm(2); });
const GalleryPage presetsPage("window-settings", [] { return new TWinSettingsDialog; });

}  // namespace
