/*
 * Shows the windows for prior studies: the list of results, the same window during a search, the
 * editor of the rules and the dialog for a new rule. The first three get their rules from one
 * manager, which is filled on first use with a rule for MR and the data of a reference study. The
 * result page adds rows of its own, sorted by hand into relevant and other studies, so no search
 * runs.
 */
#include "Gallery.h"
#include "network/forms/PriorConfigurationForm.h"
#include "network/forms/PriorQueryForm.h"

namespace {

// Returns the same manager to each caller. It is static because the forms are built on it and are
// still in use after the function that made them has returned.
TPriorConfigManager& rules() {
    static TPriorConfigManager manager;
    // The rule is there from an earlier call, so it is not added a second time.
    if (manager.ConfigExists("MR")) return manager;
    const auto mr = std::make_shared<TPriorConfig>("MR");
    mr->FilterByModality = mr->AutoLoad = true;
    mr->EqualModalities = "CT";
    mr->SetMatchingTag(mtStudyDesc);
    mr->SetMatchExpression("LUMBAR\\LSPINE $> SPINE\\LWS $- CERVICAL\\THORACIC\nKNEE $> PATELLA");
    manager.AddConfig(mr);
    TPriorQueryParams params;
    params.PatientName = "Lindqvist, Maren";
    params.PatientID = "4711-0098";
    params.PatientBirthDate = "19681103";
    params.PatientSex = "F";
    params.Modality = "MR";
    params.BodyPart = "LSPINE";
    params.StudyDate = "20250514";
    params.StudyTime = "094100";
    params.StudyDescription = "Lumbar spine without contrast";
    // The reference study goes with the rule; makeForm fetches the rule again by its name to show
    // this information.
    mr->AssignQueryParams(params);
    return manager;
}

// Makes a row for the same patient each time, so the callers give only what differs between
// studies. Rows count as not local unless told otherwise.
TStudyInfo study(const char* modality, const char* description, const char* date, const char* time,
                 const char* accession, bool isLocal = false) {
    TStudyInfo row;
    row.PatientName = "Lindqvist, Maren";
    row.PatientID = "4711-0098";
    row.PatientBD = "19681103";
    row.PatientSex = "F";
    row.Modalities = modality;
    row.StudyDescription = description;
    row.StudyDate = date;
    row.StudyTime = time;
    // The accession number also serves as the study uid, so each row needs a number of its own.
    row.AccessionNumber = row.StudyInstanceUID = accession;
    row.Local = isLocal;
    return row;
}

// Common start of the two pages with the query window: the reference study is shown, the table not
// yet filled.
TPriorQueryForm* makeForm() {
    auto* form = new TPriorQueryForm(rules(), nullptr);
    form->UpdateReferenceInformation(rules().GetConfigurationFor("MR"));
    return form;
}

}  // namespace

static const GalleryPage found("priors", [] {
    TArrStudyInfo relevant{
        study("MR", "Lumbar spine, additional sagittal series", "14/05/2025", "100200", "A2505140037", true),
        study("MR", "Lumbar spine without contrast", "02/11/2024", "081500", "A2411020114", true),
        study("CT", "Lumbar spine", "19/06/2024", "174000", "A2406190208"),
        study("MR", "Lumbar spine, postoperative", "22/01/2024", "100500", "A2401220051"),
        study("MR", "Lumbar spine without contrast", "30/08/2023", "132200", "A2308300176")};
    // The last relevant row gets another birth date than the one study() gives to all rows,
    // 11/03/1968 against 19681103.
    relevant[4].PatientBD = "11/03/1968";
    TPriorQueryForm* form = makeForm();
    // The relevant rows, the other rows and the message of a failed connection go in together, so
    // the page shows results and an error side by side.
    form->FillTableWithData(
        relevant,
        {study("MR", "Right knee", "10/02/2024", "091000", "A2402100077", true),
         study("CT", "Thorax, abdomen with contrast", "02/09/2023", "114800", "A2309020133"),
         study("DX", "Chest PA and lateral", "02/09/2023", "105500", "A2309020127"),
         study("MG", "Screening mammography, both sides", "23/06/2021", "162000", "A2106230140")},
        "Main archive (ARCHIVE, 10.20.4.12:104): Connection refused");
    return form;
});

static const GalleryPage searching("priors-searching", [] {
    TPriorQueryForm* form = makeForm();
    form->ShowQueryInProgress();
    return form;
});

static const GalleryPage configuration("priors-configuration", [] {
    auto* form = new TPriorConfigurationForm(rules(), nullptr);
    // The name has to be that of the rule which rules() adds.
    form->SetConfig("MR");
    return form;
});

static const GalleryPage newConfiguration("priors-new", [] { return new TNewPriorConfigDialog(nullptr); });
