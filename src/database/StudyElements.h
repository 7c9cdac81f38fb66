#pragma once

#include "core/Tags.h"
#include "database/StudyInfo.h"

class TdcmHdrObj;

/// Writes a row into a new object: the elements of patient and study, in DICOM's forms and in one character
/// set, to which the object's other texts are brought. Names must be as the study's images have them: not
/// every device writes "^". Call it first for new captures, curves, imported pictures and documents.
void WriteStudyElements(TdcmHdrObj& object, const TStudyInfo& study);

/// Whether an element speaks of the patient or the study: all objects of a study have the same value.
bool IsStudyElement(TTagArray tag);
