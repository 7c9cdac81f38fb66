#pragma once

#include <QList>

class TdcmHdrObj;
struct ModifiedElement;
struct TStudyInfo;

/// How many of name, ID and date of birth tell two patients apart. What one side lacks is no difference.
int PatientDifferences(const TStudyInfo& a, const TStudyInfo& b);

/// Whether an object without a name, ID or date of birth would take it from what is stored.
bool LeavesOutPatient(const TStudyInfo& object, const TStudyInfo& stored);

/// How many of them these values change in an object.
int PatientDifferences(const TdcmHdrObj& object, const QList<ModifiedElement>& values);
