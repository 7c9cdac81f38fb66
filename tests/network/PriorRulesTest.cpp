/*
 * Checks the rules for earlier studies without any window: which studies are relevant, which may
 * be loaded automatically, how names are compared and how configurations are stored.
 * PriorRulesTest keeps a configuration and a reference that a test changes step by step, and
 * IsRelevant runs a single study through the filters. PriorConfigFileTest writes and reads a file
 * of rules in the test's own installation. Changes within a test add up, so the order of its
 * checks matters.
 */
#include <QDir>
#include <QFile>

#include "NetworkTest.h"
#include "network/priors/PriorConfigManager.h"
#include "network/priors/PriorFilters.h"
#include "network/priors/PriorFunctions.h"

class PriorRulesTest : public NetworkTest {
protected:
    PriorRulesTest() {
        reference.PatientID = "12";
        reference.Modality = "CT";
        reference.StudyInstanceUID = "1.2.0";
        reference.StudyDate = "20240630";
        reference.StudyTime = "100000";
    }

    // The counter runs on through all tests of the process, so no two studies share a UID. It
    // starts at 1 and therefore does not produce 1.2.0, the UID of the reference.
    static TStudyInfo Study(const QString& date, const QString& time = {}, const QString& modalities = "CT") {
        static int number = 0;
        TStudyInfo study;
        study.StudyInstanceUID = QStringLiteral("1.2.%1").arg(++number);
        study.StudyDate = date;
        study.StudyTime = time;
        study.Modalities = modalities;
        return study;
    }

    // Assigns the reference and builds the filters anew on each call, so changes to `config` or
    // `reference` take effect at once. The one study must end up in exactly one of the two lists.
    bool IsRelevant(const TStudyInfo& study) {
        config.AssignQueryParams(reference);
        TRelevanceFilter filter(TPriorFilterFactory::CreateFilterList(config));
        filter.Process({study});
        EXPECT_EQ(filter.GetRelevantStudies().size() + filter.GetIrrelevantStudies().size(), 1);
        return !filter.GetRelevantStudies().isEmpty();
    }

    TPriorConfig config;
    TPriorQueryParams reference;
};

TEST_F(PriorRulesTest, OnlyEarlierStudiesOfTheLastTwoYearsMatter) {
    // The period starts 730 days before the reference, on 1 July 2022 at 10:00, so 09:59 on that
    // day is too early. After the reference there is some tolerance: 10:25 still counts, 10:31
    // does not. A study without a time is judged by its date alone, and one without a date does
    // not count.
    const struct {
        const char *date, *time;
        bool matters;
    } cases[] = {{"20220701", "100000", true},  {"20220701", "095900", false}, {"20240630", "102500", true},
                 {"20240630", "103100", false}, {"20240630", "", true},        {"20240701", "", false},
                 {"20220701", "", true},        {"20220630", "", false},       {"", "", false}};
    for (const auto& [date, time, matters] : cases)
        EXPECT_EQ(IsRelevant(Study(date, time)), matters) << date << " " << time;
    // With -1 there is no earliest date, but studies of a later day are still refused. With 0 only
    // the day of the reference remains.
    config.MaxAge = -1;
    EXPECT_TRUE(IsRelevant(Study("19990101")));
    EXPECT_FALSE(IsRelevant(Study("20240701")));
    config.MaxAge = 0;
    EXPECT_TRUE(IsRelevant(Study("20240630")));
    EXPECT_FALSE(IsRelevant(Study("20240629")));
    reference.StudyInstanceUID = "1.2.3.4";
    // A study from this day has just passed with the same settings, so here the UID alone decides:
    // the reference is not its own prior.
    TStudyInfo itself = Study("20240630");
    itself.StudyInstanceUID = "1.2.3.4";
    EXPECT_FALSE(IsRelevant(itself));
}

TEST_F(PriorRulesTest, TheLeadingModalityDecides) {
    config.FilterByModality = true;
    config.EqualModalities = "CR\\DX";
    // Only the modality that leads counts, and SR is passed over in finding it: "SR\DX" is judged
    // as DX, which is among the equal modalities. MG is not, until the reference itself is an MG
    // study.
    EXPECT_TRUE(IsRelevant(Study("20240101", "", "DX\\CT")));
    EXPECT_TRUE(IsRelevant(Study("20240101", "", "SR\\DX")));
    EXPECT_FALSE(IsRelevant(Study("20240101", "", "MG")));
    reference.Modality = "MG";
    EXPECT_TRUE(IsRelevant(Study("20240101", "", "MG"))) << "\"Default\" goes by the study on the screen";
}

