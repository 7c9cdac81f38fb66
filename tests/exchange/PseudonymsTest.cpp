#include <gtest/gtest.h>

#include "core/Error.h"
#include "core/Files.h"
#include "dicom/DICOM.h"
#include "exchange/Pseudonyms.h"
#include "support/FileContent.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

const char16_t* utf16(const QString& text) {
    return reinterpret_cast<const char16_t*>(text.utf16());
}

QString valueOf(const QString& file, quint16 group, quint16 element) {
    const DatasetPtr object = NewDataset();
    const char16_t* text = nullptr;
    if (!object->LoadFile(utf16(file)) || !object->FindAndGetString(group, element, text, false))
        return "absent";
    return QString::fromUtf16(text);
}

// The patient's other names, also within the record of an earlier change.
void addTraces(const QString& file) {
    const DatasetPtr object = NewDataset(), item = NewDataset();
    ASSERT_TRUE(object->LoadFile(utf16(file)));
    ASSERT_TRUE(item->PutAndInsertString(0x0010, 0x0010, u"Phantom^Before", u"", true));
    ASSERT_TRUE(object->InsertSequenceItem(0x0400, 0x0550, item.get(), -2));
    for (const quint16 element : {0x1000, 0x1001, 0x1005, 0x1040, 0x1060, 0x2154})
        ASSERT_TRUE(object->PutAndInsertString(0x0010, element, u"Phantom 1", u"", true)) << element;
    ASSERT_TRUE(object->SaveFile(utf16(file), object->GetOriginalXfer(), 1, 3, 0, 0, 0));
}

}  // namespace

TEST(Pseudonyms, NothingNamesThePatientAnyMore) {
    const TestInstallation installation;
    Phantom phantom(Phantom::CT);
    phantom.slices = 2;
    const QStringList files = phantom.write(installation.path("a"));
    const QString study = valueOf(files[0], 0x0020, 0x000D);
    for (const QString& file : files) addTraces(file);
    Pseudonyms pseudonyms;
    for (const QString& file : files) pseudonyms.Apply(file);

    for (const QString& file : files) {
        const QByteArray content = contentOf(file);
        for (const QString& trace : {QString("Phantom^"), QString("Phantom 1"), phantom.patientId,
                                     phantom.birthDate, phantom.accessionNumber + ' '})
            EXPECT_FALSE(content.contains(trace.toUtf8())) << trace.toStdString();
        EXPECT_TRUE(valueOf(file, 0x0010, 0x0010).startsWith("Anonymous^"));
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

    WriteFile(installation.path("none.dcm"), "no object");
    EXPECT_THROW(pseudonyms.Apply(installation.path("none.dcm")), Error);
    EXPECT_EQ(contentOf(installation.path("none.dcm")), "no object");
}
