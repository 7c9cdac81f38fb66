// Windows that reading opens beside the diagnostic one.

#include "Gallery.h"
#include "viewer/display/SelectRotationDialog.h"
#include "viewer/display/WinSettingsDialog.h"
#include "viewer/reading/LupeForm.h"

namespace {

const GalleryPage magnifierPage("magnifier", [] { return new TLupeForm(nullptr); });
const GalleryPage rotationPage("rotation", [] { return new TSelectRotationDialog; });
const GalleryPage presetsPage("window-settings", [] { return new TWinSettingsDialog; });

}  // namespace
