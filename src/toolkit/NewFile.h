#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <optional>
#include <string>

/// New content for a file: written under a name of its own in the same folder, and moved into place when
/// complete. Until then, and after a failure, the old file stays as it was.
class NewFile {
public:
    explicit NewFile(const std::string& target);  ///< UTF-8
    ~NewFile();                                   ///< removes what was not moved into place
    NewFile(const NewFile&) = delete;
    NewFile& operator=(const NewFile&) = delete;

    const std::string& name() const { return m_temporary; }
    /// Moves the new file into place. False when it does not have the given size, or cannot be moved.
    bool finish(std::optional<std::uint64_t> size = std::nullopt);

private:
    std::string m_target, m_temporary;
};

struct SaveOptions {
    E_EncodingType encodingType = EET_ExplicitLength;
    E_GrpLenEncoding groupLength = EGL_recalcGL;
    E_PaddingEncoding padding = EPD_noChange;
    Uint32 padLength = 0, subPadLength = 0;
};

/// Writes a DICOM file and brings its meta information up to date. The pixels must already be in this syntax.
OFCondition saveDicomFile(DcmFileFormat& file, const std::string& path, E_TransferSyntax syntax,
                          const SaveOptions& options = {});
