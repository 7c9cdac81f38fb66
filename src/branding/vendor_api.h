#pragma once

#include <cstdint>

/// Exports of the module "vendor": names, pictures and pages of the product. Another brand is another module.
extern "C" {

/// "Tessaro" and "Pellam" in the suite's own brand; valid for the life of the process.
using getAppNameFunction = const char* (*)();
using getAppPellamNameFunction = const char* (*)();

/// The bytes of a resource ("icon", "Logo", "banner", "about_html", "rep_html") and their number, or null.
using getResourceFunction = const void* (*)(const char* name, uint32_t* size);
}
