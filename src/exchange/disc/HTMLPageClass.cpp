/*
 * Builds the web pages of a disc: an index, a page for each added study and series, and a manifest
 * of the objects. The pages grow in memory as lists of lines, and nothing reaches the disk before
 * Save. Calls must go from the outside in, patient, study, series, then pictures, because each
 * step writes into the study and series that were opened last. Opening the next one closes the one
 * before, and Save closes the last. When a project is extended, the entries of its index and its
 * manifest are read back first, and new ones are added behind them.
 */
#include "exchange/disc/HTMLPageClass.h"

#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <QStringEncoder>
#include <algorithm>
#include <cmath>

#include "core/Files.h"
#include "core/Texts.h"
#include "ui/language/Language.h"

namespace {

const QString indexFile = "INDEX.HTM", objectsFile = "IHE_PDI/OBJECTS.HTM";
// Lies in IHE_PDI beside the study pages, which name it as it is. The index needs "IHE_PDI/" in
// front and the series pages, one folder deeper, need "../".
const QString banner = "BANNER.JPG";
// The lines before and after the entries of an index. When a disc project is extended, the entries are found
// between these lines, whatever the language of their text.
const QString entriesBegin = "<tr><td><b>%1</b></td></tr></tbody></table>",
              entriesEnd = entriesBegin + "<br />";
// Stands before both marker lines of the index. Continue subtracts its number of lines to find
// where the entries end, so it has to stay a list with one element for each written line.
const QStringList tableHead = {R"(<table style="text-align: left; width: 100%; max-width: 987px;")",
                               R"(border="1" cellpadding="2" cellspacing="2">)", "<tbody>"};
const QStringList pageEnd = {"</body>", "</html>"};

QString text(const char* key, const char* english) {
    return TNyLocalize::Localize(key, english);
}

// Makes the words between <a> and </a> a link to `target`.
QString linked(QString text, const QString& target) {
    // Only the opening tag is replaced; the text brings its own closing tag. A text without <a>
    // comes back unchanged, with no link.
    return text.replace("<a>", QString(R"(<a href="%1">)").arg(target));
}

// `hasStyle` decides only about the font set on the body; the style sheet goes into every page.
// The lines of pageEnd close what is opened here, and Save adds them.
QStringList pageHead(const QString& title, bool hasStyle = true) {
    return {
        R"(<?xml version="1.0" encoding="ISO-8859-1"?>)",
        R"(<!DOCTYPE html PUBLIC "-//W3C//DTD XHTML 1.0 Transitional//EN" )"
        R"("http://www.w3.org/TR/xhtml1/DTD/xhtml1-transitional.dtd">)",
        QString(R"(<html xmlns="http://www.w3.org/1999/xhtml" xml:lang="%1" lang="%1">)")
            .arg(text("DiscLanguage", "en")),
        "<head>",
        "<title>" + title + "</title>",
        R"(<meta name="viewport" content="width=device-width, initial-scale=1" />)",
        R"(<style type="text/css">)"
        R"(body { margin: 2em auto; max-width: 62em; padding: 0 1em; font-family: sans-serif; line-height: 1.4 } )"
        R"(img { max-width: 100%; height: auto } p { overflow-wrap: anywhere } )"
        R"(table { border: 0; border-collapse: collapse } td { border: 0; padding: .3em .8em .3em 0 } )"
        R"(a { color: #1F5F99; text-decoration: none } a:hover { text-decoration: underline } font { color: inherit })"
        R"(</style>)",
        "</head>",
        hasStyle ? R"(<body style="font-family: Verdana, sans-serif; font-size:small">)" : "<body>"};
}

QString sizeAttributes(QSize size) {
    return QString(R"(width="%1" height="%2")").arg(size.width()).arg(size.height());
}

QSize scaledTo(int width, QSize size) {
    // Keeps the proportions: 512 x 384 scaled to a width of 300 gives 384 * 300 / 512 = 225. The
    // width of `size` must not be 0, so callers come here only when there is a picture.
    return {width, int(std::nearbyint(double(size.height()) * width / size.width()))};
}

QString bannerLine(const QString& path, QSize size, const QString& gap) {
    // All values are filled in by one call of arg, so a "%1" inside a path is not taken for a
    // placeholder.
    return QString(R"(<p><img src="%1" border="0"%2%3 alt="Banner Image" /></p>)")
        .arg(path, gap, sizeAttributes(size));
}

QStringList readPage(const QString& fileName) {
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly)) return {};
    // Removes the line ends that writePage sets, and drops empty lines. The positions that
    // Continue works with count only lines that have text.
    return DecodeFileText(file.readAll()).remove('\r').split('\n', Qt::SkipEmptyParts);
}

