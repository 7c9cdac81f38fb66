#pragma once

#include <QStringList>

/// Where the rows of the study list come from; also the order of the browser's pages.
enum class BrowserPage { Network, Database, Filesystem, Email };

/// Columns of the study table.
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

/// Texts of the study table, by their line in the language file: a column's caption has the column's number.
enum StudyGridLine {
    gridStudyUID = 14,
    gridLocal = 15,
    gridSeriesHeadings = 20,  ///< description, number, date, body part, images
    gridImageHeadings = 25,   ///< type, number, date, slice location, frames
    StudyGridLines = 33
};

/// All of them in the language in use.
QStringList StudyGridTexts();
