/*
 * Saves network nodes, printers and worklist values to a JSON file and checks what another
 * settings object reads from it. A settings object loads on construction and writes on SaveData,
 * so the tests use several objects on one path to imitate restarts and programs that run side by
 * side. Others feed it faulty, cut off or unwritable files and look at the log as well as at the
 * data.
 */
#include <QDir>

#include "CoreInstallation.h"
#include "core/DicomSettings.h"

namespace {

class Nodes : public CoreInstallation {
protected:
    // The base class is constructed before this member, so Data() can already be used here.
    const QString path = Data("dicom_settings.json");
};

}  // namespace

TEST_F(Nodes, SurviveARestart) {
    // Quote, backslash and tab need escaping in JSON, and the two letters lie outside ASCII, so a
    // mistake in either direction would change the name and the lookup below would fail.
    const QString name = QString::fromUtf8("Süd \"\\\t Ж");
    {
        TDicomSettings settings(path);
        EXPECT_EQ(settings.Worklist.CharacterSet, "ISO_IR 100");
        auto node = std::make_unique<TDNode>();
        EXPECT_EQ(node->CharacterSet, "");
        node->Name = name;
        node->AETitle = "PACS";
        node->IP = "10.0.0.1";
        node->Port = "104";
        node->TransferSyntax = "1.2.840.10008.1.2";
        node->CharacterSet = "ISO_IR 192";
        node->SetNodeType("Server");
        settings.DicomNodes.push_back(std::move(node));
        auto printer = std::make_unique<TDPrinter>();
        printer->Name = "Film";
        printer->Density = "200";
        settings.DicomPrinters.push_back(std::move(printer));
        settings.Worklist.StationName = "CT1";
        ASSERT_TRUE(settings.SaveData());
    }
    const QByteArray saved = Read(path);
    // Where char is signed, bytes above 127 are negative, so this demands pure ASCII without null
    // bytes: letters such as ü must have been written as escapes.
    EXPECT_TRUE(std::all_of(saved.begin(), saved.end(), [](char c) { return c > 0; }));

    TDicomSettings settings(path);
    const TDNode* const node = settings.GetDicomNode(name);
    ASSERT_TRUE(node);
    // Joining the fields checks six values at once; port "104" runs directly into the syntax that
    // begins with "1.2".
    EXPECT_EQ(
        node->AETitle + node->IP + node->Port + node->TransferSyntax + node->CharacterSet + node->NodeType(),
        "PACS10.0.0.11041.2.840.10008.1.2ISO_IR 192Server");
    ASSERT_TRUE(settings.GetDicomPrinter("Film"));
    EXPECT_EQ(settings.GetDicomPrinter("Film")->Density, "200");
    EXPECT_EQ(settings.Worklist.StationName, "CT1");
    // Names are compared with their case, so "film" does not find "Film".
    EXPECT_EQ(settings.GetDicomPrinter("film"), nullptr);
    // Saving without a change has to give the same bytes again, so neither order nor format may
    // depend on the run.
    ASSERT_TRUE(settings.SaveData());
    EXPECT_EQ(Read(path), saved);
}

TEST_F(Nodes, OfSeveralProgramsComeTogether) {
    const auto node = [](const char* name, const char* title) {
        auto made = std::make_unique<TDNode>();
        made->Name = name;
        made->AETitle = title;
        return made;
    };
    const auto listed = [](const TDicomSettings& settings) {
        QStringList names;
        for (const auto& entry : settings.DicomNodes) names << entry->Name + '=' + entry->AETitle;
        return names.join(' ');
    };
    {
        TDicomSettings first(path);
        for (const char* name : {"a", "b", "c", "d"}) first.DicomNodes.push_back(node(name, "1"));
        ASSERT_TRUE(first.SaveData());
    }
    // Both must load before either one saves. Each then knows the same starting state, a to d,
    // against which its own changes can be told from those of the other.
    TDicomSettings mine(path), other(path);
    other.DicomNodes.erase(other.DicomNodes.begin());  // a is deleted
    other.GetDicomNode("b")->AETitle = "2";            // b is changed
    other.DicomNodes.push_back(node("theirs", "1"));
    other.Worklist.AETitle = "WORKLIST";
    ASSERT_TRUE(other.SaveData());
    mine.GetDicomNode("c")->AETitle = "3";
    mine.DicomNodes.pop_back();  // d is deleted
    mine.DicomNodes.push_back(node("mine", "1"));
    mine.Worklist.StationName = "CT1";
    // The second save meets a file that has changed since it was loaded. It must apply only what
    // differs from its own starting state: a stays deleted and b keeps 2 although this object
    // still held the old a and b.
    ASSERT_TRUE(mine.SaveData());
    // Saving also brings the other program's changes into this object. The order is that of the
    // file, with the own new node at the end.
    EXPECT_EQ(listed(mine), "b=2 c=3 theirs=1 mine=1");
    const TDicomSettings stored(path);
    EXPECT_EQ(listed(stored), listed(mine));
    EXPECT_EQ(stored.Worklist.AETitle + stored.Worklist.StationName, "WORKLISTCT1");
    // The other object saved first and does not know the later changes until it loads again.
    other.Reload();
    EXPECT_EQ(listed(other), listed(mine));
}

