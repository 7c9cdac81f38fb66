#include "toolkit/RawImageFile.h"

#include "codec/Codecs.h"
#include "toolkit/NewFile.h"
#include "toolkit/Texts.h"
#include "toolkit/UniqueIdentifiers.h"

namespace {

// Adds the elements that a Secondary Capture needs besides its picture.
void putHeader(DcmDataset& dataset) {
    const std::pair<DcmTagKey, const char*> fixed[] = {
        {DCM_SOPClassUID, UID_SecondaryCaptureImageStorage},
        {DCM_ImageType, "DERIVED\\SECONDARY"},
        {DCM_Modality, "OT"},
        {DCM_ConversionType, "WSD"},
        {DCM_SeriesNumber, "1"},
        {DCM_InstanceNumber, "1"},
    };
    for (const auto& [tag, value] : fixed) dataset.putAndInsertString(tag, value);
    for (const DcmTagKey& tag : {DCM_PatientName, DCM_PatientID, DCM_PatientBirthDate, DCM_PatientSex,
                                 DCM_StudyDate, DCM_StudyTime, DCM_StudyID, DCM_AccessionNumber,
                                 DCM_ReferringPhysicianName, DCM_Laterality, DCM_PatientOrientation})
        dataset.insertEmptyElement(tag);
    for (const DcmTagKey& tag : {DCM_SOPInstanceUID, DCM_StudyInstanceUID, DCM_SeriesInstanceUID})
        dataset.putAndInsertString(tag, UniqueIdentifiers::make().c_str());
}

}  // namespace

bool RawImageFile::Save(const char16_t* fileName, std::uint16_t samplePerPixel,
                        const char16_t* photometricInterpretation, std::uint16_t rows, std::uint16_t columns,
                        std::uint16_t bitsAllocated, std::uint16_t bitsStored,
                        std::uint16_t pixelRepresentation, std::uint16_t planarConfiguration,
                        std::uint32_t sizePixelData, const void* pixelData) {
    try {
        DcmFileFormat file;
        DcmDataset& dataset = *file.getDataset();
        putHeader(dataset);
        dataset.putAndInsertUint16(DCM_SamplesPerPixel, samplePerPixel);
        dataset.putAndInsertString(DCM_PhotometricInterpretation,
                                   fromCaller(photometricInterpretation).c_str());
        if (samplePerPixel > 1) dataset.putAndInsertUint16(DCM_PlanarConfiguration, planarConfiguration);
        dataset.putAndInsertUint16(DCM_Rows, rows);
        dataset.putAndInsertUint16(DCM_Columns, columns);
        dataset.putAndInsertUint16(DCM_BitsAllocated, bitsAllocated);
        dataset.putAndInsertUint16(DCM_BitsStored, bitsStored);
        dataset.putAndInsertUint16(DCM_HighBit, std::uint16_t(bitsStored - 1));
        dataset.putAndInsertUint16(DCM_PixelRepresentation, pixelRepresentation);
        const auto layout = FrameLayout::check(Codecs::readFrameHeader(dataset));
        if (!layout || !pixelData || sizePixelData < layout->frameBytes()) return false;

        const auto* bytes = static_cast<const Uint8*>(pixelData);
        const OFCondition result =
            bitsAllocated > 8 ? dataset.putAndInsertUint16Array(
                                    DCM_PixelData, reinterpret_cast<const Uint16*>(bytes), sizePixelData / 2)
                              : dataset.putAndInsertUint8Array(DCM_PixelData, bytes, sizePixelData);
        return result.good() && saveDicomFile(file, fromCaller(fileName), EXS_LittleEndianExplicit).good();
    } catch (const std::exception&) {
        return false;
    }
}
