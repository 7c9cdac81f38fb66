// The study browser with a few studies, on each of its pages.
#include "Gallery.h"
#include "browser/BrowserPages.h"
#include "browser/StudyBrowserForm.h"
#include "browser/files/FolderPage.h"
#include "browser/studies/PatientTable.h"
#include "browser/studies/StudyTableModel.h"

namespace {

// Each row has nine fields divided by "|". The last one holds flags: "l" for locked, "r" for read,
// "p" for PresState, so "rp" sets the last two. A row without flags still needs its closing "|",
// or values[8] would not exist.
TArrStudyInfo Studies() {
    const QStringList rows{
        "MR|Lindqvist, Maren|4711-0098|03/11/1968|14/05/2025|Lumbar spine without contrast|094107|97|r",
        "CT|Okafor, Daniel|3390-1174|22/07/1981|14/05/2025|Thorax, abdomen with contrast|091255|612|l",
        "DX|Weber, Annelie|5102-7730|17/02/2009|14/05/2025|Left wrist, two views|085820|2|",
        "MR\\PR|Ricci, Giovanni|3870-5562|03/02/1950|12/05/2025|Lumbar spine, postoperative|145102|132|rp",
        "US|Kowalska, Zofia|7450-2239|16/07/1990|12/05/2025|Thyroid|112654|12|lr"};
    TArrStudyInfo studies;
    for (const QString& row : rows) {
        const QStringList values = row.split('|');
        TStudyInfo study;
        // The number of studies so far makes the UID unique: the rows get 1.2.0 to 1.2.4.
        study.StudyInstanceUID = "1.2." + QString::number(studies.size());
        study.Modalities = values[0];
        study.PatientName = values[1];
        study.PatientID = values[2];
        study.PatientBD = values[3];
        study.StudyDate = values[4];
        study.StudyDescription = values[5];
        study.StudyTime = values[6];
        study.NumberOfFiles = values[7];
        study.Locked = values[8].contains('l');
        study.Read = values[8].contains('r');
        study.PresState = values[8].contains('p');
        studies.append(study);
    }
    return studies;
}

// The order matters: the list must have its studies before one can be ticked, and the patient
// table takes its studies from the list. The ticked UID, 1.2.1, belongs to the second row, the CT
// study.
QWidget* MakeBrowser(BrowserPage page) {
    auto* form = new TStudyBrowserForm;
    form->Parts().pages->AllowMail();
    form->Parts().pages->ShowPage(page);
    const TArrStudyInfo studies = Studies();
    form->Parts().list->SetStudies(SharedStudies(studies.begin(), studies.end()));
    form->Parts().list->TickStudy("1.2.1", true);
    form->Parts().patients->SetStudies(form->Parts().list->AllStudies());
    form->resize(1700, 800);
    return form;
}

}  // namespace

static const GalleryPage database("browser", [] { return MakeBrowser(BrowserPage::Database); });
static const GalleryPage network("browser-network", [] { return MakeBrowser(BrowserPage::Network); });
