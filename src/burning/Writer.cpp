/*
 * Burns a folder: burn() asks the drive whether it can write, sets up a disc::DataFormat, has
 * buildImage() lay out the folder and hands the resulting stream to the format, whose steps go to
 * the caller's callback. The source files are opened once during the layout, so one that cannot be
 * opened ends the burn before write() is called.
 */
#include "burning/Writer.h"

#include <stdexcept>

#include "burning/Errors.h"
#include "burning/Log.h"
#include "burning/Medium.h"
#include "burning/image/FileSystemImage.h"

namespace Burning {

const char* const clientName = "Tessaro";

namespace {

/// Lays out the image of a folder. Throws with the name of an entry that cannot be read.
std::unique_ptr<ImageStream> buildImage(std::uint32_t fileSystems, const std::filesystem::path& sourceFolder,
                                        const std::u16string& volumeName) {
    FileSystemImage image(fileSystems, volumeName, clientName);
    std::error_code error;
    for (std::filesystem::directory_iterator entry(sourceFolder, error), end; !error && entry != end;
         entry.increment(error)) {
        // Both tests follow links, so a link to a file counts as a file, while a link to a folder
        // has to be excluded explicitly.
        if (entry->is_regular_file())
            image.addFile(entry->path());
        else if (entry->is_directory() && !entry->is_symlink())
            image.addTree(entry->path());
    }
    // An error ends the loop just as the last entry does. Without this check, part of a folder
    // would pass for the whole.
    if (error) throw std::filesystem::filesystem_error("directory_iterator", sourceFolder, error);
    return image.createResult();
}

}  // namespace

bool BurnOptions::addFileSystem(std::uint32_t fileSystem) {
    // Takes one flag per call: 3, ISO 9660 and Joliet together, is refused.
    if (fileSystem != FileSystemImage::Iso9660 && fileSystem != FileSystemImage::Joliet &&
        fileSystem != FileSystemImage::Udf)
        return false;
    m_fileSystems |= fileSystem;
    return true;
}

void BurnOptions::setBurnVerification(std::uint32_t level) {
    if (level <= std::uint32_t(disc::Verification::Full))
        m_verification = disc::Verification(level);
    else
        logger()->error(std::to_string(level) + " is not a valid burn verification mode.");
}

int percentOf(const WriteStatus& status) {
    if (status.stage < WriteStatus::Writing) return 0;
    if (status.stage > WriteStatus::Writing) return 100;
    const disc::WriteStep& step = status.step;
    // Nothing is written yet, or there is no total to divide by.
    if (step.lastWrittenLba == 0 || step.sectorCount == 0) return 0;
    // With startLba 1000, lastWrittenLba 1500 and sectorCount 2000 this gives 25.
    return int(double(step.lastWrittenLba - step.startLba) * 100 / step.sectorCount);
}

void Writer::burn(const BurnData& data, const BurnOptions& options, const Progress& progress) {
    logger()->info("Checking if current medium is supported");
    if (!Recorder(m_device).canWrite()) throw std::runtime_error("The current medium is not supported");

    disc::DataFormat format(m_device);
    // A refusal here is only logged, and the burn goes on.
    if (format.setForceClosed(options.finalize) != disc::succeeded)
        logger()->error(std::string("Unable to configure writer to ") +
                        (options.finalize ? "enable" : "disable") + " finalization");
    format.setVerification(options.verification());
    format.advise([&](const disc::WriteStep& step) {
        if (progress && !progress(WriteStatus(data.context, step))) format.cancelWrite();
    });

    logger()->info("Starting to create file system");
    const std::unique_ptr<ImageStream> image =
        buildImage(options.fileSystems(), data.sourceFolder, data.volumeName);
    logger()->info("File system created successfully");

    const disc::Code code = format.write(*image);
    // Has to come before the general check, which could not name the file.
    if (code == disc::sourceUnreadable) check(code, "'" + image->unreadableFile().string() + "': ");
    // A burn that was cancelled returns normally.
    if (code != disc::cancelled) check(code);
}

}  // namespace Burning
