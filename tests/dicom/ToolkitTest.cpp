// Tests the functions of src/dicom that use the toolkit module.
#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include "DatasetBytes.h"
#include "core/Error.h"
#include "core/Files.h"
#include "core/LocalSettings.h"
#include "dicom/DICOM.h"
#include "dicom/DatasetTags.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Transcoding.h"
#include "dicom/Uids.h"
#include "platform/Folders.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

namespace {

constexpr TTagArray characterSet{0x0008, 0x0005}, patientName{0x0010, 0x0010};

QString textOf(IDcmDataset& dataset, TTagArray tag) {
    QString text;
    // The marker keeps a missing element apart from one that is present but empty.
    return GetTagString(dataset, tag, text) ? text : QStringLiteral("(absent)");
}

}  // namespace

TEST(Toolkit, NamesLevelsAndStatuses) {
    EXPECT_EQ(TDICOM::LogLevelToStr(30000), "WARN");
    // 15000 lies between the named levels. It is not rounded to a neighbour but called unknown.
    EXPECT_EQ(TDICOM::LogLevelToStr(15000), "UNKNOWN");
    EXPECT_EQ(DimseStatusToStr(0xA801), "Failed: Move Destination unknown.");
    // Zero is the DICOM status for success, for which there is nothing to tell.
    EXPECT_EQ(DimseStatusToStr(0), "");
}

TEST(Toolkit, MakesUids) {
    const QString first = GenerateUID(4), second = GenerateUID(4);
    EXPECT_TRUE(IsValidUID(first)) << first.toStdString();
    EXPECT_TRUE(first.endsWith(".24")) << first.toStdString();
    // Two calls in direct succession must differ, so the UID cannot depend on a coarse clock
    // alone.
    EXPECT_NE(first, second);
}

TEST(Toolkit, MakesValidUidsWhateverTheInstallationSays) {
    const TestInstallation installation;
    ASSERT_TRUE(QDir().mkpath(Folders::data()));
    // The first root is usable but ends with a dot, which must not be doubled when the rest is
    // appended. The second has letters, which a UID cannot contain, so it has to be ignored.
    for (const char* root : {"1.2.826.0.1.99.", "Hospital"}) {
        WriteFile(Folders::data() + "installation.ini", QByteArray("[Installation]\nUidRoot=") + root);
        // The settings are held in singletons. Without this call the second round could still see
        // the root of the first.
        FreeAllSingletons();
        const QString uid = GenerateUID(2);
        EXPECT_TRUE(IsValidUID(uid) && !uid.contains("..")) << uid.toStdString();
        // Only the first root begins with the digit 1, so the comparison expects the prefix in
        // that round and not in the other.
        EXPECT_EQ(uid.startsWith("1.2.826.0.1.99."), *root == '1') << uid.toStdString();
    }
    // Drops the settings read here, so that the tests that follow do not inherit this root.
    FreeAllSingletons();
}

TEST(Toolkit, HoldsTextsOfADataset) {
    const DatasetPtr dataset = NewDataset();
    ASSERT_NE(dataset, nullptr);
    EXPECT_EQ(textOf(*dataset, patientName), "(absent)");
    // The dataset has no character set and no default is given, so ISO_IR 100 is entered.
    TDCMCharacterSet::VerifyCharacterSet(*dataset, "");
    EXPECT_EQ(textOf(*dataset, characterSet), "ISO_IR 100");
    // Latin-1 has no Cyrillic letters, so the name is refused. After the change to UTF-8 below the
    // same call succeeds.
    EXPECT_FALSE(SetTagString(*dataset, patientName, QString::fromUtf8("Иван")));
    // An unknown value counts as none at all and is replaced by the default that the next call
    // passes.
    SetTagString(*dataset, characterSet, "nonsense");
    TDCMCharacterSet::VerifyCharacterSet(*dataset, "ISO_IR 192");
    EXPECT_TRUE(SetTagString(*dataset, patientName, QString::fromUtf8("Иван")));
    EXPECT_EQ(textOf(*dataset, patientName), QString::fromUtf8("Иван"));

    TLocalSettings settings;
    settings.DefaultCharacterSet = "ISO_IR 101";
    // The set of the dataset goes before the one in the settings. The settings only decide if
    // there is no dataset.
    EXPECT_EQ(GetCharSetAccordingToBehavior(settings, dataset.get()), "ISO_IR 192");
    EXPECT_EQ(GetCharSetAccordingToBehavior(settings, nullptr), "ISO_IR 101");
}

