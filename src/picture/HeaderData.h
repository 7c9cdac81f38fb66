#pragma once

#include "picture/DicomData.h"

class TdcmHdrObj;

/// Fills the record with what the header says of one frame, counted from 1. Fields whose elements are missing
/// or no numbers keep what the caller set. Only reads the header: any thread.
void LoadHeaderData(const TdcmHdrObj& header, int frame, DICOMdata& record);

/// Replaces the record's shutters by those of an image or presentation state.
void ReadShutters(const TdcmHdrObj& header, DICOMdata& record);

/// Returns Pixel Spacing. When it is missing or equal to Imager Pixel Spacing, returns the latter: lengths
/// are then those at the detector.
TPixelSpacing ChoosePixelSpacing(const TPixelSpacing& pixelSpacing, const TPixelSpacing& imagerPixelSpacing);

/// Reads a spacing as the header has it: the distance between rows first.
TPixelSpacing ParsePixelSpacing(const QString& text, const QString& identifier);

/// The proportion that pixels are shown in: by their spacing, else by the pixel aspect ratio.
TPixelSpacing PixelShape(const DICOMdata& record);
