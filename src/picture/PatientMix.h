#pragma once

#include "picture/DicomData.h"

struct TStudyInfo;

/// Fills PatientDiffers: whether an image belongs to another patient than the study that was opened. Names
/// are compared normalised. Within the study itself a value that is missing on either side is no difference.
TPatientMixInfo ComparedWith(TPatientMixInfo reference, const DICOMdata& image);

/// Whether two studies are surely one patient's. The same ID alone does not prove it: two hospitals may have
/// given it.
bool IsSamePatient(const TStudyInfo& a, const TStudyInfo& b);
