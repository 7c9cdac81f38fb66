/*
 * Reads the reference date through TStudyInfo, so that reference and found studies follow the same
 * rules.
 */
#include "network/priors/PriorQueryParams.h"

#include "database/StudyInfo.h"

bool TPriorQueryParams::StudyDateToDateTime(QDateTime& ConvertedDate) const {
    TStudyInfo study;
    study.StudyDate = StudyDate;
    study.StudyTime = StudyTime;
    return study.ConvertStudyDateToDateTime(ConvertedDate);
}
