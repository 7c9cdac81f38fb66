#pragma once

#include <QStringList>

#include "database/StudyInfo.h"

class StudySortKeys;

/// The sources of the study list, in the order of the browser's pages.
enum class BrowserPage { Network, Database, Filesystem, Email };

/// Columns of the study table. Add a new one at the end, here and in StudyColumns.cpp, and its caption to the
/// language files.
enum StudyColumn {
    colModality,
    colStatus,
    colPatientName,
    colPatientID,
    colBirthDate,
    colStudyDate,
    colPhysician,
    colDescription,
    colAccession,
    colTime,
    colSex,
    colRegistration,
    colInstitution,
    colImages,
    StudyColumnCount
};

struct StudyColumnInfo {
    const char* name;     ///< its name in the settings and, as "StudyColumnNAME", in the language files
    const char* caption;  ///< the English text
    int width;
    QString (*text)(const TStudyInfo&);
    /// The key by which studies are sorted; null for the column's text.
    QString (*key)(const TStudyInfo&, StudySortKeys&) = nullptr;
};
const StudyColumnInfo& ColumnInfo(int column);

/// Texts of the study table, by their line in the language file: a column's caption has the column's number.
enum StudyGridLine {
    gridStudyUID = 14,
    gridLocal = 15,
    gridDeleteMessage = 19,   ///< a question of the window for mail
    gridSeriesHeadings = 20,  ///< 5 captions: description, number, date, body part, images
    gridImageHeadings = 25,   ///< 5 captions: type, number, date, slice location, frames
    gridFrom = 32,
    StudyGridLines
};

/// The texts of all StudyGridLines in the present language.
QStringList StudyGridTexts();
/// The captions of all columns. `grid`: StudyGridTexts.
QStringList StudyColumnCaptions(const QStringList& grid);
