#pragma once

#include "picture/DicomData.h"

/// Fills PatientDiffers: whether an image belongs to another patient than the study that was opened. Names
/// are compared normalised. Within the study itself a value that is missing on either side is no difference.
TPatientMixInfo ComparedWith(TPatientMixInfo reference, const DICOMdata& image);
