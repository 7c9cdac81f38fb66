/*
 * Replaces files in one step, so that a reader finds either the old content or the complete new
 * one. A NewFile hands out a temporary name, the caller writes and closes that file, and finish
 * checks it and renames it over the target. saveDicomFile follows this path for DICOM files and
 * turns a failure into a condition that names the reason.
 */
#include "toolkit/NewFile.h"

#include <dcmtk/dcmdata/dcostrmf.h>
#include <dcmtk/dcmdata/dcwcache.h>

#include <filesystem>
#include <random>

#include "codec/FileStructure.h"
#include "toolkit/Texts.h"

NewFile::NewFile(const std::string& target) : m_target(target) {
    // For a target "a.dcm" and the random number 4711 the name is "a.dcm.4711.tmp". It lies in the
    // same folder because a rename cannot cross file systems.
    m_temporary = target + "." + std::to_string(std::random_device()()) + ".tmp";
}

NewFile::~NewFile() {
    std::error_code error;
    // After a successful finish nothing has this name any more, and the call does nothing. The
    // error code keeps the destructor from throwing.
    std::filesystem::remove(pathOf(m_temporary), error);
}

bool NewFile::finish(std::optional<std::uint64_t> size) {
    std::error_code error;
    if (size && (std::filesystem::file_size(pathOf(m_temporary), error) != *size || error)) return false;
    std::filesystem::rename(pathOf(m_temporary), pathOf(m_target), error);
    return !error;
}

namespace {

// Names a full disc as the reason; DCMTK reports only an interrupted stream.
OFCondition reasonOr(const OFCondition& result, const std::string& path) {
    // Runs while the incomplete temporary file still exists. Once that is removed its space is
    // free again, and a full disc would no longer show.
    std::error_code error;
    const std::filesystem::space_info space = std::filesystem::space(pathOf(path).parent_path(), error);
    // One mebibyte, 1048576 bytes: with no more than this left the disc counts as full.
    constexpr std::uintmax_t nothing = 1 << 20;
    if (error || space.available > nothing) return result;
    return OFCondition(OFM_dcmdata, 1004, OF_error, "The disc is full");
}

}  // namespace

OFCondition saveDicomFile(DcmFileFormat& file, const std::string& path, E_TransferSyntax syntax,
                          const SaveOptions& options) {
    NewFile target(path);
    std::uint64_t size = 0;
    {
        // The inner block closes the stream before the file is checked and renamed. Large values
        // of the data set may still be read from the old file at the target path, which stays in
        // place until then.
        DcmOutputFileStream stream(target.name().c_str());
        OFCondition result = stream.status();
        if (result.bad()) return reasonOr(result, path);
        DcmWriteCache cache;
        file.transferInit();
        result = file.write(stream, syntax, options.encodingType, &cache, options.groupLength,
                            options.padding, options.padLength, options.subPadLength, 0, EWM_updateMeta);
        file.transferEnd();
        if (result.bad()) return reasonOr(result, path);
        size = std::uint64_t(stream.tell());
    }
    // DCMTK reports success also when the last bytes found no room on the disc. It counts the bytes before
    // they are deflated, so a deflated file is checked by its structure.
    const bool isDeflated = DcmXfer(syntax).getStreamCompression() != ESC_none;
    const bool isComplete =
        isDeflated ? FileStructure::check(target.name()).isSound() && target.finish() : target.finish(size);
    if (isComplete) return EC_Normal;
    return reasonOr(OFCondition(OFM_dcmdata, 1002, OF_error, "The file could not be written completely"),
                    path);
}
