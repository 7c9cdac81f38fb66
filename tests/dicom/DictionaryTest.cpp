/*
 * Checks the tables that give DICOM tags and SOP classes their names, and the tag object that
 * shows values to people. The dictionary is first tested as a whole for size, order and lookup,
 * then with single tags at its edges. The SOP class functions are asked with UIDs that nearly
 * match, because a careless comparison of beginnings or blanks would pass the plain cases.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "dicom/DcmBaseObj.h"
#include "dicom/DcmTag.h"
#include "dicom/Dictionary.h"
#include "dicom/SopClassNames.h"
#include "dicom/SopClasses.h"

TEST(Dictionary, HasEveryEntryOnceAndInOrder) {
    const auto entries = DictionaryEntries();
    // The exact counts of entries and groups reveal a line lost or added by mistake when the table
    // is edited.
    EXPECT_EQ(entries.size(), 2157u);
    // These are no real VRs but marks for entries whose VR is open or missing, such as "ox" for
    // PixelData and "na" for Item.
    const std::set<std::string> openVrs{"xs", "ox", "na"};
    std::set<int> groups;
    for (const DictionaryEntry& entry : entries) {
        groups.insert(entry.group);
        // Comparing addresses demands this very entry. If two entries had the same key, the lookup
        // could find only one of them, and the other would fail here.
        EXPECT_EQ(FindDictionaryEntry(entry.group, entry.element), &entry) << entry.keyword;
        EXPECT_TRUE(Vr(entry.vr).isKnown() || openVrs.count(entry.vr)) << entry.keyword;
    }
    EXPECT_EQ(groups.size(), 56u);
    // Sorted by group, then by element. Equal neighbours would pass this check, so it is the
    // address check above that rules out doubles.
    EXPECT_TRUE(std::is_sorted(entries.begin(), entries.end(), [](const auto& a, const auto& b) {
        return std::pair(a.group, a.element) < std::pair(b.group, b.element);
    }));
}

TEST(Dictionary, AnswersForKnownAndUnknownTags) {
    // Overlay groups repeat, so 0x6002 is known like 0x6000, but 0x6020 lies beyond them. Unknown
    // tags in odd groups are named PrivateAttribute. Numbers such as 0x10010 must not be cut to 16
    // bits, or they would be taken for 0x0010.
    const struct {
        int group, element;
        const char *name, *vr, *vm;
    } cases[] = {
        {0x0010, 0x0010, "PatientName", "PN", "1"},
        {0x0010, 0x0030, "PatientsBirthDate", "DA", "1"},
        {0x0002, 0x0000, "MetaElementGroupLength", "UL", "1"},
        {0x0011, 0x0010, "PrivateAttribute", "UN", "1"},
        {0x0009, 0x0100, "OrvPrivateFilterSharpen", "US", "1"},
        {0x0009, 0x0050, "PrivateAttribute", "UN", "1"},
        {0x6000, 0x3000, "OverlayData", "OW", "1"},
        {0x6002, 0x3000, "OverlayData", "OW", "1"},
        {0x6020, 0x3000, "as before", "UN", "1"},
        {0x7FE0, 0x0010, "PixelData", "ox", "1"},
        {0xFFFE, 0xE000, "Item", "na", "1"},
        {0x0028, 0x0106, "SmallestImagePixelValue", "SS", "1"},
        {0x0012, 0x0000, "as before", "UN", "1"},
        {0x3004, 0x0058, "DVHData", "DS", "2-2n"},
        {0x10010, 0x0010, "as before", "UN", "1"},
        {0x0010, 0x10010, "as before", "UN", "1"},
    };
    for (const auto& c : cases) {
        // The name is filled beforehand to show that an unknown tag of an even group leaves it
        // untouched, while VR and VM are still set to "UN" and "1".
        QString name = "as before", vr, vm;
        LookupDictionaryEntry(c.group, c.element, name, vr, vm);
        EXPECT_EQ(name, c.name);
        EXPECT_EQ(vr, c.vr) << c.name;
        EXPECT_EQ(vm, c.vm) << c.name;
    }
}

TEST(SopClasses, HaveNamesAndKinds) {
    EXPECT_EQ(SOPClassUIDToName("1.2.840.10008.5.1.4.1.1.2"), "CTImageStorage");
    EXPECT_EQ(SOPClassUIDToName("1.2.840.10008.1.2.4.91"), "JPEG2000");
    EXPECT_EQ(SOPClassUIDToName("1.2.840.10008.1.2.4.57"), "JPEGExtended:Process14");
    // UIDs are compared exactly. With a padding blank the UID is unknown, and an unknown one comes
    // back as it was given.
    EXPECT_EQ(SOPClassUIDToName("1.2.840.10008.5.1.4.1.1.2 "), "1.2.840.10008.5.1.4.1.1.2 ");
    EXPECT_EQ(SOPClassUIDToName(""), "");
    EXPECT_TRUE(IsMultiFrameSOPClass("1.2.840.10008.5.1.4.1.1.2.1"));
    EXPECT_FALSE(IsMultiFrameSOPClass("1.2.840.10008.5.1.4.1.1.2"));
    EXPECT_TRUE(IsSRSOPClass("1.2.840.10008.5.1.4.1.1.88.11"));
    // This UID ends in "8" and not in "88", so it only looks like the beginning of a structured
    // report's.
    EXPECT_FALSE(IsSRSOPClass("1.2.840.10008.5.1.4.1.1.8"));
    EXPECT_EQ(TdcmBaseObj::GetModFromSOPClass("1.2.840.10008.5.1.4.1.1.128"), "PET");
    EXPECT_EQ(TdcmBaseObj::GetModFromSOPClass("1.2.840.10008.5.1.4.1.1.481.1"), "RT");
    // Of the radiotherapy classes tested here, the image (481.1) gives "RT", while the dose
    // (481.2) falls back to "OT", like a UID with a blank behind it.
    EXPECT_EQ(TdcmBaseObj::GetModFromSOPClass("1.2.840.10008.5.1.4.1.1.481.2"), "OT");
    EXPECT_EQ(TdcmBaseObj::GetModFromSOPClass("1.2.840.10008.5.1.4.1.1.2 "), "OT");
}

TEST(Tag, TellsItsKeysAndMultiplicity) {
    TdcmTag tag;
    EXPECT_EQ(tag.GroupAsString(), "$0000");
    // A tag without a value still has multiplicity 1. With a value, the parts between backslashes
    // are counted, so "1\2\3" gives 3.
    EXPECT_EQ(tag.VM(), "1");
    tag.SetTag({0x7FE0, 0x0010});
    EXPECT_EQ(tag.GroupAsString(), "$7FE0");
    tag.SetValue("1\\2\\3");
    EXPECT_EQ(tag.VM(), "3");
    tag.SetVR("OB");
    tag.SetValue("twelve bytes");
    // Binary values are described by their length instead of being shown; the text above has 12
    // characters.
    EXPECT_EQ(tag.GetConvertedValue({}), "BYTE/Integer buffer with length 12");
}
