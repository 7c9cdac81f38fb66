#include <gtest/gtest.h>

#include <QTemporaryFile>

#include "browser/calls/GDTFileParser.h"

namespace {

TBDTGDTSettings fieldsOf() {
    TBDTGDTSettings fields;
    fields.PatientID = "3000";
    fields.PatientName = "3101";
    fields.PatientAge = "3102";
    fields.PatientBD = "3103";
    fields.PatientSex = "3110";
    return fields;
}

TStudyInfo parsed(const QByteArray& content) {
    QTemporaryFile file;
    if (file.open()) file.write(content);
    file.close();
    return TGDTFileParser::GetStudyInfo(file.fileName(), fieldsOf());
}

}  // namespace

TEST(GDTFileParser, ReadsAPatient) {
    const TStudyInfo study = parsed(
        "01380006302\r\n0143000 4711\r\n0163101Weiss\r\n0143102Eva\r\n017310331121980\r\n01031102\r\n");
    EXPECT_EQ(study.PatientID, " 4711");
    EXPECT_EQ(study.PatientName, "Weiss, Eva");
    EXPECT_EQ(study.PatientBD, "19801231");
    EXPECT_EQ(study.PatientSex, "F");
}

TEST(GDTFileParser, KnowsTheCharacterSetsOfPracticeSystems) {
    const std::pair<const char*, const char*> cases[] = {
        {"01092062\r\n0153101M\x81ller\r\n", "Müller"},
        {"01092063\r\n0153101M\xFCller\r\n", "Müller"},
        {"0153101M\xFCller\r\n", "Müller"},
        {"0153101M\xC3\xBCller\r\n", "Müller"},
    };
    for (const auto& [content, name] : cases) EXPECT_EQ(parsed(content).PatientName, name) << content;
}

TEST(GDTFileParser, GivesAnEmptyEntryForAMissingFile) {
    EXPECT_EQ(TGDTFileParser::GetStudyInfo("/no/such/file", fieldsOf()), TStudyInfo());
}
