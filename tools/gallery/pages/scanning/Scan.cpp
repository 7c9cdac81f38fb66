// Gallery page: choosing a scanner.
#include "Gallery.h"
#include "companions/ScanForm.h"

namespace {

// Hands the form a ready list of scanners, so both pages work without a device.
QWidget* makeForm(const QList<ScannerInfo>& scanners) {
    auto* form = new TScanForm;
    form->ShowScanners(scanners);
    return form;
}

const GalleryPage scan("scan", [] {
    // One scanner with both paper sources, three resolutions and all three colour modes.
    return makeForm({{.device = "fi:1",
                      .title = "Reception, flatbed with feeder",
                      .flatbed = "Flatbed",
                      .feeder = "ADF",
                      .resolutions = {150, 300, 600},
                      .colour = "Color",
                      .grey = "Gray",
                      .blackWhite = "Lineart"}});
});
// The empty list shows the form when no scanner was found.
const GalleryPage none("scan-none", [] { return makeForm({}); });

}  // namespace
