/*
 * Writes a block source onto a blank disc through libburn and reads parts or all of it back.
 * DataFormat holds the settings and the cancel flag, and each write() makes a Run with its own
 * feed, clock and progress. The Run checks the medium, formats it if needed, lets libburn pull the
 * blocks from the feed, and then compares the disc with the feed's checksums. libburn works in the
 * background while the calling thread polls it and reports steps. The cancel flag is the one thing
 * here meant to be changed from another thread meanwhile.
 */
#include "platform/disc/DataFormat.h"

#include <libburn.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <set>
#include <thread>

#include "platform/disc/DiscFeed.h"
#include "platform/disc/FileRecorder.h"
#include "platform/disc/Medium.h"

namespace disc {

namespace {

using Clock = std::chrono::steady_clock;
// The drive is polled far more often than progress is reported, so a cancel or the end of writing
// is noticed within about 20 ms.
constexpr std::chrono::milliseconds timeBetweenLooks(20), timeBetweenSteps(500), timeOfSilence(1000);
constexpr std::uint32_t piecesCheckedQuickly = 64;

// A deleter with the libburn function as template argument: it has no state, so the pointers below
// need no deleter object at run time.
template <auto free>
struct Freeing {
    template <class T>
    void operator()(T* object) const {
        // This is the template parameter, not free() of the C library.
        free(object);
    }
};
using BurnDisc = std::unique_ptr<burn::burn_disc, Freeing<burn::burn_disc_free>>;
using BurnSession = std::unique_ptr<burn::burn_session, Freeing<burn::burn_session_free>>;
using BurnTrack = std::unique_ptr<burn::burn_track, Freeing<burn::burn_track_free>>;
using BurnSource = std::unique_ptr<burn::burn_source, Freeing<burn::burn_source_free>>;
using BurnOptions = std::unique_ptr<burn::burn_write_opts, Freeing<burn::burn_write_opts_free>>;

// Several phases of libburn share one action. The lead-in is shown as CalibratingPower because
// WriteStep has no action for it, and a status not listed counts as preparation of the hardware.
WriteStep::Action actionOf(burn::burn_drive_status status) {
    switch (status) {
        case burn::BURN_DRIVE_FORMATTING:
            return WriteStep::FormattingMedia;
        case burn::BURN_DRIVE_WRITING:
        case burn::BURN_DRIVE_WRITING_PREGAP:
            return WriteStep::WritingData;
        case burn::BURN_DRIVE_WRITING_LEADIN:
            return WriteStep::CalibratingPower;
        case burn::BURN_DRIVE_WRITING_LEADOUT:
        case burn::BURN_DRIVE_CLOSING_TRACK:
        case burn::BURN_DRIVE_CLOSING_SESSION:
            return WriteStep::Finalization;
        default:
            return WriteStep::InitializingHardware;
    }
}

/// The pieces that are read back. For a quick check: those that list the files, the end, and some from all
/// over the disc.
std::set<std::uint32_t> piecesToCheck(Verification level, std::uint32_t leadingBlocks, std::uint32_t pieces) {
    std::set<std::uint32_t> chosen;
    // The division rounds up, so a piece that holds only a few leading blocks is checked too. For
    // a full check this covers each piece, and the loops below add nothing new.
    const std::uint32_t leading = level == Verification::Full
                                      ? pieces
                                      : (leadingBlocks + DiscFeed::pieceBlocks - 1) / DiscFeed::pieceBlocks;
    for (std::uint32_t piece = 0; piece < std::min(leading, pieces); ++piece) chosen.insert(piece);
    // The last two pieces; std::min keeps the subtraction from wrapping below zero when there is
    // only one.
    for (std::uint32_t piece = pieces - std::min(pieces, 2u); piece < pieces; ++piece) chosen.insert(piece);
    // Spreads the samples evenly: of 1000 pieces it takes 0, 15, 31 and so on up to 984. With 64
    // pieces or fewer the steps are at most one, so even a quick check reads them all. The 64-bit
    // counter keeps the product from overflowing.
    for (std::uint64_t i = 0; i < piecesCheckedQuickly; ++i)
        chosen.insert(std::uint32_t(i * pieces / piecesCheckedQuickly));
    return chosen;
}

}  // namespace

/// Writes one disc: looks at it first, and checks its content at the end.
class DataFormat::Run {
public:
    Run(DataFormat& format, BlockSource& source) : m_format(format), m_source(source), m_feed(source) {
        m_step.sectorCount = int(source.blocks());
    }