TEST_F(PriorRulesTest, AccessionNumbersAreComparedWhole) {
    config.SameAccessionNumber = true;
    TStudyInfo study = Study("20240101");
    EXPECT_FALSE(IsRelevant(study)) << "two missing numbers are not the same number";
    reference.AccessionNumber = study.AccessionNumber = "A-7";
    EXPECT_TRUE(IsRelevant(study));
    // "A-77" contains "A-7", so a search for part of the text would wrongly accept it.
    study.AccessionNumber = "A-77";
    EXPECT_FALSE(IsRelevant(study));
}

// Each line is one rule. Alternatives are separated by a backslash, further terms to accept follow
// "$>", and terms that rule a study out follow "$-". Empty lines and both kinds of line ending are
// allowed.
TEST_F(PriorRulesTest, RulesSayWhichDescriptionsAreAlike) {
    config.SetMatchingTag(mtStudyDesc);
    config.SetMatchExpression(
        "KNEE $> PATELLA\r\n\r\nCHEST\\THORAX $> LUNG\\RIB $- ABDOMEN\nHEAD\\BRAIN $- NECK");
    // "CT CHEST" falls under the second rule, so "Rib series" matches through RIB, while "chest
    // and abdomen" fails because of ABDOMEN. "Patella" belongs to the rule for KNEE and does not
    // help. No rule mentions "Hand", so the descriptions must be equal apart from upper and lower
    // case, which "Left hand" is not.
    const struct {
        const char *source, *found;
        bool matters;
    } cases[] = {{"CT CHEST", "Rib series", true},
                 {"CT CHEST", "ct chest", true},
                 {"CT CHEST", "chest and abdomen", false},
                 {"CT CHEST", "Patella", false},
                 {"Brain MR", "head, native", true},
                 {"Brain MR", "head and neck", false},
                 {"Hand", "hand", true},
                 {"Hand", "Left hand", false},
                 {"CT CHEST", "", false}};
    for (const auto& [source, found, matters] : cases) {
        reference.StudyDescription = source;
        TStudyInfo study = Study("20240101");
        study.StudyDescription = found;
        EXPECT_EQ(IsRelevant(study), matters) << source << " / " << found;
    }
    reference.StudyDescription.clear();
    EXPECT_TRUE(IsRelevant(Study("20240101"))) << "nothing to compare with";
}

// One fitting series is enough to make the whole study relevant.
TEST_F(PriorRulesTest, SeriesAreAskedForBodyPartAndDescription) {
    TStudyInfo study = Study("20240101");
    for (const char* part : {"HAND", "Knee"}) {
        study.Series.emplace_back().BodyPart = part;
        study.Series.last().SerDesc = QString(part) + " ap";
    }
    config.SetMatchingTag(mtBodyPart);
    config.SetMatchExpression("FOOT $> HAND");
    // "KNEE" equals the part of the second series apart from case. "foot" has no series of its own
    // but reaches HAND through the rule. HIP finds neither.
    const std::pair<const char*, bool> bodyParts[] = {{"KNEE", true}, {"foot", true}, {"HIP", false}};
    for (const auto& [part, matters] : bodyParts) {
        reference.BodyPart = part;
        EXPECT_EQ(IsRelevant(study), matters) << part;
    }
    config.SetMatchingTag(mtSeriesDesc);
    EXPECT_EQ(config.MatchExpression(), "") << "each tag has its own rules";
    reference.SeriesDescription = "KNEE AP";
    EXPECT_TRUE(IsRelevant(study));
    // Takes away the knee series, the only one whose description is "KNEE AP" apart from case.
    // "HAND ap" remains and does not fit.
    study.Series.removeLast();
    EXPECT_FALSE(IsRelevant(study));
}

