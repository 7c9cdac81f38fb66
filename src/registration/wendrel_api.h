#pragma once

#include <cstdint>

/// The border of the module Wendrel, which enters stored files in the study database. Needs neither Qt nor
/// DCMTK.

/// A stored file and what its header says: zero-ended UTF-16 texts, none null, valid during the call only.
/// A missing value is the empty text; several values are joined by "\".
struct DcmRegistrationData {
    const char16_t* fileName;
    const char16_t* transferSyntaxUid;
    const char16_t* callingAeTitle;
    const char16_t* patientId;
    const char16_t* patientName;
    const char16_t* patientBirthDate;
    const char16_t* patientSex;
    const char16_t* studyInstanceUid;
    const char16_t* studyDate;
    const char16_t* studyTime;
    const char16_t* referringPhysicianName;
    const char16_t* accessionNumber;
    const char16_t* studyDescription;
    const char16_t* institutionName;
    const char16_t* seriesInstanceUid;
    const char16_t* seriesNumber;
    const char16_t* modality;
    const char16_t* seriesDate;
    const char16_t* seriesTime;
    const char16_t* seriesDescription;
    const char16_t* patientPosition;
    const char16_t* bodyPartExamined;
    const char16_t* manufacturer;
    const char16_t* frameOfReferenceUid;
    const char16_t* sopClassUid;
    const char16_t* sopInstanceUid;
    const char16_t* acquisitionNumber;
    const char16_t* instanceNumber;
    const char16_t* instanceCreationDate;
    const char16_t* instanceCreationTime;
    const char16_t* echoNumbers;
    const char16_t* numberOfFrames;
    const char16_t* sliceLocation;
    const char16_t* imageOrientationPatient;
    const char16_t* imagePositionPatient;
    const char16_t* imageType;
    const char16_t* echoTime;
    const char16_t* repetitionTime;
    const char16_t* diffusionBValue;
    const char16_t* diffusionGradientOrientation;
    const char16_t* temporalPositionIdentifier;
    const char16_t* triggerTime;
};
static_assert(sizeof(DcmRegistrationData) == 42 * sizeof(void*));

/// Enters the file in the study database and tells the running viewers, without waiting for them. 1: the file
/// stands in the database, now or from before; 0: nothing was changed, the reason is in the system log. May
/// be called from changing threads, one at a time, and repeated without harm.
using RegimageFunction = std::uint8_t (*)(const DcmRegistrationData*);

extern "C" std::uint8_t regimage(const DcmRegistrationData* data);
