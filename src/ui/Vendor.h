#pragma once

#include <QByteArray>

/// A picture or page of the product from the module "vendor". Empty without the module or the resource.
QByteArray VendorResource(const char* name);
/// The banner for discs and pages that patients get, in the program's language when the product has it.
QByteArray VendorBanner();
/// False for a brand that has no representatives to name.
bool VendorHasRepresentatives();
