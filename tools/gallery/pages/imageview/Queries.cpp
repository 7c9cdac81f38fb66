// The dialogs in which measuring tools ask for values.

#include "Gallery.h"
#include "imageview/tools/AnnotationQuery.h"
#include "imageview/tools/CalibrationQuery.h"

namespace {

// Both calibration pages use this one form; the flag is set before the form is handed out, so the
// two differ in nothing but the ultrasound regions.
QWidget* calibration(bool regions) {
    auto* form = new TCalibrationQueryForm;
    form->SetUltrasoundRegions(regions);
    return form;
}

const GalleryPage annotationPage("annotation-query", [] { return new TAnnotationQueryForm; });
const GalleryPage calibrationPage("calibration-query", [] { return calibration(false); });
const GalleryPage regionsPage("calibration-query-ultrasound", [] { return calibration(true); });

}  // namespace
