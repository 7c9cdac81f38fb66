/*
 * Reads pictures and pages from the vendor module by name, and its brand from the version values.
 */
#include "ui/Vendor.h"

#include "branding/vendor_api.h"
#include "platform/Module.h"
#include "ui/language/Language.h"

QByteArray VendorResource(const char* name) {
    Module vendor("vendor.dll");
    if (!vendor.load()) return {};
    const auto getResource = vendor.resolve<getResourceFunction>("getResource");
    uint32_t size = 0;
    const void* data = getResource ? getResource(name, &size) : nullptr;
    // QByteArray copies the bytes, so the result does not lean on the module's memory.
    return data ? QByteArray(static_cast<const char*>(data), size) : QByteArray();
}

QByteArray VendorBanner() {
    // The resource name itself is translated; "banner" is the fallback.
    const QByteArray own = VendorResource(TNyLocalize::Localize("VendorBanner", "banner").toLatin1());
    return own.isEmpty() ? VendorResource("banner") : own;
}

bool VendorHasRepresentatives() {
    return Module::versionValues(Module::find("vendor.dll")).value("ProductName") != "Ombrel";
}
