/*
 * Erasing takes the recorder as a job, reads what disc is in it and chooses a way by its kind.
 * Overwritable discs get zeros at both ends, a folder loses its image, and other erasable discs
 * are blanked by libburn while the listener hears the progress. The drive stays held until
 * eraseMedia() returns.
 */
#include "platform/disc/EraseFormat.h"

#include <libburn.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <vector>

#include "platform/disc/DataFormat.h"
#include "platform/disc/FileRecorder.h"
#include "platform/disc/Medium.h"

namespace disc {

namespace {

using Clock = std::chrono::steady_clock;
constexpr int blocksPerWrite = 16;  // every overwritable disc accepts this many
constexpr int erasedBlocks = 512;

// A missing image is no error here, and Medium counts such a folder as blank.
Code removeImage(const FileRecorder& folder) {
    std::error_code error;
    std::filesystem::remove(folder.imageFile(), error);
    return error ? codeOfErrno(error.value()) : succeeded;
}

Code writeZeros(burn::burn_drive* drive, int firstBlock) {
    std::vector<char> zeros(blocksPerWrite * blockSize);
    for (int block = firstBlock; block < firstBlock + erasedBlocks; block += blocksPerWrite) {
        // Only the last write of the range asks libburn to flush the drive's buffer.
        const bool isLast = block + blocksPerWrite >= firstBlock + erasedBlocks;
        if (burn::burn_random_access_write(drive, off_t(block) * blockSize, zeros.data(), off_t(zeros.size()),
                                           isLast) <= 0)
            return writeFailed;
    }
    return succeeded;
}

/// Overwrites both ends of a disc, where file systems have their anchors.
Code overwriteBothEnds(burn::burn_drive* drive) {
    int blocks = 0;
    if (burn::burn_get_read_capacity(drive, &blocks, 0) <= 0) return writeFailed;
    if (const Code code = writeZeros(drive, 0); code != succeeded) return code;
    // Rounded down to a whole write, so that the range never passes the end: of 1000 blocks, 488
    // becomes 480, and 480 to 991 are zeroed.
    const int last = (blocks - erasedBlocks) / blocksPerWrite * blocksPerWrite;
    return last > 0 ? writeZeros(drive, last) : succeeded;
}

}  // namespace

Code EraseFormat::eraseMedia() {
    const Clock::time_point start = Clock::now();
    const auto elapsed = [&] {
        return int(std::ceil(std::chrono::duration<double>(Clock::now() - start).count()));
    };
    const auto tell = [&](int expected) {
        if (m_listener) m_listener(elapsed(), std::max(expected, elapsed()));
    };

    const HeldDrive held(*m_recorder, HeldDrive::Use::Job);
    if (held.code() != succeeded) return held.code();
    Medium medium;
    // Goes through the drive held here; the other read() would take it as a question and could be
    // refused because of this very job.
    Code code = Medium::read(*m_recorder, held, medium);
    if (code != succeeded) return code;
    const auto* folder = dynamic_cast<const FileRecorder*>(m_recorder.get());
    if (medium.isOverwritable()) {
        if (!medium.isBlank) code = overwriteBothEnds(held.drive());
    } else if (!medium.isErasable()) {
        return mediumNotSupported;
    } else if (folder) {
        code = removeImage(*folder);
    } else if (!medium.isBlank) {
        constexpr int wholeDisc = 0x10000;  // the progress that libburn reports at the end
        held.start([&] { burn::burn_disc_erase(held.drive(), 1); });
        held.waitUntilIdle([&](const burn::burn_progress& progress) {
            // After 30 seconds at 16384 of 65536, 120 are expected. Zero progress is skipped, as
            // it would be the divisor.
            if (progress.sector > 0) tell(int(std::int64_t(elapsed()) * wholeDisc / progress.sector));
        });
        code = burn::burn_drive_wrote_well(held.drive()) ? succeeded : writeFailed;
    }
    // Done after a failure too, since the disc may be changed in part.
    Medium::forget(*m_recorder);
    if (code == succeeded) tell(0);
    return code;
}

}  // namespace disc