// Writes UTF-16 with a byte order mark. Browsers follow the mark, not the encoding named in the page.
void writePage(const QString& fileName, const QStringList& lines) {
    // Series pages lie in a folder of their study, which need not exist yet.
    QDir().mkpath(QFileInfo(fileName).path());
    QStringEncoder encoder(QStringConverter::Utf16LE, QStringConverter::Flag::WriteBom);
    WriteFile(fileName, encoder(lines.join("\r\n") + "\r\n"));
}

}  // namespace

THtmlPageClass::THtmlPageClass(const Disc& disc, const QString& root) : m_disc(disc) {
    if (!root.isEmpty()) Continue(root);
    // The manifest starts anew for a new project, and also when the former index or manifest could
    // not be read.
    if (m_objects.isEmpty()) m_objects = pageHead(text("DiscManifest", "Manifest of Importable Data"), false);
}

void THtmlPageClass::Continue(const QString& root) {
    const QStringList index = readPage(root + indexFile);
    // Compares only the parts before and after "%1", and returns the line's position or -1. The
    // end marker has an additional "<br />", so the search for the begin marker does not stop at
    // it.
    const auto find = [&index](const QString& line) {
        const QStringList parts = line.split("%1");
        const auto found = std::find_if(index.begin(), index.end(), [&parts](const QString& other) {
            return other.startsWith(parts[0]) && other.endsWith(parts[1]);
        });
        return found == index.end() ? -1 : found - index.begin();
    };
    const qsizetype begin = find(entriesBegin), end = find(entriesEnd);
    if (begin < 0 || end < begin + tableHead.size()) return;
    // The entries lie between the begin marker and the table head in front of the end marker. With
    // begin = 20, end = 29 and a table head of 3 lines, 29 - 3 - 20 - 1 = 5 lines are taken, from
    // 21 to 25.
    m_index = index.mid(begin + 1, end - tableHead.size() - begin - 1);
    // The closing lines are taken off, so that new objects are added inside the body; Save puts
    // them back.
    m_objects = readPage(root + objectsFile);
    while (!m_objects.isEmpty() && pageEnd.contains(m_objects.last())) m_objects.removeLast();
    static const QRegularExpression summary(
        R"(<p>\D+(\d+)\D+(\d+)\D+(\d+)\D+(\d+)[^<]+<a href="IHE_PDI/OBJECTS.HTM">)");
    const QRegularExpressionMatch counts = summary.match(index.mid(0, begin).join('\n'));
    for (int i = 0; i < int(m_counts.size()); ++i) m_counts[i] = counts.captured(i + 1).toInt();
}

void THtmlPageClass::AddPatient2Index(const QString& name, const QString& birthDate, bool isKnown) {
    FinishStudy();
    // Escaped once here, since PatientLines puts both values into every later study and series
    // page of this patient.
    m_patientName = name.toHtmlEscaped();
    m_birthDate = birthDate.toHtmlEscaped();
    // A patient who is already known gets a heading again but is not counted twice.
    m_counts[Patients] += !isKnown;
    QString line =
        "<p><b>" + text("DiscPatient", "Patient:") + R"( <font color="#000000" size="+1"> )" + m_patientName;
    if (!birthDate.isEmpty()) line += " (" + m_birthDate + ")";
    m_index << line + R"(</font><font color="#0000FF">)"
            << "</font></b></p>"
            << R"(<p><b><font color="#000000"><i>)" + text("DiscStudies", "Studies:") + "</i></font></b></p>";
    m_objects << "<p><b>" + text("DiscPatientNamed", "Patient with name") + " \"" + m_patientName + '"' +
                     (birthDate.isEmpty() ? QString()
                                          : ", " + text("DiscBorn", "date of birth") + ' ' + m_birthDate) +
                     "</b></p>";
}

