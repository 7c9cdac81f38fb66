/*
 * Writes a few lines of GDT text to a temporary file, lets the parser read that file by its name
 * and compares the study entry that comes back. One settings record tells the parser which field
 * number holds which value, so the texts have to use the same numbers: 3000, 3101 and so on. Names
 * are checked in several character sets, with and without a line that names the set.
 */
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
    // Closing writes the buffered bytes out before the parser opens the file by name. The object
    // has to live until the parser is done, because its destructor deletes the file.
    file.close();
    return TGDTFileParser::GetStudyInfo(file.fileName(), fieldsOf());
}

}  // namespace

TEST(GDTFileParser, ReadsAPatient) {
    const TStudyInfo study = parsed(
        "01380006302\r\n0143000 4711\r\n0163101Weiss\r\n0143102Eva\r\n017310331121980\r\n01031102\r\n");
    EXPECT_EQ(study.PatientID, " 4711");
    EXPECT_EQ(study.PatientName, "Weiss, Eva");
    // The text holds 31121980, day first; the entry has the year first.
    EXPECT_EQ(study.PatientBD, "19801231");
    EXPECT_EQ(study.PatientSex, "F");
}

TEST(GDTFileParser, KnowsTheCharacterSetsOfPracticeSystems) {
    const std::pair<const char*, const char*> cases[] = {
        {"01092062\r\n0153101M\x81ller\r\n", "Müller"},
        {"01092063\r\n0153101M\xFCller\r\n", "Müller"},
        {"0153101M\xFCller\r\n", "Müller"},
        {"0153101M\xC3\xBCller\r\n", "Müller"},
        // Without a named character set, the umlauts of code page 437 tell it.
        {"0153101M\x81ller\r\n", "Müller"},
        {"0153101J\x94rgens\r\n", "Jörgens"},
        {"0153101J\x84ger\r\n", "Jäger"},
        {"0153101\x99zdemir\r\n", "Özdemir"},
        {"0153101M\x9ALLER\r\n", "MÜLLER"},
        {"0153101\x9Anal\r\n", "Ünal"},
        {"0153101Wei\xE1\r\n0163106K\x94ln\r\n", "Weiß"},
        {"0153101Ale\x9A\r\n", "Aleš"},
        {"0153101A\x9A\x65k\r\n", "Ašek"},
        // These are quotation marks.
        {"0153101M\xFCller \x84Hansi\x94\r\n", "Müller „Hansi”"},
        {"0153101M\xFCller\r\n0226220a\x84Knie\x94links\r\n", "Müller"},
    };
    for (const auto& [content, name] : cases) EXPECT_EQ(parsed(content).PatientName, name) << content;
}

TEST(GDTFileParser, GivesAnEmptyEntryForAMissingFile) {
    EXPECT_EQ(TGDTFileParser::GetStudyInfo("/no/such/file", fieldsOf()), TStudyInfo());
}
