/*
 * Checks which studies, series and images a search of the archive finds, and what is derived for a
 * study from its series. The fixture fills a new archive before each test, and some tests add
 * studies with further names or dates. A query fills a list of UIDs; for studies it is cut down to
 * their numbers and compared as text.
 */
#include <gtest/gtest.h>

#include "TestArchive.h"

namespace {

// Searches among three studies. The result is a text of their numbers, such as "13".
class Search : public testing::Test {
protected:
    // Patient ID 12 is the beginning of 123, two patients share the family name Doe, and study 3
    // has neither date nor institution. The expected results depend on these overlaps.
    Search() {
        add(1, "12", "Doe^John", "20240131", "CT", "St. Mary's");
        add(2, "123", "O'Neil^Ann", "20240201", "MR", "City");
        add(3, "X_5", "Doe^Jane", "", "US", "");
        // A second series under the UID of study 2 gives that study two modalities and two files.
        TStudyInfo second = TestArchive::object(2, 2, 1);
        second.Series.first().SerModality = "SR";
        archive.enter(second);
    }

    void add(int number, const char* id, const char* name, const char* date, const char* modality,
             const char* institution) {
        TStudyInfo object = TestArchive::object(number, 1, 1);
        object.PatientID = id;
        object.PatientName = name;
        object.StudyDate = date;
        object.StudyDescription = "Head^" + QString::number(number);
        object.AccessionNumber = "A" + QString::number(number);
        object.Series.first().SerModality = modality;
        object.Series.first().InstitutionName = institution;
        archive.enter(object);
    }

    // Sorts first, so that the order of a query's result does not matter. The digits are joined
    // without a separator, so a study number of two digits would make the text ambiguous.
    static QString numbers(QStringList uids) {
        uids.sort();
        for (QString& uid : uids) uid = uid.section('.', -1);
        return uids.join("");
    }

    /// The numbers of the studies that are found by this patient name.
    QString withName(const char* typed) {
        TStudyInfo filter;
        filter.PatientName = typed;
        QStringList found;
        archive.connection.BuildAndRunFilterQuery(filter, found);
        return numbers(found);
    }

    TestArchive archive;
};

}  // namespace

TEST_F(Search, FindsWhatWasTyped) {
    struct Case {
        // The one field of the filter that gets the typed text; the others stay empty and do not
        // narrow the search.
        QString TStudyInfo::*field;
        const char *typed, *expected;
    };
    // Without a star, patient ID and accession number match from their beginning: 12 finds the IDs
    // 12 and 123. Name and modality must match whole, so Doe and C find nothing. A question mark
    // stands for one character, here the caret. Date ranges include their ends, may be open on
    // either side and leave out the undated study 3. Of several modalities, one match is enough.
    const Case cases[] = {{&TStudyInfo::PatientID, "", "123"},
                          {&TStudyInfo::PatientID, "12", "12"},
                          {&TStudyInfo::PatientID, "*5", "3"},
                          {&TStudyInfo::PatientName, "doe*", "13"},
                          {&TStudyInfo::PatientName, "Doe", ""},
                          {&TStudyInfo::PatientName, "O'Neil*", "2"},
                          {&TStudyInfo::PatientName, "' OR 1=1 --", ""},
                          {&TStudyInfo::PatientName, "Doe?J*", "13"},
                          {&TStudyInfo::StudyDescription, "*", "123"},
                          {&TStudyInfo::StudyDescription, "Head?2", "2"},
                          {&TStudyInfo::AccessionNumber, "A", "123"},
                          {&TStudyInfo::StudyDate, "20240131", "1"},
                          {&TStudyInfo::StudyDate, "20240131-", "12"},
                          {&TStudyInfo::StudyDate, "-20240131", "1"},
                          {&TStudyInfo::StudyDate, "20240201-20240301", "2"},
                          {&TStudyInfo::Modalities, "CT\\US", "13"},
                          {&TStudyInfo::Modalities, "SR", "2"},
                          {&TStudyInfo::Modalities, "C", ""},
                          {&TStudyInfo::InstitutionName, "St. Mary's", "1"},
                          {&TStudyInfo::PatientSex, "*", ""}};
    for (const Case& one : cases) {
        TStudyInfo filter;
        filter.*one.field = one.typed;
        QStringList found;
        archive.database.StudyLevelFind(filter, found);
        EXPECT_EQ(numbers(found), one.expected) << one.typed;
    }
}

TEST_F(Search, LooksUpWholeValues) {
    TStudyKeys keys;
    // Spaces around a value are dropped, and the star is no wildcard here, or all three studies
    // would be found. Unlike in a typed search, 12 does not find 123.
    keys.PatientIDs = {" 12 ", "*", "X\"5"};
    EXPECT_EQ(numbers(archive.connection.FindStudies(keys)), "1");
    keys.PatientIDs = {"12", "123"};
    // Values within a list are alternatives, but both lists must match: the IDs give studies 1 and
    // 2, the accession numbers 2 and 3, so 2 remains.
    keys.AccessionNumbers = {"A2", "A3"};
    EXPECT_EQ(numbers(archive.connection.FindStudies(keys)), "2");
}

