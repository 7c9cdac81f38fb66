#include "viewer/MeantStudy.h"

#include "dicom/DicomDates.h"
#include "dicom/Modalities.h"
#include "picture/PatientMix.h"
#include "picture/StudyCaption.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewerParts.h"

namespace {

constexpr int hour = 3600;

bool isOfSameDay(const TStudyInfo& a, const TStudyInfo& b) {
    return a.StudyDay() == b.StudyDay();
}

// Whether `other` is newer. Of one day's studies only those count that look alike and are more than an hour
// apart: nobody is asked between two hands that were X-rayed in one minute.
bool isNewer(const TStudyInfo& other, const TStudyInfo& study) {
    if (!isOfSameDay(other, study)) return study.StudyDay() && other.StudyDay() > study.StudyDay();
    const std::optional<QTime> time = study.StudyClock(), otherTime = other.StudyClock();
    return time && otherTime && time->secsTo(*otherTime) > hour &&
           other.StudyDescription == study.StudyDescription &&
           SortModalityList(other.Modalities) == SortModalityList(study.Modalities);
}

}  // namespace

QString AskForMeantStudy(const ViewerParts& parts) {
    const TStudyInfo study = parts.studies.Study(parts.studies.IndexOf(parts.placement.StudyBeingRead()));
    TStudyInfo newest = study;
    for (int index = 0; index < parts.studies.Count(); ++index)
        if (const TStudyInfo other = parts.studies.Study(index);
            IsSamePatient(other, study) && isNewer(other, study) &&
            other.GetStudyDateTime() > newest.GetStudyDateTime())
            newest = other;
    if (newest.StudyInstanceUID == study.StudyInstanceUID) return study.StudyInstanceUID;

    const bool isToday = isOfSameDay(newest, study);
    const auto when = [isToday](const TStudyInfo& one) {
        return isToday ? FormatDicomTime(one.StudyTime, "HH:mm") : FormatDicomDate(one.StudyDate);
    };
    const auto answer = ShowMessage(
        &parts.window,
        {.text = TNyLocalize::Localize("WhichStudy",
                                       "A newer study of this patient is open. Which one is meant?"),
         .details = GetStudyTabCaption(newest, isToday) + '\n' + GetStudyTabCaption(study, isToday),
         .type = QMessageBox::Question,
         .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
         .captions = {when(newest), when(study)},
         .needsChoice = true});  // the reader may have begun to type his report
    if (answer == QMessageBox::Cancel) return {};
    const QString meant = (answer == QMessageBox::Yes ? newest : study).StudyInstanceUID;
    return parts.studies.IndexOf(meant) < 0 ? QString() : meant;  // it may have been closed meanwhile
}
