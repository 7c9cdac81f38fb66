#pragma once

#include "toolkit/Dataset.h"
#include "toolkit/tolvane_api.h"

class RawImageFile : public IDcmRawImageFile {
public:
    virtual ~RawImageFile() = default;

    bool Load(const char16_t* fileName) override { return m_object.LoadFile(fileName); }
    bool Save(const char16_t* fileName, std::uint16_t samplePerPixel,
              const char16_t* photometricInterpretation, std::uint16_t rows, std::uint16_t columns,
              std::uint16_t bitsAllocated, std::uint16_t bitsStored, std::uint16_t pixelRepresentation,
              std::uint16_t planarConfiguration, std::uint32_t sizePixelData, const void* pixelData) override;
    void Free() override { delete this; }

private:
    Dataset m_object;
};
