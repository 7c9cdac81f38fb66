/*
 * Shows the worklist window twice, once with three made-up orders and once with no result. Both
 * pages hand their rows straight to ShowResults, so no server is asked.
 */
#include "Gallery.h"
#include "network/forms/WorklistBrowserForm.h"

static const GalleryPage found("worklist", [] {
    TArrStudyInfo rows;
    const char* const orders[][8] = {
        {"CT", "48211", "Lindqvist, Maren", "12/04/1961", "F", "31/12/2026", "A-20931",
         "CT thorax with contrast"},
        {"MR", "50377", "Horvat, Ivana", "03/09/1987", "F", "31/12/2026", "A-20934", "MR right knee"},
        {"DX", "11902", "Keller, Ruth", "27/11/1949", "F", "31/12/2026", "A-20940", "Pelvis, two views"}};
    for (const auto& [modality, id, name, born, sex, date, accession, description] : orders) {
        // The new row is filled in place; the reference is used within this round alone, since
        // adding another row may move the list.
        TStudyInfo& row = rows.emplace_back();
        row.Modalities = modality;
        row.PatientID = id;
        row.PatientName = name;
        row.PatientBD = born;
        row.PatientSex = sex;
        row.StudyDate = date;
        row.StudyTime = "101500";
        row.AccessionNumber = accession;
        row.StudyDescription = description;
        // The patient number ends the uid, as in ...3.1.2.48211, which keeps the three rows
        // distinct.
        row.StudyInstanceUID = QString("1.2.276.0.7230010.3.1.2.") + id;
    }
    auto* dialog = new TWorklistBrowserForm;
    dialog->ShowResults(rows);
    return dialog;
});

static const GalleryPage empty("worklist-empty", [] {
    auto* dialog = new TWorklistBrowserForm;
    dialog->ShowResults({});
    return dialog;
});
