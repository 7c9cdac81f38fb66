#include "browser/studies/StudyColumns.h"

#include "ui/language/Language.h"

QStringList StudyGridTexts() {
    QStringList lines(StudyGridLines);
    const QStringList columns{"Modality",
                              "Status",
                              "Patient Name",
                              "Patient ID",
                              "Date of Birth",
                              "Study Date",
                              "Referring Physician",
                              "Study Description",
                              "Accession No.",
                              "Time",
                              "Sex",
                              "Registration Date",
                              "Institution",
                              "Images",
                              "Study UID",
                              "Local"};
    for (int i = 0; i < columns.size(); ++i) lines[i] = columns[i];
    lines[19] = "Delete message from server?";
    const QStringList headings{"Series Description", "Series No.", "Series Date", "Body Part",      "Images",
                               "Image Type",         "Image No.",  "Image Date",  "Slice Location", "Frames"};
    for (int i = 0; i < headings.size(); ++i) lines[gridSeriesHeadings + i] = headings[i];
    lines[32] = "from";
    return LocalizeLines("StudyBrowserForm", "StudyGrid", lines);
}
