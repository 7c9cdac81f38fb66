/*
 * Builds the HTML pages of a patient disc in a temporary folder, then reads them back as text and
 * compares the markup. A page object is filled from the outside in, patient, study, series and
 * then pictures and objects, and nothing is checked until Save has written the pages. Two tests go
 * on with a folder that already holds pages by giving its path to the constructor, so there the
 * pages on disc carry the state from one page object to the next.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>

#include "core/Files.h"
#include "core/Texts.h"
#include "exchange/disc/HTMLPageClass.h"

namespace {

class Pages : public testing::Test {
protected:
    // A page that is missing fails the test through EXPECT_TRUE, since gtest's ASSERT macros
    // cannot be used in a function that returns a value. The text is then empty.
    QString Text(const QString& page) const {
        QFile file(root + page);
        EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << qPrintable(page);
        return DecodeFileText(file.readAll());
    }
    // The order matters: calls after the first name no patient or study, so they belong to what
    // was added before. It leaves one series with two objects, which the totals in the tests count
    // on.
    static void AddStudy(THtmlPageClass& pages, const QString& name, const QString& folder) {
        pages.AddPatient2Index(name, "");
        pages.AddStudy2Index("31/01/2024", "CT/SR", folder);
        pages.AddSeries2Study("SER00001", "I00001.JPG", {512, 256});
        pages.AddModalityToStudy("ct");
        pages.AddModalityToStudy("SR");
        pages.AddImage2Series("I00001.JPG", {512, 256}, false);
        pages.AddImage2Series("I00002.HTM", {200, 200}, true);
        for (const char* object : {"I00001", "I00002"})
            pages.AddObject("DICOM/" + folder + "/SER00001/" + object);
    }

    // Must stand before root, because members are initialised in the order of their declaration
    // and root asks for this path.
    const QTemporaryDir folder;
    const QString root = folder.path() + '/';
};

}  // namespace

TEST_F(Pages, NamesAndDatesCannotBecomeMarkup) {
    THtmlPageClass pages({.institution = "<b>Northgate</b>"});
    pages.AddPatient2Index("<script>x</script>", "1 < 2");
    pages.AddStudy2Index("<i>", "<hr>", "S00001");
    pages.AddModalityToStudy("<hr>");
    pages.AddSeries2Study("SER00001", "", {});
    pages.Save(root);
    for (const char* page :
         {"INDEX.HTM", "IHE_PDI/OBJECTS.HTM", "IHE_PDI/S00001.HTM", "IHE_PDI/S00001/SER00001.HTM"}) {
        const QString text = Text(page);
        EXPECT_TRUE(text.contains("&lt;script&gt;x&lt;/script&gt;")) << page;
        // The date is looked for as "from <i>", because the pages use <i> in markup of their own.
        EXPECT_FALSE(text.contains("<script>") || text.contains("from <i>") || text.contains("<hr>")) << page;
    }
    // The institution is markup given by the caller and keeps its tags, unlike the patient's and
    // the study's texts.
    EXPECT_TRUE(Text("INDEX.HTM").contains("created by: <b>Northgate</b></p>"));
}

TEST_F(Pages, LinksNameTheFilesAsTheyAre) {
    THtmlPageClass pages({.hasViewer = true});
    AddStudy(pages, "Doe, John", "S00001");
    pages.Save(root);
    // Links are relative to the page they stand on: IHE_PDI/S00001.HTM from the root,
    // S00001/SER00001.HTM from within IHE_PDI, SER00001/I00001.JPG from within the study's folder.
    EXPECT_TRUE(Text("INDEX.HTM").contains(R"(<a href="IHE_PDI/S00001.HTM">CT/SR  from 31/01/2024</a>)"));
    EXPECT_TRUE(Text("INDEX.HTM").contains("Pellam in the root folder"));
    EXPECT_FALSE(Text("INDEX.HTM").contains(R"(href="Pellam)")) << "browsers save programs";
    EXPECT_FALSE(Text("INDEX.HTM").contains("MANUAL.PDF")) << "it is not on this disc";
    const QString study = Text("IHE_PDI/S00001.HTM");
    // The picture of 512 x 256 is shown 150 wide, so its height is 256 * 150 / 512 = 75. The
    // series page doubles both.
    EXPECT_TRUE(study.contains(
        R"(<a href="S00001/SER00001.HTM"><img src="S00001/SER00001/I00001.JPG" border="0" width="150" height="75")"));
    const QString series = Text("IHE_PDI/S00001/SER00001.HTM");
    EXPECT_TRUE(series.contains(R"(<img src="SER00001/I00001.JPG" border="0" width="300" height="150")"));
    EXPECT_TRUE(series.contains(
        R"(<a href="SER00001/I00002.HTM"><font color="#0000FF">Click here to read REPORT 2<)"));
    EXPECT_TRUE(Text("IHE_PDI/OBJECTS.HTM").contains("<p><i>DICOM/S00001/SER00001/I00002</i></p>"));
}

TEST_F(Pages, DocumentsAreNamedAndMissingFactsLeftOut) {
    THtmlPageClass pages({});
    AddStudy(pages, "Doe, John", "S00001");
    // Differs from the report in AddStudy by its number and ending, so the ending has to choose
    // the word. As the third entry of the series it is number 3.
    pages.AddImage2Series("I00003.PDF", {200, 200}, true);
    pages.AddSeries2Study("SER00002", "", {});
    pages.Save(root);
    EXPECT_TRUE(Text("IHE_PDI/S00001/SER00001.HTM").contains("read DOCUMENT 3<"));
    EXPECT_FALSE(Text("IHE_PDI/S00001/SER00001.HTM").contains("has no pictures"));
    EXPECT_TRUE(Text("IHE_PDI/S00001/SER00002.HTM").contains("has no pictures"));
    EXPECT_FALSE(Text("INDEX.HTM").contains("created by"));
    EXPECT_FALSE(Text("IHE_PDI/OBJECTS.HTM").contains("date of birth"));
}

TEST_F(Pages, AnExtendedProjectKeepsItsEntriesAndAddsItsNumbers) {
    for (int run = 1; run <= 3; ++run) {
        // The first run gets no folder and starts afresh; the later ones get root and must take
        // over what is there.
        THtmlPageClass pages({}, run > 1 ? root : QString());
        AddStudy(pages, QString("Patient %1").arg(run), QString("S0000%1").arg(run));
        pages.Save(root);
    }
    const QString index = Text("INDEX.HTM"), objects = Text("IHE_PDI/OBJECTS.HTM");
    for (const QString& text : {index, objects}) {
        for (int run = 1; run <= 3; ++run) EXPECT_EQ(text.count(QString("Patient %1").arg(run)), 1);
        EXPECT_EQ(text.count("<html"), 1);
        EXPECT_EQ(text.count("</html>"), 1);
    }
    // Three runs with two objects each make six.
    EXPECT_TRUE(
        index.contains("data of 3 patient(s) in 3 studie(s) of 3 series with 6 referenced object(s)"));
}

TEST_F(Pages, ADiscThatWasBegunInAnotherLanguageKeepsItsEntries) {
    THtmlPageClass first({});
    AddStudy(first, "Patient 1", "S00001");
    first.Save(root);
    QString index = Text("INDEX.HTM");
    // Replaces the English phrases around the entries, so the second page object cannot find the
    // old entries or totals by them.
    index.replace("Begin of Patient Media Content", "Beginn der Patientendaten")
        .replace("End of Content", "Ende der Patientendaten")
        .replace("This medium contains data of", "Diese CD hat Daten von");
    WriteFile(root + "INDEX.HTM", index.toUtf8());
    THtmlPageClass second({}, root);
    AddStudy(second, "Patient 2", "S00002");
    second.Save(root);
    EXPECT_EQ(Text("INDEX.HTM").count("Patient 1"), 1);
    EXPECT_TRUE(
        Text("INDEX.HTM").contains("data of 2 patient(s) in 2 studie(s) of 2 series with 4 referenced"));
}
