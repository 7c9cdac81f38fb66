/*
 * Checks the protocol model, its file format and the editor's draft without a viewer window.
 * Studies are built in memory and matched by the model, whose description of them is the key under
 * which protocols are looked up. The file tests write into a temporary folder and read the
 * alternatives back by section and index. The tests share no state, so they can run in any order.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "database/StudyInfo.h"
#include "viewer/hanging/HangingProtocol.h"
#include "viewer/hanging/HangingProtocolFile.h"
#include "viewer/hanging/OneMonitor.h"
#include "viewer/hanging/ProtocolDraft.h"

namespace {

// The UIDs count up from 1.2.1 in the order of the descriptions, which lets a test tell which
// series was found. The study's own Modalities stay empty unless a test sets them.
TStudyInfo study(const QStringList& descriptions, const QString& modality = "MR") {
    TStudyInfo info;
    for (const QString& description : descriptions) {
        TSeriesInfo series;
        series.SerDesc = description;
        series.SerModality = modality;
        series.SerInstUID = "1.2." + QString::number(info.Series.size() + 1);
        info.Series.append(series);
    }
    return info;
}

// Checks with EXPECT because ASSERT needs a function that returns void. The file is closed on
// return, so its text is complete before a reader opens the path.
QString writeFile(const QTemporaryDir& folder, const QString& text) {
    QFile file(folder.filePath("MR.ini"));
    EXPECT_TRUE(file.open(QIODevice::WriteOnly));
    const QString marked = QChar(0xFEFF) + text;  // UTF-16 with a byte order mark, as the editor writes it
    file.write(reinterpret_cast<const char*>(marked.utf16()), marked.size() * 2);
    return file.fileName();
}

}  // namespace

// The parts are sorted, joined without a separator, and PR is left out: "MR\CT\PR\CT" gives CT and
// MR, hence "CTMR". Repeats are found regardless of case and the first spelling stays.
TEST(HangingProtocol, FileIsNamedByTheModalities) {
    const struct {
        const char *modalities, *key;
    } cases[] = {{"CT", "CT"}, {"MR\\CT\\PR\\CT", "CTMR"}, {"DX\\CR", "CRDX"},
                 {"PR", ""},   {"ct\\CT", "ct"},           {"CT\\", "CT"},
                 {"", ""}};
    for (const auto& one : cases)
        EXPECT_EQ(THangingProtocolClass::GetHPIniFilename(one.modalities), one.key) << one.modalities;
}

// Blanks, underscores and letters such as "ä" turn into dots, and one dot at the end is dropped:
// "Scout ." would be "Scout.." and ends as "Scout.". A dot that stands alone stays.
TEST(HangingProtocol, DescriptionsBecomeKeys) {
    const struct {
        const char *description, *key;
    } cases[] = {{"T1 AX", "T1.AX"},
                 {"t2_cor", "t2.cor"},
                 {"T2 TSE tra. ", "T2.TSE.tra"},
                 {"Scout .", "Scout."},
                 {"a+b-c/d\\e", "a+b-c/d\\e"},
                 {"Schädel", "Sch.del"},
                 {"  ", ""},
                 {".", "."}};
    for (const auto& one : cases)
        EXPECT_EQ(THangingProtocolClass::NormalizeSeriesDescription(one.description), one.key)
            << one.description;
}

// Two undescribed series both get the key "MG", and Find returns the first. As soon as one series
// has a description, the others add nothing to the key.
TEST(HangingProtocol, TheModalityStandsInWhenNoSeriesIsDescribed) {
    THangingProtocolClass model;
    model.Match(study({"", ""}, "MG"));
    EXPECT_EQ(model.StudyDescription(), "MG,MG");
    EXPECT_EQ(model.Find("MG")->FSerInstUID, "1.2.1");
    model.Match(study({"", "t2 cor"}));
    EXPECT_EQ(model.StudyDescription(), "t2.cor") << "as protocols have it that are stored already";
}

// Sorting respects case, so "T1.AX" comes before "t2.cor", and so does Find. The PR series is left
// out.
TEST(HangingProtocol, StudyIsDescribedByItsSortedSeries) {
    THangingProtocolClass model;
    TStudyInfo mr = study({"t2 cor", "T1 AX", "Stored"});
    mr.Series[2].SerModality = "PR";
    model.Match(mr);
    EXPECT_EQ(model.StudyDescription(), "T1.AX,t2.cor");
    EXPECT_EQ(model.Find("T1.AX")->FSerInstUID, "1.2.2");
    EXPECT_EQ(model.Find("t1.ax"), nullptr);

    model.Match(study({"  ", "T1"}));
    EXPECT_EQ(model.StudyDescription(), "T1") << "an empty key leaves no comma in front";
}

// "t1" repeats "T1" and is dropped. "T1.AX.POST" contains both "AX" and "T1", and the later one in
// the sorted list wins; "T1 AX" does not match, as the key has a dot where it has a blank.
TEST(HangingProtocol, TheLastSubstringWins) {
    THangingProtocolClass model;
    model.SetSubStrings({"T1 AX", "T1", "t1", "AX"});
    EXPECT_EQ(model.SubStrings(), (QStringList{"AX", "T1", "T1 AX"}));
    EXPECT_EQ(model.SubStringMatch("T1.AX.POST"), "T1");
    EXPECT_EQ(model.SubStringMatch("t1.cor"), "T1");
    EXPECT_EQ(model.SubStringMatch("PD"), "PD");
}

// Only a capital X separates the numbers. At most nine digits are read, which keeps the value
// within an int.
TEST(HangingProtocol, TilingsAreReadAsFarAsTheyGo) {
    const struct {
        const char* text;
        QPoint tiles;
    } cases[] = {{"3X2", {3, 2}}, {"", {1, 1}},       {"X", {0, 0}},
                 {"3x2", {1, 1}}, {"2X3abc", {2, 3}}, {"99999999999X1", {999999999, 1}}};
    for (const auto& one : cases) {
        THPArray entry;
        entry.SetTiling(one.text);
        EXPECT_EQ(entry.GetTiling(), one.tiles) << one.text;
    }
}

TEST(HangingProtocol, CommaTextComesBack) {
    const QStringList items{"plain", "with blank", "a,b", "say \"x\"", ""};
    EXPECT_EQ(JoinCommaText({"plain", "with blank", "say \"x\""}), "plain,\"with blank\",\"say \"\"x\"\"\"");
    EXPECT_EQ(SplitCommaText(JoinCommaText(items)), items);
}

TEST(HangingProtocol, FileHasAlternativesForAKindOfStudy) {
    QTemporaryDir folder;
    // A key without a number at its end belongs to the first alternative, one ending in 1 to the
    // second. NumberOfHPs and NumberOfSeries hold the last index, so 1 stands for two entries.
    const HangingProtocolFile file(
        writeFile(folder,
                  "[GENERAL]\r\nMonitor1Cols=2\r\nMonitor1Rows=2\r\nDefaultZoom=1\r\n"
                  "[t2.cor,T1.AX]\r\nNumberOfHPs=1\r\nProtocolName=First\r\n"
                  "ProtocolName1=Second\r\nMonitor1Cols1=3\r\nMonitor1Rows1=2\r\n"
                  "NumberOfSeries1=1\r\nSeriesDescription[0]1=T1.AX\r\nViewNumber[0]1=4\r\n"
                  "SeriesDescription[1]1=t2.cor\r\nWinCenter[1]1=-400\r\n"));
    const QString section = file.FindSection("T1.AX,t2.cor");
    EXPECT_EQ(section, "t2.cor,T1.AX") << "in whatever order the parts were written";
    EXPECT_EQ(file.Alternatives(section), (QStringList{"First", "Second"}));
    EXPECT_EQ(file.FindSection("GENERAL"), "");

    const HangingProtocol second = file.Read(section, 1, {});
    EXPECT_EQ(second.monitor1, QPoint(3, 2));
    ASSERT_EQ(second.series.size(), 2);
    EXPECT_EQ(second.series[0].hanging.FPosition, 4);
    EXPECT_EQ(second.series[1].hanging.FCenter, -400);
    // The first alternative names no grid and gets 1 x 1, neither that of its neighbour nor the 2
    // x 2 of the general section.
    EXPECT_EQ(file.Read(section, 0, {}).monitor1, QPoint(1, 1));

    const HangingProtocol general = file.ReadGeneral(0, {});
    EXPECT_EQ(general.monitor1, QPoint(2, 2));
    EXPECT_FALSE(general.monitor2);
    EXPECT_EQ(general.defaultZoom, 1);
}

// As last indexes these counts would overflow when one is added. Reading stops at the first series
// without a description, here after one.
TEST(HangingProtocol, HugeCountsEnd) {
    QTemporaryDir folder;
    const HangingProtocolFile file(writeFile(
        folder,
        "[T1]\r\nNumberOfHPs=2147483647\r\nNumberOfSeries=2147483647\r\nSeriesDescription[0]=T1\r\n"));
    EXPECT_LE(file.Alternatives("T1").size(), 101);
    EXPECT_EQ(file.Read("T1", 0, {}).series.size(), 1);
}

TEST(HangingProtocol, OneAlternativeGoesAndTheOthersKeepTheirOrder) {
    QTemporaryDir folder;
    const QString path = folder.filePath("CT.ini");
    HangingProtocolFile file(path);
    for (const char* name : {"First", "Second", "Third"}) {
        HangingProtocol protocol;
        protocol.name = name;
        // The widths come from the lengths of the names: 2, 3 and 2. So a width of 3 marks the
        // second protocol even after it is renamed.
        protocol.monitor1 = QPoint(int(qstrlen(name)) - 3, 1);
        protocol.tools = QStringList(12, name);
        protocol.series = {{"A", {}}, {"B", {}}};
        file.Add("A,B", protocol);
    }
    HangingProtocol other = file.Read("A,B", 1, {});
    other.name = "Other";
    file.Replace("A,B", 1, other);
    EXPECT_EQ(file.Alternatives("A,B"), (QStringList{"First", "Other", "Third"}));
    file.Erase("A,B", 0);
    ASSERT_TRUE(file.Save());
    const HangingProtocolFile read(path);
    EXPECT_EQ(read.Alternatives("A,B"), (QStringList{"Other", "Third"}));
    EXPECT_EQ(read.Read("A,B", 0, {}).monitor1, QPoint(3, 1));
    EXPECT_EQ(read.Read("A,B", 0, {}).tools, QStringList(12, "Second"));
    EXPECT_EQ(read.Read("A,B", 1, {}).tools, QStringList(12, "Third"));
    EXPECT_EQ(read.Read("A,B", 1, {}).series.size(), 2);
    // Erased from the back, since erasing index 0 first would move the other one down to 0.
    file.Erase("A,B", 1);
    file.Erase("A,B", 0);
    EXPECT_FALSE(file.HasProtocols());
}

TEST(HangingProtocol, OnlyPicturesOfDevicesTellWhichStudyItIs) {
    TStudyInfo ct = study({"Lung", "Dose report", "Secondary Capture Sequence", "Letter"});
    const char* modalities[] = {"CT", "SR", "OT", "DOC"};
    for (int i = 0; i < 4; ++i) ct.Series[i].SerModality = modalities[i];
    ct.Modalities = "CT\\OT\\DOC\\SR";
    THangingProtocolClass model;
    model.Match(ct);
    EXPECT_EQ(model.StudyDescription(), "Lung");
    EXPECT_EQ(THangingProtocolClass::GetHPIniFilename(ct, CountedSeries::Pictures), "CT");
    EXPECT_EQ(THangingProtocolClass::GetHPIniFilename(ct, CountedSeries::All), "CTDOCOTSR");
    // Without the CT series, OT is the only kind of picture left and now names the file.
    ct.Series.remove(0);
    EXPECT_EQ(THangingProtocolClass::GetHPIniFilename(ct, CountedSeries::Pictures), "OT");
}

// A place is a monitor and a number on it; position 27 is the first place of the second monitor.
// Series 0 therefore trades places with series 2. Series 3 has no place to offer, so series 1
// loses its own when 3 takes it.
TEST(HangingProtocol, SeriesExchangeTheirPlaces) {
    HangingProtocol protocol;
    protocol.monitor1 = QPoint(2, 1);
    protocol.monitor2 = QPoint(1, 1);
    for (int position : {1, 2, 27, -1}) {
        protocol.series.append(HangingProtocol::Series{"A", {}});
        protocol.series.last().hanging.FPosition = position;
    }
    ProtocolDraft draft(protocol);
    draft.Put(0, {2, 1});
    EXPECT_EQ(draft.At({2, 1}), 0);
    EXPECT_EQ(draft.At({1, 1}), 2);
    draft.Put(3, {1, 2});
    EXPECT_EQ(draft.PlaceOf(1).number, 0) << "it has none to go to";
    draft.SetGrid(1, {1, 1});
    EXPECT_EQ(draft.PlaceOf(3).number, 0);
    EXPECT_EQ(draft.Protocol().series[3].hanging.FPosition, -1);
    draft.SetGrid(1, {2, 1});
    EXPECT_EQ(draft.At({1, 2}), 3) << "a larger grid brings it back";
}

// Columns grow before rows, and 25 views are the limit: 7 needs 4 x 2, while 50 still gives 5 x 5.
TEST(HangingProtocol, TheSmallestGridHoldsAllPlaces) {
    const std::pair<int, QPoint> cases[] = {{1, {1, 1}}, {2, {2, 1}}, {4, {2, 2}},  {5, {3, 2}},
                                            {7, {4, 2}}, {9, {3, 3}}, {25, {5, 5}}, {50, {5, 5}}};
    for (const auto& [views, grid] : cases) EXPECT_EQ(SmallestGrid(views), grid) << views;
}