    Code run() {
        tell(WriteStep::ValidatingMedia);
        Code code = burnDisc();
        // Done after a failure as well, since a formatting or a writing that broke off has changed
        // the disc too.
        Medium::forget(*m_format.m_recorder);
        if (code == succeeded && m_format.m_verification != Verification::None) code = verify();
        // A cancel makes the steps fail in their own ways, for example with writeFailed, so the
        // flag outranks their code.
        if (m_format.m_isCancelled) return cancelled;
        if (code == succeeded) tell(WriteStep::Completed);
        // Looks again, because the cancel may have come while the listener was told of the
        // completion.
        return m_format.m_isCancelled ? cancelled : code;
    }

private:
    Code burnDisc() {
        const HeldDrive held(*m_format.m_recorder, HeldDrive::Use::Job);
        if (held.code() != succeeded) return held.code();
        Medium medium;
        if (const Code code = Medium::read(*m_format.m_recorder, held, medium); code != succeeded)
            return code;
        // From here to the removal of an old image the disc is only looked at, so a refusal leaves
        // it as it was. A source that fills the free sectors exactly still fits.
        if (!medium.isWritable()) return mediumNotSupported;
        if (!medium.isBlank) return notBlank;
        if (m_source.blocks() > medium.freeSectors) return dataTooLarge;
        // libburn would leave the end of a longer old image behind the new one.
        if (const auto* folder = dynamic_cast<const FileRecorder*>(m_format.m_recorder.get())) {
            std::error_code error;
            // An image that does not exist is no error: remove() then leaves `error` clear.
            std::filesystem::remove(folder->imageFile(), error);
            if (error) return codeOfErrno(error.value());
        }
        if (medium.isUnformatted && !medium.isFormattedByWriting())
            if (const Code code = formatDisc(held); code != succeeded) return code;
        // formatDisc() does not look at the flag, so a cancel during formatting takes effect here,
        // before the first block is written.
        return m_format.m_isCancelled ? cancelled : writeTrack(held, medium);
    }

    Code formatDisc(const HeldDrive& held) {
        burn::burn_drive* const drive = held.drive();
        constexpr int defaultSize = 3 << 1, withoutCertification = 1 << 6;
        held.start([&] { burn::burn_disc_format(drive, 0, defaultSize | withoutCertification); });
        // Reported at once; the steps from the callback below are thinned out by tellSometimes().
        tell(WriteStep::FormattingMedia);
        held.waitUntilIdle([this](const burn::burn_progress& progress) {
            tellSometimes(WriteStep::FormattingMedia, progress.sector, progress.sectors);
        });
        if (!burn::burn_drive_wrote_well(drive)) return writeFailed;
        // libburn's knowledge of the medium dates from before the formatting. It has to look
        // again, or the write would be prepared for an unformatted disc.
        return burn::burn_drive_re_assess(drive, 0) > 0 ? succeeded : writeFailed;
    }

    Code writeTrack(const HeldDrive& held, const Medium& medium) {
        burn::burn_drive* const drive = held.drive();
        // The owners free these objects on each way out, in reverse order. libburn counts
        // references to sessions, tracks and sources, so freeing one here gives up only this
        // function's share.
        const BurnDisc disc(burn::burn_disc_create());
        const BurnSession session(burn::burn_session_create());
        const BurnTrack track(burn::burn_track_create());
        const BurnSource feed(m_feed.start());
        const BurnOptions options(burn::burn_write_opts_new(drive));
        if (!disc || !session || !track || !feed || !options) return writeFailed;
        burn::burn_disc_add_session(disc.get(), session.get(), BURN_POS_END);
        burn::burn_track_define_data(track.get(), 0, 0, 0, BURN_MODE1);
        burn::burn_session_add_track(session.get(), track.get(), BURN_POS_END);
        if (burn::burn_track_set_source(track.get(), feed.get()) != burn::BURN_SOURCE_OK) return writeFailed;

        burn::burn_write_opts_set_underrun_proof(options.get(), 1);
        // The disc stays open only when the caller wants it and the medium allows it; in all other
        // cases it is closed.
        burn::burn_write_opts_set_multi(options.get(), !m_format.m_isForceClosed && medium.canStayOpen);
        char reasons[BURN_REASONS_LEN];
        // libburn picks a write type that suits this drive, medium and job; BURN_WRITE_NONE means
        // that there is none.
        if (burn::burn_write_opts_auto_write_type(options.get(), disc.get(), reasons, 0) ==
            burn::BURN_WRITE_NONE)
            return mediumNotSupported;
        held.start([&] { burn::burn_disc_write(options.get(), disc.get()); });
        waitForWriting(drive);
        // The feed's code comes first because it names the cause: a source that fails also spoils
        // the writing, which alone would be reported as writeFailed.
        if (m_feed.code() != succeeded) return m_feed.code();
        return burn::burn_drive_wrote_well(drive) ? succeeded : writeFailed;
    }

