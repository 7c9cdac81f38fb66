// The element tree in memory: editing, values, walking.
#include <gtest/gtest.h>

#include "dicom/DcmHdrObj.h"

namespace {

constexpr TTagArray name{0x0010, 0x0010}, studyDate{0x0008, 0x0020}, regions{0x0018, 0x6011};

}  // namespace

// An object without elements answers each question instead of failing: no current tag means group
// -1, and a missing value is an empty text. AddItem gives null, because this object is no
// sequence.
TEST(Header, IsEmptyAtFirst) {
    TdcmHdrObj header;
    EXPECT_FALSE(header.IsValid());
    EXPECT_EQ(header.GroupCount(), 0);
    EXPECT_FALSE(header.HasMetaHeader());
    EXPECT_FALSE(header.GotoFirstTag());
    EXPECT_EQ(header.GetCurrentGroup(), -1);
    EXPECT_EQ(header.ReadTagValue(name), "");
    EXPECT_EQ(header.AddItem(), nullptr);
    EXPECT_EQ(header.GetUSRegionCount(), 0);
}

TEST(Header, IsWalkedInTheOrderOfTags) {
    TdcmHdrObj header;
    header.AddTag(name, "Doe");
    header.AddTag(studyDate, "20240131");
    header.AddTag(0x0008, 0x0005, "ISO_IR 100");
    QStringList keys;
    for (bool more = header.GotoFirstTag(); more; more = header.GotoNextTag())
        keys << header.GetCurrentObject().tag->GroupAsString() +
                    header.GetCurrentObject().tag->ElementAsString();
    EXPECT_EQ(keys, QStringList({"$0008$0005", "$0008$0020", "$0010$0010"}));

    EXPECT_TRUE(header.GotoTag(name));
    // The name is the only element of its group here, so the group goes with it and the current
    // place moves to group 0008.
    EXPECT_TRUE(header.DeleteCurrentTag());
    EXPECT_EQ(header.GroupCount(), 1);
    EXPECT_EQ(header.GetCurrentGroup(), 0x0008);
    EXPECT_TRUE(header.DeleteTag(studyDate));
    EXPECT_FALSE(header.DeleteTag(studyDate));
    header.Clear();
    EXPECT_EQ(header.GetCurrentGroup(), -1);
}

// For a known element the dictionary wins over the caller's name and supplies the VR that was left
// open. The caller's name and VR count for (0018,9999), which the dictionary doesn't know.
TEST(Header, TakesVrAndNameFromTheDictionary) {
    TdcmHdrObj header;
    header.AddTag({0x0018, 0x0050}, "5", {}, "something else");
    header.AddTag({0x0011, 0x1001}, "x");
    header.AddTag({0x0018, 0x9999}, "1.5", "FD", "NewElement");
    QString keyword, vr, vm;
    ASSERT_TRUE(header.ReadTag({0x0018, 0x0050}, keyword, vr, vm));
    EXPECT_EQ(keyword + vr + vm, "SliceThicknessDS1");
    ASSERT_TRUE(header.ReadTag({0x0018, 0x9999}, keyword, vr, vm));
    EXPECT_EQ(keyword + vr, "NewElementFD");
    EXPECT_EQ(header.GetObject(0x0011, 0x1001).tag->GroupName(), "Private Group");

    // Elements that hold a pixel value are signed when the pixels are.
    for (const auto& [representation, expected] : {std::pair("0", "US"), std::pair("1", "SS")}) {
        // Goes in before the elements that depend on it. These are added again in the second
        // round, so SS has to replace US.
        header.AddTag(0x0028, 0x0103, representation);
        header.AddTag(0x0028, 0x0106, "7");
        header.AddTag(0x0028, 0x1101, "256\\0\\16");
        EXPECT_EQ(header.GetObject(0x0028, 0x0106).tag->VR(), expected);
        EXPECT_EQ(header.GetObject(0x0028, 0x1101).tag->VR(), expected);
    }
}

TEST(Header, GivesValuesTrimmedAndInParts) {
    TdcmHdrObj header;
    header.AddTag(0x0008, 0x0008, " ORIGINAL\\PRIMARY ");
    EXPECT_EQ(header.ReadTagValue(0x0008, 0x0008), "ORIGINAL\\PRIMARY");
    // Parts count from 1, and one past the end is empty, like the value of a missing element.
    EXPECT_EQ(header.ReadTagValue({0x0008, 0x0008}, 2), "PRIMARY");
    EXPECT_EQ(header.ReadTagValue({0x0008, 0x0008}, 3), "");
    EXPECT_EQ(header.ReadTagValueAsANSIString({0x0008, 0x0008}), " ORIGINAL\\PRIMARY ");
    // Two separators in a row enclose an empty part, which counts. This makes b the third part,
    // not the second.
    EXPECT_EQ(TdcmHdrObj::GetSegmentOfString("a\\\\b\\", 2), "");
    EXPECT_EQ(TdcmHdrObj::GetSegmentOfString("a\\\\b\\", 3), "b");
}

