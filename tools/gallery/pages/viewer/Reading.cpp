// Windows that reading opens beside the diagnostic one.

#include "Gallery.h"
#include "viewer/LupeForm.h"
#include "viewer/WinSettingsDialog.h"

namespace {

const GalleryPage magnifierPage("magnifier", [] { return new TLupeForm(nullptr); });
const GalleryPage presetsPage("window-settings", [] { return new TWinSettingsDialog; });

}  // namespace