QStringList THtmlPageClass::PatientLines() const {
    const QString birth = m_birthDate.isEmpty() ? QString() : "(" + m_birthDate + ")";
    return {"<p><b>" + text("DiscMedium", "Patient Medium") + "</b></p>",
            R"(<p><b><font color="#000000" size="+1">)" + m_patientName,
            birth + R"(</font><font color="#0000FF">)", "</font></b></p>"};
}

void THtmlPageClass::AddStudy2Index(const QString& date, const QString& modalities, const QString& study) {
    FinishStudy();
    m_study = study;
    // Begins with a space so that it can be put directly behind other text, and is empty without a
    // date.
    m_studyDate = date.isEmpty() ? QString() : ' ' + text("DiscFrom", "from") + ' ' + date.toHtmlEscaped();
    m_studyText = modalities.toHtmlEscaped() + m_studyDate;
    m_studyLine = m_index.size();
    ++m_counts[Studies];
    // Holds the place of the study's link. Its text names the modalities, which are known only
    // after the series have been added, so FinishStudy fills the line in at the position kept in
    // m_studyLine.
    m_index << QString();
    if (!date.isEmpty()) m_objects << "<p><u>" + m_studyDate + "</u></p>";

    QStringList& page = m_pages["IHE_PDI/" + study + ".HTM"];
    page = pageHead(text("DiscStudyPage", "Study Page"));
    page << bannerLine(banner, m_disc.banner, "  ") << PatientLines()
         << R"(<p><b><font color="#000000"><i>)" + text("DiscStudy", "Study:") + ' ' + m_studyText +
                "</i></font></b></p>";
}

// Ends the page of a series. Plans, structures and stored findings have no picture, and an empty page would
// look like a fault.
void THtmlPageClass::FinishSeries() {
    // An empty m_series means that no page is open, and m_object == 0 that AddImage2Series was not
    // called for this one.
    if (!m_series.isEmpty() && m_object == 0)
        m_pages["IHE_PDI/" + m_study + '/' + m_series + ".HTM"]
            << "<p>" + text("DiscNoPictures", "This series has no pictures. A DICOM viewer can read it.") +
                   "</p>";
    // Makes a second call harmless; FinishStudy and AddSeries2Study both call this without knowing
    // whether a series is open.
    m_series.clear();
}

void THtmlPageClass::FinishStudy() {
    FinishSeries();
    // A line of -1 means that no study is open, so this can be called repeatedly. For a study with
    // CT and SR objects the link begins with "CT/SR", followed by the date.
    if (m_studyLine >= 0)
        m_index[m_studyLine] =
            QString(R"(<p><font color="#0000FF" size="+1"><b><a href="IHE_PDI/%1.HTM">%2</a></b></font></p>)")
                .arg(m_study, m_modalities.join('/') + ' ' + m_studyDate);
    m_studyLine = -1;
    // Otherwise the next study would also show the modalities of this one.
    m_modalities.clear();
}

void THtmlPageClass::AddSeries2Study(const QString& series, const QString& preview, QSize size) {
    // Has to come before m_series and m_object are set, since it uses both to judge the former
    // series.
    FinishSeries();
    m_series = series;
    m_object = 0;
    ++m_counts[Series];
    // "SER00001" is shown as "00001". Links are relative to the page that holds them: from
    // IHE_PDI/S00001.HTM the series page is S00001/SER00001.HTM.
    const QString number = QString(series).remove("SER"), page = m_study + '/' + series + ".HTM";
    QStringList& study = m_pages["IHE_PDI/" + m_study + ".HTM"];
    study << QString(R"(<p><b><a href="%1">%2:</a></b></p>)").arg(page, number);
    if (!preview.isEmpty()) {
        const QString picture = m_study + '/' + series + '/' + preview;
        study << QString(R"(<p><a href="%1"><img src="%2" border="0" %3 alt="%2" /></a></p>)")
                     .arg(page, picture, sizeAttributes(scaledTo(150, size)));
    }
    m_objects << "<p>" +
                     text("DiscSeriesObjects", "SERIES %1, containing DICOM objects:").replace("%1", number) +
                     " </p>";

    QStringList& lines = m_pages["IHE_PDI/" + page];
    lines = pageHead(text("DiscStudyPage", "Study Page"));
    lines << bannerLine("../" + banner, m_disc.banner, " ") << PatientLines()
          << "<p><b><i>" + text("DiscStudy", "Study:") + ' ' + m_studyText
          << text("DiscSeries", "Series:") + ' ' + number + "</i></b></p>";
}

void THtmlPageClass::AddModalityToStudy(const QString& modality) {
    const QString escaped = modality.toUpper().toHtmlEscaped();
    // Each modality is kept once, in the order of its first appearance; "ct" and "CT" are the
    // same.
    if (!escaped.isEmpty() && !m_modalities.contains(escaped)) m_modalities << escaped;
}

void THtmlPageClass::AddImage2Series(const QString& file, QSize size, bool isReport) {
    // The series page lies beside the folder of its pictures, so the link starts with the series.
    // Pictures and reports share one numbering, which also tells FinishSeries that the page has
    // content.
    const QString link = m_series + '/' + file, number = QString::number(++m_object);
    QStringList& page = m_pages["IHE_PDI/" + m_study + '/' + m_series + ".HTM"];
    page << QString(R"(<p><b><a href="%1"><font color="#0000FF">%2</font></a></b></p>)")
                .arg(link, (!isReport               ? text("DiscImage", "Image")
                            : file.endsWith(".PDF") ? text("DiscDocument", "Click here to read DOCUMENT")
                                                    : text("DiscReport", "Click here to read REPORT")) +
                               ' ' + number);
    // A report gets only its link. A picture is shown 300 pixels wide and leads to the file
    // itself.
    if (!isReport)
        page << QString(R"(<p><a href="%1"><img src="%1" border="0" %2 alt="%1" /></a></p>)")
                    .arg(link, sizeAttributes(scaledTo(300, size)));
}

void THtmlPageClass::AddObject(const QString& path) {
    ++m_counts[Objects];
    AddNonImageObjectToRefObj(path);
}

// Lists a path without raising the number of objects in the index; AddObject does both.
void THtmlPageClass::AddNonImageObjectToRefObj(const QString& path) {
    m_objects << "<p><i>" + path + "</i></p>";
}

QStringList THtmlPageClass::IndexHead() const {
    // Called by Save and not earlier, because the summary shows the final counts.
    QStringList head = pageHead(text("DiscIndex", "CD Index"));
    head << bannerLine("IHE_PDI/" + banner, m_disc.banner, " ")
         << (m_disc.institution.isEmpty()
                 ? QString()
                 : "<h3>" + text("DiscPrivacy", "Institution/Privacy") + "</h3><p>" +
                       text("DiscMadeBy", "This medium was created by:") + ' ' + m_disc.institution + "</p>")
         << "<h3>" + text("DiscInformation", "Information") + "</h3><p>" +
                text("DiscSimple", "This is a simple presentation of the media content.") + "</p>";
    // Targets are relative to the disc's root, where the index lies.
    const auto paragraph = [&head](const QString& words, const QString& target) {
        head << "<p>" + linked(words, target) + "</p>";
    };
    // The viewer gets no link: a browser would only save a copy of the program, which does not run.
    if (m_disc.hasViewer)
        head << "<p>" +
                    text("DiscViewer",
                         "The program Pellam in the root folder of this medium is a DICOM viewer. It shows "
                         "more than these pages.") +
                    (m_disc.isForWindows
                         ? QString()
                         : ' ' + text("DiscViewerSystem", "It runs on computers with Linux.")) +
                    "</p>";
    if (m_disc.hasManual)
        paragraph(text("DiscManual", "User instructions in PDF format are available <a>here</a>."),
                  "MANUAL.PDF");
    paragraph(
        text("DiscSummary",
             "This medium contains data of %1 patient(s) in %2 studie(s) of %3 series with %4 referenced "
             "object(s). For a detailed list about all referenced objects click <a>here</a>.")
            .arg(m_counts[Patients])
            .arg(m_counts[Studies])
            .arg(m_counts[Series])
            .arg(m_counts[Objects]),
        objectsFile);
    // The begin marker must be the last line of the head, because Continue takes everything behind
    // it as entries.
    return head << tableHead << entriesBegin.arg(text("DiscBegin", "Begin of Patient Media Content"));
}

QStringList THtmlPageClass::IndexEnd() const {
    // The table head and the end marker have to follow the entries directly; text put before them
    // would be read back as an entry when the project is extended.
    QStringList end = tableHead;
    end << entriesEnd.arg(text("DiscEnd", "End of Content"));
    if (m_disc.hasReadme)
        end << "<h3>" + text("DiscReadme", "README File") + "</h3>"
            << "<p>" +
                   linked(text("DiscTechnical",
                               "For technical details about this medium, system requirements and contact "
                               "information, click <a>here</a>."),
                          "README.TXT") +
                   "</p>";
    return end
           << "<h3>" + text("DiscDisclaimer", "Disclaimer") + "</h3>"
           << "<p>" +
                  text(
                      "DiscDemonstration",
                      "The data is for demonstration purpose only and not intended for diagnostic imaging.") +
                  "</p>"
           << pageEnd;
}

void THtmlPageClass::Save(const QString& root) {
    // Without this the last study would keep its empty line in the index, and a last series
    // without pictures would get no note.
    FinishStudy();
    // Holds only studies added by this object. The pages of former studies are not read back, so
    // they are not written here either.
    for (auto page = m_pages.cbegin(); page != m_pages.cend(); ++page)
        writePage(root + page.key(), *page + pageEnd);
    // The end is added to a copy, so the lists in memory stay open for further entries.
    writePage(root + objectsFile, m_objects + pageEnd);
    writePage(root + indexFile, IndexHead() + m_index + IndexEnd());
}
