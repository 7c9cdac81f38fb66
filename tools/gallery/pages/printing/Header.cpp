// The header viewer, with the file that GALLERY_FILE names.
#include "Gallery.h"
#include "printing/DcmHeaderDumpForm.h"

static const GalleryPage header("header", [] {
    auto* form = new TDcmHeaderDumpForm;
    form->ShowFile(qEnvironmentVariable("GALLERY_FILE"));
    return form;
});