TEST_F(PriorRulesTest, TheLogExplainsAVerdict) {
    reference.StudyDescription = "CT CHEST";
    config.SetMatchingTag(mtStudyDesc);
    config.SetMatchExpression("CHEST $> RIB $- ABDOMEN");
    TStudyInfo study = Study("20240101");
    study.StudyDescription = "Ribs, abdomen";
    // Only the log matters here, so the result is not used. "Ribs, abdomen" is accepted through
    // RIB first and then refused because of ABDOMEN.
    IsRelevant(study);
    EXPECT_FALSE(Logged("Number of active filters 3").isEmpty());
    EXPECT_FALSE(Logged("Synonym rejected because it is in the list of excluded terms (ABDOMEN").isEmpty());
    EXPECT_FALSE(Logged("Study is NOT classified as relevant").isEmpty());
}

// Goes through the choice of studies that are loaded without a question. The rows are altered step
// by step, so each expectation builds on the changes before it.
TEST_F(PriorRulesTest, StudiesThatMayBeAnotherPatientsAreNotChosenWithoutTheReader) {
    reference.PatientBirthDate = "19600229";
    reference.PatientSex = "F";
    reference.PatientName = "Doe, Jane";
    // The rows have no patient ID at first, so name and birth date must show whose they are. The
    // other case and the added "Dr." make no difference to the name.
    const auto study = [](const char* time, bool isLocal) {
        TStudyInfo row = Study("20240630", time);
        row.Local = isLocal;
        row.PatientBD = "19600229";
        row.PatientSex = "F";
        row.PatientName = "DOE, JANE, Dr.";
        return row;
    };
    // Returns the positions of the chosen rows as digits, in the order the filter delivers them:
    // "01" means the first two rows.
    const auto chosen = [&](const TArrStudyInfo& studies, int maximum, bool onlyLocal) {
        QString places;
        for (const TStudyInfo& row :
             TDownloadFilter(maximum, onlyLocal).DetermineDownloadStudies(studies, reference))
            for (qsizetype i = 0; i < studies.size(); ++i)
                if (studies[i].StudyInstanceUID == row.StudyInstanceUID) places += QString::number(i);
        return places;
    };
    TArrStudyInfo studies{study("090000", false), study("080000", true), study("070000", true),
                          study("060000", true)};
    // The maximum is applied before the restriction to local studies. Rows 0 and 1 take the two
    // places, then row 0 drops out because it is not local, and row 2 does not move up.
    EXPECT_EQ(chosen(studies, 2, true), "1") << "one of the archive has taken a place";
    EXPECT_EQ(chosen(studies, 2, false), "01");
    EXPECT_EQ(chosen(studies, 0, false), "");
    EXPECT_EQ(chosen(studies, TPriorConfig::AllPriors, false), "0123");

    // Ten minutes after the reference the study is a subsequent one and uses up no place, so rows
    // 1 and 2 still fit into the maximum of 2.
    studies[0].StudyTime = "101000";
    EXPECT_EQ(PriorFlagsOf(studies[0], reference), pfSubsequent);
    EXPECT_EQ(chosen(studies, 2, false), "012") << "one of the same visit comes on top";
    studies[1].PatientBD = "19600228";
    studies[2].PatientSex = "M";
    studies[3].PatientName = "Doe, John";
    EXPECT_EQ(PriorFlagsOf(studies[1], reference), pfOtherBirthDate);
    EXPECT_EQ(PriorFlagsOf(studies[2], reference), pfOtherSex);
    EXPECT_EQ(PriorFlagsOf(studies[3], reference), pfOtherName);
    EXPECT_EQ(chosen(studies, 2, false), "0");
    // An equal patient ID outweighs the differing name, so row 3 comes back. Rows 1 and 2 have no
    // ID and stay out.
    studies[3].PatientID = reference.PatientID;
    EXPECT_EQ(chosen(studies, 2, false), "03") << "the same ID under another name";
    studies[1].PatientBD.clear();
    studies[2].PatientSex.clear();
    EXPECT_EQ(PriorFlagsOf(studies[1], reference) | PriorFlagsOf(studies[2], reference), 0)
        << "what nobody has entered is no difference";
    // Row 1 has neither a birth date nor an ID and is left out, although it differs in nothing.
    // Row 2 lacks only the sex, and its name and birth date are enough.
    EXPECT_EQ(chosen(studies, 9, false), "023") << "but without an ID it does not say who it is";
    reference.PatientID = "1";
    // The IDs now contradict each other, but the equal name and birth date still identify the
    // patient. Only the first digit is compared, because this check is about row 0 alone.
    studies[0].PatientID = "2";
    EXPECT_EQ(chosen(studies, 2, false).left(1), "0") << "another hospital's number of the same patient";
    studies[0].PatientName = "Doe, June";
    EXPECT_FALSE(chosen(studies, 9, false).contains('0')) << "a twin";
    // A third part of the name counts when both names have one and they differ, as "A" and "B" do.
    // This is unlike the "Dr." above, which had no counterpart in the reference.
    studies[0].PatientName = "Doe, Jane, B";
    reference.PatientName = "Doe, Jane, A";
    EXPECT_EQ(PriorFlagsOf(studies[0], reference) & pfOtherName, pfOtherName);
    EXPECT_FALSE(chosen(studies, 9, false).contains('0')) << "a newborn twin";
    reference.PatientName = "Doe, Jane";
    // Studies with the same name but another ID are one person's only if both have the same birth date.
    for (TStudyInfo& row : studies) row.PatientID = "2";
    // A date of zeros counts as not entered, so it sets no flag, but it does not prove identity
    // either. Only row 2 still has the full birth date and the right name.
    studies[0].PatientBD = "00000000";
    studies[1].PatientBD = "1951";
    EXPECT_EQ(PriorFlagsOf(studies[0], reference) & pfOtherBirthDate, 0);
    EXPECT_EQ(chosen(studies, TPriorConfig::AllPriors, false), "2");
    // Here the two birth dates are equal and yet prove nothing, because 19000101 is treated as
    // unknown, just like a missing date.
    for (const char* unknown : {"", "19000101"}) {
        reference.PatientBirthDate = studies[2].PatientBD = unknown;
        EXPECT_EQ(chosen(studies, TPriorConfig::AllPriors, false), "");
    }
}

