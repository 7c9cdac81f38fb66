/*
 * Writes phantom DICOM files, plants names, dates, institutions and identifiers in them, lets
 * Pseudonyms::Apply rewrite the file in place and then reads it back. Two routes lead to the
 * result: datasets and TdcmHdrObj show single elements, while contentOf gives the raw bytes, where
 * a leftover is found even in an element that is not asked for. A value to be compared with the
 * former state, such as the study UID, has to be read before Apply. Files that go through the same
 * Pseudonyms object get one patient ID within a study and another one for a different study.
 */
#include <gtest/gtest.h>

#include "core/Error.h"
#include "core/Files.h"
#include "dicom/DICOM.h"
#include "dicom/DcmHdrObj.h"
#include "exchange/Pseudonyms.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

// The pointer reaches into the string's own buffer, so it is valid only while that string lives
// unchanged. A temporary argument is fine inside a single call, since it is destroyed only at the
// end of the full expression.
const char16_t* utf16(const QString& text) {
    return reinterpret_cast<const char16_t*>(text.utf16());
}

// Opens the file anew on each call and so sees what is on disk at that moment. The word "absent"
// stands for a file that cannot be loaded as well as for a missing element, so pair a check for it
// with one that reads a real value.
QString valueOf(const QString& file, quint16 group, quint16 element) {
    const DatasetPtr object = NewDataset();
    const char16_t* text = nullptr;
    if (!object->LoadFile(utf16(file)) || !object->FindAndGetString(group, element, text, false))
        return "absent";
    // The text is copied here, before the dataset it was read from goes out of scope.
    return QString::fromUtf16(text);
}

// Adds the elements in which devices, archives and this suite also write the name.
void addTraces(const QString& file) {
    TdcmHdrObj header;
    header.SetReadPixelData(true);
    header.SetFileName(file);
    // In an odd, private group, element 0010 names the creator that reserves the elements 1000 to
    // 10FF, so 1001 below belongs to this maker. Both texts end in a space because DICOM values
    // have an even length, here 12 bytes each.
    header.AddTag({0x0009, 0x0010}, "OTHER MAKER ", "LO");
    header.AddTag({0x0009, 0x1001}, "Lindqvist 1 ", "LO");
    header.SetWriteWithPreamble(true);
    ASSERT_TRUE(header.WriteDCMHeader(file, true));
    const DatasetPtr object = NewDataset(), item = NewDataset();
    // The dataset is loaded only after the header was written, because SaveFile below replaces the
    // same file and would otherwise drop the private elements.
    ASSERT_TRUE(object->LoadFile(utf16(file)));
    // The name also goes into a sequence item, so that Apply has to descend into sequences and not
    // just walk the top level.
    ASSERT_TRUE(item->PutAndInsertString(0x0010, 0x0010, u"Lindqvist^Before", u"", true));
    ASSERT_TRUE(item->PutAndInsertString(0x0040, 0x1001, u"Lindqvist 1", u"", true));
    // The last of these sequences stays, since it names the images that the object refers to.
    for (const auto& [group, element] :
         {std::pair<quint16, quint16>{0x0400, 0x0550}, {0x0040, 0x0275}, {0x0008, 0x1140}})
        ASSERT_TRUE(object->InsertSequenceItem(group, element, item.get(), -2));
    struct Trace {
        quint16 group, element;
        const char16_t* text;
    };
    // A text added here needs a lower-case fragment in the search list of
    // NothingNamesThePatientAnyMore: "NORTHGATE_CT" is found there as "northgate". Group 0002 is
    // the file meta information in front of the dataset, so that part is covered too. The elements
    // (0018,1030) and (0008,0022) survive in changed form and are compared by value.
    for (const Trace& trace :
         std::initializer_list<Trace>{{0x0002, 0x0016, u"NORTHGATE_CT"},
                                      {0x0010, 0x1000, u"Lindqvist 1"},
                                      {0x0010, 0x1001, u"Lindqvist 1"},
                                      {0x0010, 0x1005, u"Birthname^A"},
                                      {0x0010, 0x1040, u"Lindqvist 1"},
                                      {0x0010, 0x1060, u"Lindqvist 1"},
                                      {0x0010, 0x2154, u"0123/4567"},
                                      {0x0010, 0x21B0, u"Lindqvist 1"},
                                      {0x0010, 0x4000, u"Lindqvist 1"},
                                      {0x0008, 0x0080, u"Lindqvist 1"},
                                      {0x0008, 0x0081, u"Lindqvist 1"},
                                      {0x0008, 0x1070, u"Operator^Olga"},
                                      {0x0008, 0x0022, u"20240201"},
                                      {0x0018, 0x1030, u"Knee of Mrs LINDQVIST, PH-0001"},
                                      {0x0008, 0x2111, u"born 29.02.1960, call 0123/4567"}})
        ASSERT_TRUE(object->PutAndInsertString(trace.group, trace.element, trace.text, u"", true))
            << trace.group << ' ' << trace.element;
    ASSERT_TRUE(object->SaveFile(utf16(file), object->GetOriginalXfer(), 1, 3, 0, 0, 0));
}

}  // namespace