    /// Returns when libburn's writing thread has ended.
    void waitForWriting(burn::burn_drive* drive) {
        burn::burn_progress progress{};
        Clock::time_point lastSign = Clock::now();
        while (!m_feed.isThreadOver()) {
            const burn::burn_drive_status status = burn::burn_drive_get_status(drive, &progress);
            // Any status but idle is a sign of life. The drive may still look idle just after the
            // start, so the wait is given up only after a full second of idleness in which no
            // block was asked for.
            if (status != burn::BURN_DRIVE_IDLE) lastSign = Clock::now();
            // libburn has refused the job, or failed before the first block.
            if (!m_feed.isAsked() && Clock::now() - lastSign > timeOfSilence) return;
            // libburn takes a cancel only while the drive writes, so this is repeated until it has stopped.
            if (m_format.m_isCancelled || m_feed.code() != succeeded) {
                // Reached after a failure of the feed too, since the rest of the disc would be
                // worthless.
                m_feed.stop();
                burn::burn_drive_cancel(drive);
            }
            m_step.lastReadLba = int(m_feed.blocksRead());
            m_step.bufferTotal = int(progress.buffer_capacity);
            m_step.bufferFree = int(progress.buffer_available);
            m_step.bufferUsed = m_step.bufferTotal - m_step.bufferFree;
            // In other phases the sector need not be one that was written, so the last value is
            // kept.
            if (status == burn::BURN_DRIVE_WRITING) m_step.lastWrittenLba = progress.sector;
            if (status != burn::BURN_DRIVE_IDLE)
                tellSometimes(actionOf(status), progress.sector, progress.sectors);
            std::this_thread::sleep_for(timeBetweenLooks);
        }
    }

    Code verify() {
        // There is one checksum per piece, so their number is the number of pieces. The source's
        // blocks are not read a second time.
        const std::vector<std::uint64_t>& expected = m_feed.checksums();
        const std::set<std::uint32_t> pieces =
            piecesToCheck(m_format.m_verification, m_source.leadingBlocks(), std::uint32_t(expected.size()));
        tell(WriteStep::Verifying);
        // Takes the drive anew, so that it reads the disc and not what it remembers of the writing.
        const HeldDrive held(*m_format.m_recorder, HeldDrive::Use::Job);
        if (held.code() != succeeded) return held.code();
        std::vector<std::byte> data(DiscFeed::pieceBlocks * blockSize);
        std::size_t done = 0;
        // The set is sorted and free of duplicates, so the drive reads forwards and each piece
        // once.
        for (std::uint32_t piece : pieces) {
            if (m_format.m_isCancelled) return cancelled;
            const std::uint32_t start = piece * DiscFeed::pieceBlocks;
            // The last piece may be shorter, and its checksum covers just its own bytes. If pieces
            // had 16 blocks and the source 40, piece 2 would start at block 32 and have 8 blocks,
            // or 16384 bytes.
            const std::size_t size =
                std::size_t(std::min(DiscFeed::pieceBlocks, m_source.blocks() - start)) * blockSize;
            off_t count = 0;
            // A piece that cannot be read and one with other content get the same answer.
            if (burn::burn_read_data(held.drive(), off_t(start) * blockSize,
                                     reinterpret_cast<char*>(data.data()), off_t(size), &count, 0) <= 0 ||
                checksumOf(data.data(), size) != expected[piece])
                return verificationFailed;
            tellSometimes(WriteStep::Verifying, int(++done), int(pieces.size()));
        }
        return succeeded;
    }

    void tellSometimes(WriteStep::Action action, int done, int of) {
        // A new action passes at once, the same action only after half a second.
        if (action == m_step.action && Clock::now() - m_lastStep < timeBetweenSteps) return;
        if (action != m_step.action) m_actionStart = Clock::now();
        const std::chrono::duration<double> spent = Clock::now() - m_actionStart;
        // Assumes that the rest goes on at the average pace so far: 60 seconds for 1000 of 4000
        // sectors leave 60 * 3000 / 1000 = 180. It is 0 while nothing is done or the total is
        // unknown, which also avoids a division by zero.
        m_step.remaining = done > 0 && of > done ? int(spent.count() * (of - done) / done) : 0;
        tell(action);
    }

    void tell(WriteStep::Action action) {
        m_lastStep = Clock::now();
        m_step.action = action;
        m_step.elapsed = int(std::chrono::duration_cast<std::chrono::seconds>(m_lastStep - m_start).count());
        m_step.total = m_step.elapsed + m_step.remaining;
        // The flag is read before each report, so a cancelled run falls silent.
        if (m_format.m_listener && !m_format.m_isCancelled) m_format.m_listener(m_step);
    }

    DataFormat& m_format;
    BlockSource& m_source;
    DiscFeed m_feed;
    // Kept from report to report: a field that a step does not set still shows its last value.
    WriteStep m_step;
    // Must stay above the next line, whose members start with its value.
    const Clock::time_point m_start = Clock::now();
    Clock::time_point m_actionStart = m_start, m_lastStep = m_start;
};

Code DataFormat::setForceClosed(bool isClosed) {
    // Stored even when the answer below is an error. That does no harm to a disc that cannot stay
    // open, as writeTrack() looks at the medium itself and closes it.
    m_isForceClosed = isClosed;
    if (isClosed) return succeeded;
    Medium medium;
    if (const Code code = Medium::read(*m_recorder, medium); code != succeeded) return code;
    return medium.canStayOpen ? succeeded : cannotStayOpen;
}

Code DataFormat::write(BlockSource& source) {
    // Forgets an earlier cancel, so only one that arrives after this point stops the write.
    m_isCancelled = false;
    return Run(*this, source).run();
}

}  // namespace disc
