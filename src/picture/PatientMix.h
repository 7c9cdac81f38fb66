#pragma once

#include "picture/DicomData.h"

/// Fills PatientDiffers: whether an image belongs to another patient than the study that was opened. Names
/// are compared normalised; an image of the study itself never differs.
TPatientMixInfo ComparedWith(TPatientMixInfo reference, const DICOMdata& image);