// Newer elements, which the toolkit does not know, in implicit VR or as "UN" from an archive.
TEST(Pseudonyms, WhatNobodyKnowsNamesNobody) {
    const TestInstallation installation;
    // Encodes one element in implicit VR, little endian: group, element, a 32-bit length and the
    // value. The upper half of the length is fixed at zero, so a value must stay below 65536
    // bytes, and it must be even because nothing is padded. For (0008,0080) with "Northgate " the
    // header is 08 00 80 00 0A 00 00 00.
    const auto implicit = [](quint16 group, quint16 element, const QByteArray& value) {
        const auto word = [](int number) { return QByteArray(1, char(number)) + char(number >> 8); };
        return word(group) + word(element) + word(int(value.size())) + word(0) + value;
    };
    // The three inner elements take 8 + 10 bytes each, so the item has a length of 54. It is used
    // twice: in (0018,9737), where its contents are treated one by one, and in (0018,9FF1), which
    // is emptied as a whole.
    const QByteArray item =
        implicit(0xFFFE, 0xE000,
                 implicit(0x0008, 0x0080, "Northgate ") + implicit(0x0008, 0x0104, "Injection ") +
                     implicit(0x0040, 0xA123, "Huber^Karl"));
    const struct {
        quint16 element;
        // A value that is a date as a whole moves with the study, so 20240130 becomes 20231231,
        // but a date within free text empties the element. Names are emptied whether the umlaut is
        // one byte or two in UTF-8. The binary value needs its explicit length of 10, as it
        // contains a zero byte.
        QByteArray value, after;
    } cases[] = {{0x1078, "20240131083000", "20240101083000"},  // PET values need the injection's time
                 {0x9701, "20240130", "20231231"},
                 {0x9424, "F\xFCr M\xFCller, L.", ""},
                 {0x9917, QByteArray("F\u00FCr M\u00FCller "), ""},
                 {0x991A, "done 20240131 ", ""},
                 {0x9922, "Huber^Karl", ""},
                 {0x9923, "Protocol 7", "Protocol 7"},
                 {0x100B, "1.2.20240131.5", "1.2.20240131.5"},
                 {0x9FF0, QByteArray("Huber^K\0\1\2", 10), QByteArray("Huber^K\0\1\2", 10)},
                 {0x9FF1, item, ""}};
    // The folder is named "1" or "0" after the flag, so the two passes do not share a file.
    for (const bool isImplicit : {true, false}) {
        Phantom phantom(Phantom::MR);
        phantom.slices = 1;
        const QString file = phantom.write(installation.path(QString::number(isImplicit))).first();
        TdcmHdrObj header;
        header.SetReadPixelData(true);
        header.SetFileName(file);
        header.DeleteTag({0x0008, 0x0005});  // many devices name no character set
        // The umlaut is the single byte FC here and in the description below; the two must still
        // be recognised as the same name without a declared character set.
        header.AddTag({0x0010, 0x0010}, "M\xFCller^Lena");
        header.AddTag({0x0008, 0x1030}, "F\xFCr M\xFCller");
        for (const auto& one : cases) header.AddTag({0x0018, one.element}, one.value, "UN");
        header.AddTag({0x0018, 0x9737}, item, "UN");
        header.AddTag({0x0018, 0x9602}, "Huber^K@", "UN");  // the toolkit knows that this element is a number
        header.SetWriteWithPreamble(true);
        ASSERT_TRUE(header.WriteDCMHeader(file, true));
        // Saving in implicit VR drops the "UN" given above, so in this pass a reader has only the
        // tag to go by.
        if (isImplicit) {
            const DatasetPtr object = NewDataset();
            ASSERT_TRUE(object->LoadFile(utf16(file)) && object->SaveFile(utf16(file), 0, 1, 3, 0, 0, 0));
        }
        Pseudonyms().Apply(file);

        const TdcmHdrObj result(file);
        EXPECT_EQ(result.ReadTagValue(0x0008, 0x1030), QString::fromUtf8("F\u00FCr ***")) << isImplicit;
        // Both sides are trimmed, because padding to an even length may leave a space at the end.
        for (const auto& one : cases)
            EXPECT_EQ(result.ReadTagValueAsANSIString({0x0018, one.element}).trimmed(), one.after.trimmed())
                << isImplicit << ' ' << std::hex << one.element;
        EXPECT_TRUE(result.TagExists({0x0018, 0x9602})) << isImplicit;
        // Items are counted from 1. The sequence has to survive with its harmless text, while the
        // institution is removed and the person gets a pseudonym.
        const TdcmHdrObj* usage = result.GetSubSequenceItem({0x0018, 0x9737}, 1);
        ASSERT_TRUE(usage) << isImplicit;
        EXPECT_EQ(usage->ReadTagValue(0x0008, 0x0104), "Injection") << isImplicit;
        EXPECT_FALSE(usage->TagExists({0x0008, 0x0080})) << isImplicit;
        EXPECT_TRUE(usage->ReadTagValue(0x0040, 0xA123).startsWith("Anonymous^")) << isImplicit;
    }
}

