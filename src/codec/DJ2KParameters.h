#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dccodec.h>
#include <dcmtk/dcmdata/dcpixel.h>
#include <dcmtk/dcmjpeg/djutils.h>

/// How the registered JPEG 2000 codecs of this process work.
class DJ2KCodecParameter : public DcmCodecParameter {
public:
    /// For decoding. planarConfiguration: 2 gives colours by pixel, 3 by plane, any other value as the image
    /// says.
    DJ2KCodecParameter(E_UIDCreation uidCreation, Uint32 planarConfiguration, bool ignoreOffsetTable);
    /// For encoding. fragmentSize in kilobytes; 0 gives one fragment for each frame.
    DJ2KCodecParameter(bool preferCookedEncoding, Uint32 fragmentSize, bool createOffsetTable,
                       E_UIDCreation uidCreation, bool convertToSC);

    DcmCodecParameter* clone() const override { return new DJ2KCodecParameter(*this); }
    const char* className() const override { return "DJ2KCodecParameter"; }

    Uint32 fragmentSize = 0;
    bool createOffsetTable = true;
    bool preferCookedEncoding = true;
    E_UIDCreation uidCreation;
    bool convertToSC = false;
    Uint32 planarConfiguration = 1;
    bool ignoreOffsetTable = false;
};

/// How strongly an image is compressed.
class DJ2KRepresentationParameter : public DcmRepresentationParameter {
public:
    explicit DJ2KRepresentationParameter(Uint32 compressionRatio = 10) : m_ratio(compressionRatio) {}

    DcmRepresentationParameter* clone() const override { return new DJ2KRepresentationParameter(*this); }
    const char* className() const override { return "DJ2KRepresentationParameter"; }
    OFBool operator==(const DcmRepresentationParameter& other) const override;

    Uint32 compressionRatio() const { return m_ratio; }

private:
    Uint32 m_ratio;
};
