#include "Server/DcmDatabase.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <array>
#include <stdexcept>

#include "ServerLib/TagValues.h"
#include "codec/CharacterSets.h"

namespace Server {

namespace {

const char* const moduleName = "Wendrel.dll";
const char* const exportName = "regimage";

struct Attribute {
    const char16_t* DcmRegistrationData::*entry;
    DcmTagKey tag;
};

const std::array attributes = {
    Attribute{&DcmRegistrationData::patientId, DCM_PatientID},
    Attribute{&DcmRegistrationData::patientName, DCM_PatientName},
    Attribute{&DcmRegistrationData::patientBirthDate, DCM_PatientBirthDate},
    Attribute{&DcmRegistrationData::patientSex, DCM_PatientSex},
    Attribute{&DcmRegistrationData::studyInstanceUid, DCM_StudyInstanceUID},
    Attribute{&DcmRegistrationData::studyDate, DCM_StudyDate},
    Attribute{&DcmRegistrationData::studyTime, DCM_StudyTime},
    Attribute{&DcmRegistrationData::referringPhysicianName, DCM_ReferringPhysicianName},
    Attribute{&DcmRegistrationData::accessionNumber, DCM_AccessionNumber},
    Attribute{&DcmRegistrationData::studyDescription, DCM_StudyDescription},
    Attribute{&DcmRegistrationData::institutionName, DCM_InstitutionName},
    Attribute{&DcmRegistrationData::seriesInstanceUid, DCM_SeriesInstanceUID},
    Attribute{&DcmRegistrationData::seriesNumber, DCM_SeriesNumber},
    Attribute{&DcmRegistrationData::modality, DCM_Modality},
    Attribute{&DcmRegistrationData::seriesDate, DCM_SeriesDate},
    Attribute{&DcmRegistrationData::seriesTime, DCM_SeriesTime},
    Attribute{&DcmRegistrationData::seriesDescription, DCM_SeriesDescription},
    Attribute{&DcmRegistrationData::patientPosition, DCM_PatientPosition},
    Attribute{&DcmRegistrationData::bodyPartExamined, DCM_BodyPartExamined},
    Attribute{&DcmRegistrationData::manufacturer, DCM_Manufacturer},
    Attribute{&DcmRegistrationData::frameOfReferenceUid, DCM_FrameOfReferenceUID},
    Attribute{&DcmRegistrationData::sopClassUid, DCM_SOPClassUID},
    Attribute{&DcmRegistrationData::sopInstanceUid, DCM_SOPInstanceUID},
    Attribute{&DcmRegistrationData::acquisitionNumber, DCM_AcquisitionNumber},
    Attribute{&DcmRegistrationData::instanceNumber, DCM_InstanceNumber},
    Attribute{&DcmRegistrationData::instanceCreationDate, DCM_InstanceCreationDate},
    Attribute{&DcmRegistrationData::instanceCreationTime, DCM_InstanceCreationTime},
    Attribute{&DcmRegistrationData::echoNumbers, DCM_EchoNumbers},
    Attribute{&DcmRegistrationData::numberOfFrames, DCM_NumberOfFrames},
    Attribute{&DcmRegistrationData::sliceLocation, DCM_SliceLocation},
    Attribute{&DcmRegistrationData::imageOrientationPatient, DCM_ImageOrientationPatient},
    Attribute{&DcmRegistrationData::imagePositionPatient, DCM_ImagePositionPatient},
    Attribute{&DcmRegistrationData::imageType, DCM_ImageType},
    Attribute{&DcmRegistrationData::echoTime, DCM_EchoTime},
    Attribute{&DcmRegistrationData::repetitionTime, DCM_RepetitionTime},
    Attribute{&DcmRegistrationData::diffusionBValue, DCM_DiffusionBValue},
    Attribute{&DcmRegistrationData::diffusionGradientOrientation, DCM_DiffusionGradientOrientation},
    Attribute{&DcmRegistrationData::temporalPositionIdentifier, DCM_TemporalPositionIdentifier},
    Attribute{&DcmRegistrationData::triggerTime, DCM_TriggerTime},
};
static_assert((attributes.size() + 3) * sizeof(const char16_t*) == sizeof(DcmRegistrationData));

}  // namespace

DcmDatabase::DcmDatabase() : m_module(moduleName), m_regimage(nullptr) {
    if (!m_module.load())
        throw std::runtime_error(std::string("failed to load ") + moduleName + " (" +
                                 m_module.errorString().toStdString() + ")");
    m_regimage = m_module.resolve<RegimageFunction>(exportName);
    if (!m_regimage)
        throw std::runtime_error(std::string("database function ") + exportName + " not found in " +
                                 moduleName);
}

void DcmDatabase::RegisterFile(DcmItem* dataset, const std::string& fileName,
                               const std::string& transferSyntaxUID, const std::string& callingAETitle) {
    if (!dataset) throw std::runtime_error("invalid dataset");
    if (fileName.empty()) throw std::runtime_error("invalid filename");

    const std::u16string file = CharacterSets::utf16(fileName);
    const std::u16string syntax = CharacterSets::utf16(transferSyntaxUID);
    const std::u16string caller = CharacterSets::utf16(callingAETitle);
    DcmRegistrationData data{};
    data.fileName = file.c_str();
    data.transferSyntaxUid = syntax.c_str();
    data.callingAeTitle = caller.c_str();
    std::array<std::u16string, attributes.size()> values;
    for (size_t i = 0; i < attributes.size(); ++i) {
        values[i] = GetTagValueW(dataset, attributes[i].tag);
        data.*attributes[i].entry = values[i].c_str();
    }

    std::lock_guard lock(m_mutex);
    if (!m_regimage(&data)) throw std::runtime_error("failed to register in database");
}

}  // namespace Server