TEST(Pseudonyms, NothingNamesThePatientAnyMore) {
    const TestInstallation installation;
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    phantom.patientName = "Lindqvist^Maren";
    const QStringList files = phantom.write(installation.path("a"));
    // Read before Apply overwrites the file, as the UID is compared with it afterwards.
    const QString study = valueOf(files[0], 0x0020, 0x000D);
    for (const QString& file : files) addTraces(file);
    // Both files and the later study go through this one object; the comparisons of patient IDs
    // below depend on that.
    Pseudonyms pseudonyms;
    for (const QString& file : files) pseudonyms.Apply(file);

    for (const QString& file : files) {
        // The search covers the raw bytes in lower case, so each trace must be given in lower case
        // too. The accession number counts only with a space after it.
        const QByteArray content = contentOf(file);
        for (const QString& trace :
             {QString("lindqvist"), QString("maren"), QString("birthname"), QString("olga"),
              QString("29.02.1960"), QString("0123/4567"), QString("other maker"), QString("northgate"),
              phantom.patientId.toLower(), phantom.birthDate, phantom.accessionNumber.toLower() + ' '})
            EXPECT_FALSE(content.toLower().contains(trace.toUtf8())) << trace.toStdString();
        EXPECT_EQ(valueOf(file, 0x0018, 0x1030), "Knee of Mrs ***, ***") << "what was examined stays";
        // The planted 1 February is one day after the study on 31 January. The study moves back 30
        // days to 1 January, and the same 30 days lead to 2 January here.
        EXPECT_EQ(valueOf(file, 0x0008, 0x0022), "20240102") << "a day after the study, as before";
        EXPECT_TRUE(valueOf(file, 0x0010, 0x0010).startsWith("Anonymous^"));
        // Only the year of birth is kept; month and day become 1 January.
        EXPECT_EQ(valueOf(file, 0x0010, 0x0030), "19600101");
        EXPECT_EQ(valueOf(file, 0x0008, 0x0020), "20240101");
        EXPECT_EQ(valueOf(file, 0x0020, 0x000D), study) << "UIDs stay";
        EXPECT_EQ(valueOf(file, 0x0008, 0x1050), "absent") << "nothing is invented";
    }
    EXPECT_EQ(valueOf(files[0], 0x0010, 0x0020), valueOf(files[1], 0x0010, 0x0020))
        << "one patient stays one";

    const QString other = Phantom(Phantom::CT).write(installation.path("b")).first();
    pseudonyms.Apply(other);
    EXPECT_NE(valueOf(other, 0x0010, 0x0020), valueOf(files[0], 0x0010, 0x0020))
        << "a new one for each study";

    // A file that is no DICOM object must raise an error and keep its bytes, so nothing may be
    // written before loading has succeeded.
    WriteFile(installation.path("none.dcm"), "no object");
    EXPECT_THROW(pseudonyms.Apply(installation.path("none.dcm")), Error);
    EXPECT_EQ(contentOf(installation.path("none.dcm")), "no object");
}

