/*
 * Exports the product's names and embedded resources as C functions, for lookup by name in the
 * loaded module.
 */
#include <QResource>

#include "branding/vendor_api.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED const char* getAppName() {
    return "Tessaro";
}

EXPORTED const char* getAppPellamName() {
    return "Pellam";
}

EXPORTED const void* getResource(const char* name, uint32_t* size) {
    // Stored without compression, so the bytes lie ready in the module itself.
    const QResource resource(QStringLiteral(":/vendor/") + QString::fromUtf8(name ? name : ""));
    // A null or empty name would address the folder itself, so it counts as not found.
    const bool found = name && *name && resource.isValid() && resource.size() > 0;
    if (size) *size = found ? uint32_t(resource.size()) : 0;
    return found ? resource.data() : nullptr;
}