TEST_F(Nodes, AreOfferedByTheirType) {
    // The port is a number here and is read as text. The first "gate" has no type and becomes a
    // Gateway, while "server" in small letters matches no type and leaves it empty.
    Write(path, R"({"dicom nodes":[{"name":"gate","port":104},{"name":"work","type":"Workstation"},
        {"name":"both","type":"Server"},{"name":"odd","type":"server"},{"name":"gate","type":"Server"}]})");
    TDicomSettings settings(path);
    // Gateway and Server count as archives, Workstation and Server as receivers. Names are not
    // made unique, so "gate" appears here twice, once for each entry.
    EXPECT_EQ(settings.GetArchiveNames(), QStringList({"gate", "both", "gate"}));
    EXPECT_EQ(settings.GetReceivingNodeNames(), QStringList({"work", "both", "gate"}));
    EXPECT_EQ(settings.GetDicomNode("gate")->NodeType(), "Gateway");
    EXPECT_EQ(settings.GetDicomNode("gate")->Port, "104");
    // GetDicomNode returns the first "gate", a Gateway, yet the answer is true because the second
    // entry with that name is a Server.
    EXPECT_TRUE(settings.NodeCanReceive("gate"));
    EXPECT_FALSE(settings.NodeCanReceive("odd"));
    EXPECT_EQ(settings.GetDicomNode("odd")->NodeType(), "");
    EXPECT_EQ(settings.Worklist.CharacterSet, "ISO_IR 100");
    // The name already in the list shows that the call replaces the content and does not append.
    QStringList names{"old"};
    settings.GetQueryableNodeNames(&names);
    EXPECT_EQ(names, settings.GetArchiveNames());
    settings.GetQueryableNodeNames(nullptr);
}

TEST_F(Nodes, AFaultyEntryIsReportedAndDoesNotHideTheOthers) {
    // An array stands where a text belongs. The entry still keeps its name, and the message shows
    // its keys sorted, "ip" before "name".
    Write(path, R"({"dicom nodes":[{"name":"first","ip":["x"]},{"name":"second"}]})");
    TDicomSettings settings(path);
    EXPECT_TRUE(settings.GetDicomNode("first"));
    EXPECT_TRUE(settings.GetDicomNode("second"));
    EXPECT_EQ(Logged(),
              QStringList("Exception trying to read dicom node: {\"ip\":[\"x\"],\"name\":\"first\"}"));
}

TEST_F(Nodes, ADamagedFileIsReportedAndKept) {
    // The text breaks off after the first entry, so it is not valid JSON and no part of it is
    // used.
    const QByteArray damaged = R"({"dicom nodes":[{"name":"PACS"},)";
    Write(path, damaged);
    TDicomSettings settings(path);
    EXPECT_TRUE(settings.DicomNodes.empty());
    EXPECT_TRUE(Logged().join('\n').contains("dicom_settings.json"));
    // Saving after a failed load would otherwise overwrite the old content with an empty list; the
    // damaged file is set aside under a new name first.
    ASSERT_TRUE(settings.SaveData());
    const QStringList kept = QDir(Data("")).entryList({"dicom_settings.json.damaged-*"});
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(Read(Data(kept[0])), damaged);
}

TEST_F(Nodes, AFailedSaveIsTold) {
    // The folder does not exist, so loading finds nothing and saving has nowhere to write.
    TDicomSettings settings(Data("missing/dicom_settings.json"));
    EXPECT_FALSE(settings.SaveData());
    EXPECT_TRUE(
        Logged().join('\n').startsWith("An error occurred when trying to save the dicom values. Filepath: "));
}
