/*
 * Keeps caption, width, cell text and sort key of the study columns in one table and builds the
 * localized texts from it. A row's position is the column's number: ColumnInfo indexes with it,
 * and StudyGridTexts puts the caption on the line of that number. StudyColumnCaptions takes the
 * captions back from there, so it needs the lines of StudyGridTexts.
 */
#include "browser/studies/StudyColumns.h"

#include "browser/studies/StudySort.h"
#include "dicom/DicomDates.h"
#include "ui/language/Language.h"

namespace {

// The columns in the order of StudyColumn. StudyTableModel adds marks and numbers of files.
const StudyColumnInfo columns[] = {
    {"Modality", "Modality", 102, [](const TStudyInfo& study) { return study.Modalities; }},
    {"Status", "Status", 76, [](const TStudyInfo&) { return QString(); }},
    {"PatientName", "Patient Name", 156, [](const TStudyInfo& study) { return study.PatientName; }},
    {"PatientID", "Patient ID", 88, [](const TStudyInfo& study) { return study.PatientID; }},
    {"BirthDate", "Date of Birth", 91, [](const TStudyInfo& study) { return study.PatientBD; },
     [](const TStudyInfo& study, StudySortKeys& keys) { return keys.DateKey(study.PatientBD); }},
    {"StudyDate", "Study Date", 88, [](const TStudyInfo& study) { return study.StudyDate; },
     [](const TStudyInfo& study, StudySortKeys& keys) {
         const QString date = keys.DateKey(study.StudyDate);
         // A blank sorts before the digits, so studies without a readable date come first, ordered
         // by time. Without it, a time such as 143000 would be compared with dates such as
         // 20240115.
         return (date.isEmpty() ? QStringLiteral(" ") : date) + study.StudyTime;
     }},
    {"Physician", "Referring Physician", 130, [](const TStudyInfo& study) { return study.PhysiciansName; }},
    {"Description", "Study Description", 176, [](const TStudyInfo& study) { return study.StudyDescription; }},
    {"Accession", "Accession No.", 103, [](const TStudyInfo& study) { return study.AccessionNumber; }},
    {"Time", "Time", 65, [](const TStudyInfo& study) { return FormatDicomTime(study.StudyTime, "HH:mm:ss"); },
     [](const TStudyInfo& study, StudySortKeys&) { return study.StudyTime; }},
    {"Sex", "Sex", 40, [](const TStudyInfo& study) { return study.PatientSex; }},
    {"Registration", "Registration Date", 123, [](const TStudyInfo& study) { return study.RegistrationDate; },
     [](const TStudyInfo& study, StudySortKeys& keys) { return keys.DateKey(study.RegistrationDate); }},
    {"Institution", "Institution", 126, [](const TStudyInfo& study) { return study.InstitutionName; }},
    {"Images", "Images", 66, [](const TStudyInfo& study) { return study.NumberOfFiles; },
     [](const TStudyInfo& study, StudySortKeys&) {
         // Keys are compared as texts, where "9" would follow "12"; padded they are 0000000009 and
         // 0000000012. A text that is no number counts as 0.
         return QString::number(study.NumberOfFiles.toInt()).rightJustified(10, '0');
     }},
};
// Compares only the counts; a row in the wrong place still compiles.
static_assert(std::size(columns) == StudyColumnCount);

}  // namespace

// There is no range check: `column` must lie between 0 and StudyColumnCount - 1.
const StudyColumnInfo& ColumnInfo(int column) {
    return columns[column];
}

QStringList StudyColumnCaptions(const QStringList& grid) {
    // These captions have numbered lines in the language file.
    QStringList captions = grid.first(gridStudyUID);
    // Lines from gridStudyUID on hold other texts, so a column numbered 14 or higher finds its
    // caption by name. With 14 columns the loop has nothing to do.
    for (int column = gridStudyUID; column < StudyColumnCount; ++column)
        captions << TNyLocalize::Localize(QLatin1String("StudyColumn") + columns[column].name,
                                          columns[column].caption);
    return captions;
}

QStringList StudyGridTexts() {
    QStringList lines(StudyGridLines);
    for (int column = 0; column < gridStudyUID; ++column) lines[column] = columns[column].caption;
    lines[gridStudyUID] = "Study UID";
    lines[gridLocal] = "Local";
    lines[gridDeleteMessage] = "Delete message from server?";
    const QStringList headings{"Series Description", "Series No.", "Series Date", "Body Part",      "Images",
                               "Image Type",         "Image No.",  "Image Date",  "Slice Location", "Frames"};
    for (int i = 0; i < headings.size(); ++i) lines[gridSeriesHeadings + i] = headings[i];
    lines[gridFrom] = "from";
    return LocalizeLines("StudyBrowserForm", "StudyGrid", lines);
}