// Devices and reports spell a name each in its way.
TEST(Pseudonyms, NoSpellingOfANameStays) {
    const TestInstallation installation;
    // The cases also fix what must not be masked. Names of up to three letters go only when
    // capitalised: "Ho" is masked, "ho" and "uwe" stay, but the four-letter "joel" goes. Ordinary
    // words such as "bar", "low" and "No" stay although they resemble a name without its accent.
    // Only whole words count, so "Hoden" stays, and "in der" is not joined into one name.
    const struct {
        const char *name, *text, *after;
    } cases[] = {{"MUELLER^LENA", "Frau Müller, Müllers Knie", "Frau ***, *** Knie"},
                 {"Müller^Lena", "MUELLER, Muller", "***, ***"},
                 {"Weiß^Zoë", "Weiss, Zoe; weiß, low", "***, ***; ***, low"},
                 {"O'Connor^Jean-Pierre", "OConnor, Jean Pierre, Jeanpierre", "***, ***, ***"},
                 {"OCONNOR^JEANPIERRE", "O’Connor, Jean-Pierre, in der Mitte", "***, ***, in der Mitte"},
                 {"OCONNOR^SEAN", "O´Connor, O`Connor, O'Connor", "***, ***, ***"},
                 {"INDER^ANNA", "in der Mitte", "in der Mitte"},
                 {"Long^Ho", "Long, LONG, Ho, ho, Hoden", "***, ***, ***, ho, Hoden"},
                 {"Παπαδόπουλος^Ζωή", "κ. Παπαδοπουλος ΖΩΗ", "κ. *** ***"},
                 {"YILDIZ^ISIL", "Yıldız Işıl, İsil", "*** ***, ***"},
                 {"NGUYEN^DUC", "Nguyễn Đức", "*** ***"},
                 {"SUKARNO", "Herr Sukarno", "Herr ***"},
                 {"Bär^Uwe", "Baer, Uwe, 5 bar, uwe", "***, ***, 5 bar, uwe"},
                 {"BAER^JOEL", "fr. baer, Bär, joel, 5 bar", "fr. ***, ***, ***, 5 bar"},
                 {"OEZ^ALI", "Herr Öz", "Herr ***"},
                 {"NOÉ^ANNA", "No change. Noe, Noé", "No change. ***, ***"},
                 {"LOEW^ANNA", "low signal, Löw, Loew, loew", "low signal, ***, ***, ***"},
                 {"Андрей^Анна", "АНДРЕЙ", "***"},
                 {"MICHAELIS^ANNA", "Für Michälis: Größe", "Für ***: Größe"}};
    for (const auto& one : cases) {
        Phantom phantom(Phantom::MR);
        phantom.slices = 1;
        const QString file = phantom.write(installation.path("spelled")).first();
        const DatasetPtr object = NewDataset();
        ASSERT_TRUE(object->LoadFile(utf16(file)));
        // Takes UTF-8 and hands it on as UTF-16 together with the character set to store it in.
        const auto put = [&](quint16 group, quint16 element, const char* text) {
            return object->PutAndInsertString(group, element, utf16(QString::fromUtf8(text)), u"ISO_IR 192",
                                              true);
        };
        // The character set is declared in the file as well, since the Greek, Cyrillic and
        // Vietnamese names cannot be read back without it.
        ASSERT_TRUE(put(0x0008, 0x0005, "ISO_IR 192") && put(0x0010, 0x0010, one.name) &&
                    put(0x0018, 0x1030, one.text));
        ASSERT_TRUE(object->SaveFile(utf16(file), object->GetOriginalXfer(), 1, 3, 0, 0, 0));
        Pseudonyms().Apply(file);
        EXPECT_EQ(valueOf(file, 0x0018, 0x1030), QString::fromUtf8(one.after)) << one.name;
    }
}

// Reports and images of another hospital name where they come from.
TEST(Pseudonyms, NoStationAndNoOrganisationStays) {
    const TestInstallation installation;
    Phantom phantom(Phantom::MR);
    phantom.slices = 1;
    const QString file = phantom.write(installation.path("a")).first();
    constexpr std::pair<quint16, quint16> stations[] = {
        {0x0008, 0x0054}, {0x0040, 0x0001}, {0x0040, 0x0010}, {0x0040, 0x0241}, {0x0040, 0x0242}};
    const DatasetPtr object = NewDataset(), observer = NewDataset();
    ASSERT_TRUE(object->LoadFile(utf16(file)));
    // These elements must vanish completely, unlike the organisation in the item below, which is
    // only replaced by "***".
    for (const auto& [group, element] : stations)
        ASSERT_TRUE(object->PutAndInsertString(group, element, u"NORTHGATE", u"", true));
    ASSERT_TRUE(observer->PutAndInsertString(0x0040, 0xA027, u"Northgate", u"", true));
    ASSERT_TRUE(object->InsertSequenceItem(0x0040, 0xA073, observer.get(), -2));
    ASSERT_TRUE(object->SaveFile(utf16(file), object->GetOriginalXfer(), 1, 3, 0, 0, 0));
    Pseudonyms().Apply(file);
    // The raw search also covers places where a copy might remain; the checks after it tell
    // removal from masking.
    EXPECT_FALSE(contentOf(file).toLower().contains("northgate"));
    for (const auto& [group, element] : stations)
        EXPECT_EQ(valueOf(file, group, element), "absent") << element;
    const TdcmHdrObj result(file);
    // The item itself has to stay, so the pointer is asserted before it is used.
    const TdcmHdrObj* approved = result.GetSubSequenceItem({0x0040, 0xA073}, 1);
    ASSERT_TRUE(approved);
    EXPECT_EQ(approved->ReadTagValue(0x0040, 0xA027), "***");
}
