#pragma once

#include "database/StudyInfo.h"
#include "registration/wendrel_api.h"

/// A record of the storage server as a row of the study list: one series with one image.
TStudyInfo studyOf(const DcmStoredObject& object);
