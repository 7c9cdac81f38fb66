#pragma once

#include <QByteArray>

/// What the module "vendor" holds: pictures and pages of the product. Empty without the module or the
/// resource.
QByteArray VendorResource(const char* name);
/// The picture upon what patients get, in the language of the program where there is one.
QByteArray VendorBanner();
/// Some brands have no representatives to name.
bool VendorHasRepresentatives();
