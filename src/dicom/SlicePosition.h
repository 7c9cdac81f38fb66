#pragma once

#include "dicom/Vec3.h"

/// Where a plane lies along its normal, in mm. Devices count to the patient's right, back and head; so do
/// planes here that are seen from the other side, so that one place has one number in all series.
double SlicePositionOf(const Vec3& row, const Vec3& column, const Vec3& position);
