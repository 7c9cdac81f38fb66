#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctagkey.h>

#include <string>

class DcmItem;

/// All values of an element joined by "\", without blanks at both ends, in Unicode. The default stands for
/// an element that is missing, not for an empty one.
std::u16string GetTagValueW(DcmItem* item, const DcmTagKey& tag, const std::u16string& defaultValue = {},
                            bool searchIntoSub = false);

/// A raw value in Unicode, by the Specific Character Set of its item; without an item it is read as UTF-8.
std::u16string ConvertToUnicode(DcmItem* item, const std::string& value);