TEST(Header, HoldsSequencesAndItems) {
    TdcmHdrObj header;
    TdcmHdrObj* sequence = header.AddSequence(regions);
    ASSERT_NE(sequence, nullptr);
    sequence->AddItem()->AddTag(0x0018, 0x6018, "1");
    sequence->AddItem()->AddTag(0x0018, 0x6018, "2");
    EXPECT_EQ(header.GetUSRegionCount(), 2);
    EXPECT_EQ(header.ReadTagValue(regions), "SEQUENCE");
    EXPECT_EQ(header.GetSubSequenceItem(regions, 2)->ReadTagValue(0x0018, 0x6018), "2");
    EXPECT_EQ(header.GetSubSequenceItem(regions, 3), nullptr);
    // Items are fetched and deleted by numbers from 1, while ParentItemIndex counts from 0, so
    // item 2 answers 1.
    EXPECT_EQ(sequence->GetSequenceItem(0), nullptr);
    EXPECT_EQ(sequence->GetSequenceItem(2)->ParentItemIndex(), 1);

    EXPECT_TRUE(header.AddTag(regions, "text"));  // changes nothing
    // Asking again for a sequence hands out the existing one with its items. An element that
    // already holds a value isn't turned into a sequence; the call gives null.
    EXPECT_EQ(header.AddSequence(regions), sequence);
    header.AddTag(name, "Doe");
    EXPECT_EQ(header.AddSequence(name), nullptr);
    EXPECT_FALSE(sequence->DeleteItem(0));
    EXPECT_FALSE(sequence->DeleteItem(3));
    // The items behind the deleted one move up, so the former second item now has number 1.
    EXPECT_TRUE(sequence->DeleteItem(1));
    EXPECT_EQ(sequence->GetSequenceItem(1)->ReadTagValue(0x0018, 0x6018), "2");

    TdcmHdrObj copy;
    copy.AddTags(header);
    EXPECT_EQ(copy.GetSubSequenceItem(regions, 1)->ReadTagValue(0x0018, 0x6018), "2");
}

// An item has its own character set or that of the object around it.
TEST(Header, DecodesTextsWithTheNearestCharacterSet) {
    const QString umlaut = QString::fromUtf8("Müller"), cyrillic = QString::fromUtf8("Иван");
    TdcmHdrObj header;
    header.AddTag(0x0008, 0x0005, "ISO_IR 100");
    EXPECT_TRUE(header.AddTagUnicode(name, umlaut, "ISO_IR 100"));
    // Latin-1 has no Cyrillic letters, so the call fails and leaves the umlaut name in place.
    EXPECT_FALSE(header.AddTagUnicode(name, cyrillic, "ISO_IR 100"));
    EXPECT_EQ(header.ReadTagValue(name), umlaut);

    TdcmHdrObj* sequence = header.AddSequence({0x0008, 0x1120});
    // This item names no character set and takes ISO_IR 100 from the object around it, while the
    // next one brings its own. Decoded with ISO_IR 144, the byte FC of the ü would become a
    // Cyrillic letter.
    sequence->AddItem()->AddTagUnicode(name, umlaut, "ISO_IR 100");
    TdcmHdrObj* own = sequence->AddItem();
    own->AddTag(0x0008, 0x0005, "ISO_IR 144");
    own->AddTagUnicode(name, cyrillic, "ISO_IR 144");
    EXPECT_EQ(sequence->GetSequenceItem(1)->ReadTagValue(name), umlaut);
    EXPECT_EQ(own->ReadTagValue(name), cyrillic);

    QStringList dump;
    header.FillStringList(dump);
    // The dump has to choose the character set for each item in the same way.
    EXPECT_TRUE(dump.contains(">>0010,0010 [PatientName] = " + umlaut)) << dump.join('\n').toStdString();
    EXPECT_TRUE(dump.contains(">>0010,0010 [PatientName] = " + cyrillic));
    EXPECT_TRUE(dump.contains(">>[ITEM 2] ="));
}

TEST(Header, TakesOverPatientAndStudy) {
    TdcmHdrObj image, report;
    image.AddTag(0x0008, 0x0005, "ISO_IR 100");
    image.AddTagUnicode(name, QString::fromUtf8("Müller"), "ISO_IR 100");
    // The image has no rescale values yet, so the report gets the type US, but no slope. Once the
    // image has them, the second call replaces that US with HU.
    report.AssignStudyLevelTags(image);
    EXPECT_EQ(report.ReadTagValue(name), QString::fromUtf8("Müller"));
    EXPECT_EQ(report.ReadTagValue(0x0028, 0x1054), "US");
    EXPECT_FALSE(report.TagExists({0x0028, 0x1053}));

    image.AddTag(0x0028, 0x1053, "2");
    image.AddTag(0x0028, 0x1052, "-1024");
    image.AddTag(0x0028, 0x1054, "HU");
    report.AssignStudyLevelTags(image);
    EXPECT_EQ(report.ReadTagValue(0x0028, 0x1052) + report.ReadTagValue(0x0028, 0x1054), "-1024HU");
}
