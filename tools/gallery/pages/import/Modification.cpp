// Gallery pages: correcting studies.
#include "Gallery.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/ImportFileToDatabase.h"
#include "import/DcmSCObj.h"
#include "import/ModifyDcmForm.h"

namespace {

// Puts a study into the archive and returns its record: two series with one small grey image each,
// made as DICOM files and then imported. The uid is the stem of all the others.
TStudyInfo exampleStudy(const QString& uid, const char* description) {
    TStudyInfo study;
    study.PatientName = "Lindqvist, Maren";
    study.PatientID = "4711-0098";
    study.PatientBD = "19681103";
    study.PatientSex = "F";
    study.StudyDate = "20250514";
    study.StudyTime = "094107";
    study.StudyDescription = description;
    study.PhysiciansName = "Berg, Thomas";
    study.InstitutionName = "Northgate Hospital";
    study.AccessionNumber = "A2505140037";
    study.StudyInstanceUID = uid;
    // The archive has to be open before the import below and before make asks it for the series.
    Archive::Instance().Open();
    QImage picture(64, 64, QImage::Format_RGB32);
    picture.fill(Qt::darkGray);
    const QString file = TConfig::GetInstance()->GetInfo()->TempDir() + "example.dcm";
    for (int series = 1; series <= 2; ++series) {
        const QString seriesUid = uid + '.' + QString::number(series);
        // For series 2 the uid of the series ends in .2 and that of its image in .2.1. Both rounds
        // write to the same file, so each image is imported before the next one replaces it.
        CreateDcmImage(picture, SC_24bit, study,
                       {seriesUid, seriesUid + ".1", series, 1, "Neck arterial 1.0"}, file);
        ImportFileToDatabase(file, false);
    }
    return study;
}

QWidget* make(int series, bool merge) {
    const TStudyInfo study = exampleStudy("1.2.276.0.7230010.3.1.2.9804", "Lumbar spine without contrast");
    auto* form = new TModifyDcmForm;
    form->LoadStudy(study);
    // With 0 the form has the study alone; 1 and 2 take that many series from the front of what
    // the archive returns.
    if (series > 0) form->LoadSeries(Archive::Instance().SeriesOf(study.StudyInstanceUID).mid(0, series));
    // The target has a study uid of its own, so it is stored as a second study beside the one
    // being corrected.
    if (merge) form->SetTargetStudyForMerge(exampleStudy("1.2.276.0.7230010.3.1.2.9811", "Thorax, abdomen"));
    return form;
}

}  // namespace

static const GalleryPage study("modify", [] { return make(0, false); });
static const GalleryPage oneSeries("modify-series", [] { return make(1, false); });
static const GalleryPage twoSeries("modify-two-series", [] { return make(2, false); });
static const GalleryPage merge("modify-merge", [] { return make(2, true); });
