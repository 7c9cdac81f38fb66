// Windows that save pictures from the diagnostic window.
#include "Gallery.h"
#include "imageview/View.h"
#include "ui/dialogs/WorkProgressForm.h"
#include "viewer/output/AviWriterForm.h"

static const GalleryPage movie("movie", [] {
    // The view is static so that it is still there after the function returns, while the form
    // works with pictures taken from it. Twenty-six frames of 100 ms make a film of 2.6 seconds.
    static TdView view;
    view.resize(1018, 762);
    view.Display().SetShowOverlay(true);
    return new TAviWriterForm(
        {.output = OutputPictures(view), .series = QList<FrameKey>(26), .selection = {}, .frameTimeMs = 100});
});
static const GalleryPage progress("progress", [] {
    auto* form = new TWorkProgressForm("Save image", "Writing pictures...", nullptr);
    // Stops at picture 11 of 26, so the bar is seen partly filled.
    form->SetProgress(11, 26);
    return form;
});