TEST_F(Search, DerivesModalitiesAndInstitutions) {
    ASSERT_TRUE(archive.database.SetStudyInstanceUID(TestArchive::studyUid(2)));
    EXPECT_EQ(archive.database.getStudyInfo().Modalities, "MR\\SR");
    EXPECT_EQ(archive.database.getStudyInfo().InstitutionName, "City");
    EXPECT_EQ(archive.database.getStudyInfo().NumberOfFiles, "2");
}

TEST_F(Search, FindsSeriesAndImagesOfAStudy) {
    TSeriesInfo filter;
    // Leading zeros do not count: 002 finds series 2.
    filter.SeriesNumber = "002";
    QStringList found;
    archive.database.SeriesLevelFind(filter, TestArchive::studyUid(2), found);
    EXPECT_EQ(found, QStringList(TestArchive::seriesUid(2, 2)));
    found.clear();
    archive.database.ImageLevelFind(TImageInfo(), TestArchive::studyUid(1), TestArchive::seriesUid(1, 1),
                                    found);
    EXPECT_EQ(found, QStringList(TestArchive::sopUid(1, 1, 1)));
}

TEST_F(Search, ComparesSeriesDatesInEveryLocalForm) {
    TStudyInfo object = TestArchive::object(7, 1, 1);
    object.Series.first().SerDate = "20240131";
    archive.enter(object);
    for (const char* place : {"sv_SE", "de_DE", "en_US"}) {  // 2024-01-31, 31.01.2024, 1/31/2024
        QLocale::setDefault(QLocale(place));
        // Built inside the loop, because the short form of the date follows the default locale
        // that was set just before.
        const std::pair<QString, int> cases[] = {
            {"20240131", 1},          {QLocale().toString(QDate(2024, 1, 31), QLocale::ShortFormat), 1},
            {"20240101-20240201", 1}, {"-20240130", 0},
            {"20240201-", 0},         {"20240130", 0}};
        for (const auto& [asked, found] : cases) {
            TSeriesInfo filter;
            filter.SerDate = asked;
            QStringList series;
            archive.database.SeriesLevelFind(filter, TestArchive::studyUid(7), series);
            EXPECT_EQ(series.size(), found) << place << ' ' << asked.toStdString();
        }
    }
    // The default locale belongs to the whole process and would otherwise carry over into later
    // tests.
    QLocale::setDefault(QLocale::c());
}

TEST_F(Search, LettersOfEveryScriptAreFoundWithoutCase) {
    add(4, "4", "Müller^Jörg", "", "CT", "");
    add(5, "5", "Сорокина^Анна", "", "CT", "");
    // A space may stand for the caret, and u finds ü. In m*r*r* the stars take "ülle", "^jö" and
    // "g".
    const std::pair<const char*, const char*> cases[] = {{"MÜLLER*", "4"}, {"müller jörg", "4"},
                                                         {"сорок*", "5"},  {"*АННА", "5"},
                                                         {"m*r*r*", "4"},  {"muller*", "4"}};
    for (const auto& [typed, expected] : cases) {
        EXPECT_EQ(withName(typed), expected) << typed;
    }
}

TEST_F(Search, ANameIsFoundInEverySpelling) {
    add(4, "4", "MUELLER^JEAN PIERRE", "", "CT", "");
    add(5, "5", "Weiß^Zoë^Ida", "", "CT", "");
    add(6, "6", "", "", "CT", "");
    add(7, "7", "Michael^Noel", "", "CT", "");
    add(8, "8", "MARÍA ELENA^Rosa", "", "CT", "");
    // Umlauts also match their plain and two-letter spellings, ß matches ss, and hyphens, spaces
    // and apostrophes may be missing. The caret still separates the parts: weis^* wants a family
    // name that ends there, and *^*^ida* looks in the third part. A hyphen before the star does
    // not turn into a search for everything, and study 6, which has no name, is in no result.
    const std::pair<const char*, const char*> cases[] = {{"müller*", "4"},      {"MULLER^jean-pierre*", "4"},
                                                         {"müller jean*", "4"}, {"*^jeanpierre*", "4"},
                                                         {"weiss*", "5"},       {"weis^*", ""},
                                                         {"oneil*", "2"},       {"o’neil, ann*", ""},
                                                         {"müller p*", ""},     {"maria elena r*", "8"},
                                                         {"*^*^ida*", "5"},     {"*el*", "478"},
                                                         {"noe*", ""},          {"-*", ""},
                                                         {"*^noël*", "7"}};
    for (const auto& [typed, expected] : cases) {
        EXPECT_EQ(withName(typed), expected) << typed;
    }
}