TEST(Toolkit, RefusesPortsThatAreNone) {
    // Stands in for the network. It accepts everything and keeps the port, so the test sees which
    // number the text became.
    struct Finder : IDcmFindScu {
        quint16 port = 0;
        bool SetAbstractSyntax(const char16_t*) override { return true; }
        bool SetDataset(IDcmDataset*) override { return true; }
        void SetCallback(TolvaneCallback, PFindResponse, int) override {}
        void ResetQuery() override {}
        bool Find(const char16_t*, const char16_t*, const char16_t*, std::uint16_t p) override {
            port = p;
            return true;
        }
        void Free() override {}
    } finder;
    EXPECT_TRUE(ExecuteFindScu(finder, "ME", "YOU", "localhost", "104"));
    EXPECT_EQ(finder.port, 104);
    EXPECT_TRUE(ExecuteFindScu(finder, "ME", "YOU", "localhost", "70000"));
    EXPECT_EQ(finder.port, 4464);
    // A text that is no number throws before any query could go out to a wrong port.
    EXPECT_THROW(ExecuteFindScu(finder, "ME", "YOU", "localhost", "dicom"), Error);
}

TEST(Transcoding, ChangesTheSyntaxAndKeepsThePixels) {
    const QTemporaryDir folder;
    Phantom phantom(Phantom::CT);
    phantom.slices = 1;
    phantom.markerSlice = 0;
    const QString plain = phantom.write(folder.path())[0], packed = folder.filePath("packed"),
                  again = folder.filePath("again");
    QString error;
    ASSERT_TRUE(TranscodeDicomFile(plain, packed, 100, 24, error)) << error.toStdString();
    // This UID stands for lossless JPEG-LS, which is why the pixels can be compared byte by byte
    // after the way back.
    EXPECT_EQ(TdcmHdrObj(packed).ReadTagValue(0x0002, 0x0010), "1.2.840.10008.1.2.4.80");
    ASSERT_TRUE(DecompressDicomFile(packed, again, error)) << error.toStdString();
    EXPECT_EQ(TdcmHdrObj(again).ReadFrame(1)->bytes, TdcmHdrObj(plain).ReadFrame(1)->bytes);
    // Source and target are the same file here. The source must be read completely before the
    // target is replaced.
    ASSERT_TRUE(DecompressDicomFile(packed, packed, error)) << "onto itself: " << error.toStdString();
    EXPECT_EQ(TdcmHdrObj(packed).ReadFrame(1)->bytes, TdcmHdrObj(plain).ReadFrame(1)->bytes);
}

TEST(Transcoding, TellsWhatFailedAndSparesTheTarget) {
    const QTemporaryDir folder;
    const QString file = Phantom(Phantom::CT).write(folder.path())[0];
    const QByteArray before = contentOf(file);
    QString error;
    // The target is an existing image. Loading fails first, so that image must stay as it is, byte
    // for byte.
    EXPECT_FALSE(DecompressDicomFile(folder.filePath("missing"), file, error));
    EXPECT_TRUE(error.startsWith("Loading failed (")) << error.toStdString();
    EXPECT_EQ(contentOf(file), before);
    // Now the source is fine and the folder of the target is missing. The beginning of the message
    // tells which of the two steps failed.
    EXPECT_FALSE(TranscodeDicomFile(file, folder.filePath("no/such/folder"), 100, 24, error));
    EXPECT_TRUE(error.startsWith("Saving failed (")) << error.toStdString();
}