TEST_F(PriorRulesTest, NamesMayDifferByAFewLetters) {
    // Three steps: k becomes s, e becomes i, and g is added.
    EXPECT_EQ(TStringDistanceFilter::EditDistance("kitten", "sitting"), 3);
    EXPECT_EQ(TStringDistanceFilter::EditDistance("", "abc"), 3);
    TArrStudyInfo studies;
    for (const char* name :
         {"Meyer, Eva", "MAIER, EVA", "Meyer, Eva, Dr.", "Mueller, Eva", "Meyer, Eva-Maria"})
        studies.emplace_back().PatientName = name;
    // Removes from the list itself what is more than 2 steps away and ignores case. "MAIER" needs
    // two replacements and stays, "Mueller" needs three steps and goes. The "Dr." in the third
    // part is not counted, whereas "-Maria" belongs to the first name and is too much.
    TStringDistanceFilter::Filter(studies, "Meyer, Eva", 2);
    ASSERT_EQ(studies.size(), 3);
    EXPECT_EQ(studies[2].PatientName, "Meyer, Eva, Dr.");
}

class PriorConfigFileTest : public NetworkTest {
protected:
    // Returns nothing because ASSERT_TRUE can only be used in a void function.
    void Write(const QByteArray& text) const {
        QFile file(Path("rules.json"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    }
    QByteArray Read() const {
        QFile file(Path("rules.json"));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    TPriorConfigManager manager;
};

// The new names are added as MR, cr, CT and come back sorted without regard to case, with
// "Default" in front.
TEST_F(PriorConfigFileTest, RulesComeBackAsTheyWereSaved) {
    manager.LoadConfigurations(Path("rules.json"));
    EXPECT_EQ(manager.ConfigNames(), QStringList("Default"));
    for (const char* name : {"MR", "cr", "CT"}) manager.AddConfig(std::make_shared<TPriorConfig>(name));
    const auto ct = manager.GetConfigurationFor("CT");
    ct->SetMatchingTag(mtBodyPart);
    ct->SetMatchExpression("SCHÄDEL $> KOPF\nKNIE");
    ct->AutoLoad = true;
    // Empty texts mean no limit: -1 for the age and AllPriors for the number.
    ct->SetMaxAgeAsText("");
    ct->SetMaxPriorsAsText("");
    ASSERT_TRUE(manager.SaveConfigurations());
    // Letters outside ASCII are written as escapes, and the line break inside a rule becomes \n in
    // the file.
    EXPECT_TRUE(Read().contains("SCH\\u00c4DEL $> KOPF\\nKNIE"));

    TPriorConfigManager next;
    next.LoadConfigurations(Path("rules.json"));
    EXPECT_EQ(next.ConfigNames(), (QStringList{"Default", "cr", "CT", "MR"}));
    const auto again = next.GetConfigurationFor("CT");
    EXPECT_EQ(again->MatchExpression(), ct->MatchExpression());
    EXPECT_TRUE(again->AutoLoad);
    EXPECT_EQ(again->MaxAge, -1);
    EXPECT_EQ(again->MaxNumberOfPriors, TPriorConfig::AllPriors);
    // Names are compared with case, so "ct" does not find "CT" and falls back to "Default".
    EXPECT_EQ(next.GetConfigurationFor("ct")->Name(), "Default");
}

TEST_F(PriorConfigFileTest, WhatIsNotSavedCanBeTakenBack) {
    manager.LoadConfigurations(Path("rules.json"));
    const auto held = manager.GetConfigurationFor("Default");
    int told = 0;
    // Set after the first load, which is therefore not counted in `told`.
    manager.OnConfigurationsLoaded = [&] { ++told; };
    held->MaxAge = 10;
    manager.AddConfig(std::make_shared<TPriorConfig>("US"));
    // Puts new objects in place of the old ones. The pointer held from before still shows 10,
    // while the manager hands out a "Default" with 730.
    manager.ReloadConfigurations();
    EXPECT_EQ(manager.ConfigNames(), QStringList("Default")) << "also while there is no file";
    EXPECT_EQ(manager.GetConfigurationFor("Default")->MaxAge, 730);
    EXPECT_EQ(held->MaxAge, 10) << "whoever holds a configuration keeps it alive";

    manager.GetConfigurationFor("Default")->MaxAge = 20;
    ASSERT_TRUE(manager.SaveConfigurations());
    // Deleting "Default" only resets it in memory. The file still contains 20, which the next
    // reload brings back.
    manager.DeleteConfiguration("Default");
    EXPECT_EQ(manager.GetConfigurationFor("Default")->MaxAge, 730);
    manager.ReloadConfigurations();
    EXPECT_EQ(manager.GetConfigurationFor("Default")->MaxAge, 20);
    EXPECT_EQ(told, 3);
}

TEST_F(PriorConfigFileTest, ADamagedFileIsKept) {
    // The comma after 90 makes this invalid JSON.
    const QByteArray damaged = R"({"PriorConfigurations": [{"Modality": "MR", "MaxAge": 90,}]})";
    Write(damaged);
    manager.LoadConfigurations(Path("rules.json"));
    EXPECT_FALSE(Logged("rules.json cannot be read").isEmpty());
    // Saving writes a new rules.json, so the unreadable content must survive under another name
    // for somebody to repair.
    ASSERT_TRUE(manager.SaveConfigurations());
    const QDir folder(QFileInfo(Path("rules.json")).path());
    // The pattern demands a further dot after "json", so it finds the copy but not rules.json
    // itself.
    const QStringList kept = folder.entryList({"rules.json.*"});
    ASSERT_EQ(kept.size(), 1);
    QFile file(folder.filePath(kept[0]));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(), damaged);
}

TEST_F(PriorConfigFileTest, MissingValuesHaveTheirDefaults) {
    // The second "MR" and the number 7 are the two entries left out, so the first "MR" stands and
    // keeps the default of 730 days. The blank modality is taken as "Default": its number of
    // priors is adopted, but "bodypart" is not recognised as a tag and becomes mtNone.
    Write(R"({"PriorConfigurations": [{"Modality": "MR"}, {"Modality": "MR", "MaxAge": 5}, 7,
              {"Modality": " ", "MatchingTag": "bodypart", "MaxNumberOfPriors": 1}]})");
    manager.LoadConfigurations(Path("rules.json"));
    EXPECT_EQ(manager.ConfigNames(), (QStringList{"Default", "MR"}));
    EXPECT_EQ(Logged("is left out").size(), 2);
    const auto mr = manager.GetConfigurationFor("MR");
    EXPECT_EQ(mr->MaxAge, 730);
    EXPECT_EQ(mr->MaxPriorsAsText(), "3");
    EXPECT_EQ(mr->GetModalityFilter(), "MR");
    EXPECT_FALSE(mr->FilterByModality || mr->AutoLoad);
    EXPECT_EQ(manager.GetConfigurationFor("Default")->MatchingTag(), mtNone);
    EXPECT_EQ(manager.GetConfigurationFor("Default")->MaxNumberOfPriors, 1);
}
