#pragma once

#include "dicom/Vec3.h"

/// The position of a plane along its normal, in mm. It grows to the patient's right, back and head, as on
/// devices, also for planes that are seen from the other side. So one place has one number in all series.
double SlicePositionOf(const Vec3& row, const Vec3& column, const Vec3& position);
