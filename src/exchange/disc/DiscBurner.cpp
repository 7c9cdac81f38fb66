/*
 * Runs the burning library in a pool of one thread and reports back through signals. Drives holds
 * the library and its handles: Find() loads it and opens the master, Choose() opens a recorder,
 * and Read() and Burn() work with that recorder. DiscBurner's methods queue these calls, and the
 * tasks share ownership of Drives. Library failures become Error in Call(); Read() and Choose()
 * log them, while those of Find() and Burn() travel on to the signals.
 */
#include "exchange/disc/DiscBurner.h"

#include <QDateTime>
#include <QPointer>

#include "core/Background.h"
#include "core/Logger.h"
#include "exchange/disc/BurningLibrary.h"

namespace {

constexpr char logSource[] = "Burn Library";

void log(const QString& text, TLogLevel level = LOG_DEBUG) {
    TLogger::getInstance()->Log(level, logSource, text);
}

// Levels 0, 1 and 2 map to the table's entries; a higher number is logged as debug output instead
// of reading past the table.
void logLine(std::uint32_t level, const char* text) {
    static constexpr TLogLevel levels[] = {LOG_BASIC, LOG_WARNING, LOG_ERROR};
    log(QString::fromUtf8(text), level < std::size(levels) ? levels[level] : LOG_DEBUG);
}

/// The disc's name. It has the time in it, so that two discs of one day differ.
QString volumeName() {
    return "DCM_" + QDateTime::currentDateTime().toString("yyMMddHHmmss");
}

}  // namespace

/// The burning library and its open handles. Call Find() first, which loads the library.
class DiscBurner::Drives {
public:
    // The handles go first, while the library is still loaded. m_library is null when Find() has
    // not loaded it, and then there are no handles either.
    ~Drives() {
        if (!m_library) return;
        m_library->recorder_destruct(m_recorder);
        m_library->master_destruct(m_master);
        m_library->setLogCallback(nullptr);
    }

    QStringList Find() {
        log("Initializing burn library");
        // A second search reuses the library and the master. If loading throws, m_library stays
        // null and the next search tries again.
        if (!m_library) {
            m_library = std::make_unique<TBurningLibrary>();
            m_library->setLogCallback(logLine);
        }
        if (!m_master) m_master = Call(m_library->master_construct);
        QStringList drives;
        const bool isSupported = Call(m_library->is_supported_environment, m_master);
        log(QString("Environment supported: ") + (isSupported ? "True" : "False"));
        const int count = isSupported ? Call(m_library->getRecorderCount, m_master) : 0;
        log("Number of recorders: " + QString::number(count));
        for (int index = 0; index < count; ++index) {
            // A recorder that fails is logged and skipped, so the others are still found. Errors
            // before this loop leave Find() and count as a failed search.
            try {
                AddDrive(index, drives);
            } catch (const Error& e) {
                log(e.Message(), LOG_ERROR);
            }
        }
        return drives;
    }

    void Choose(const QString& drive) {
        if (!m_master) return;
        // The member is cleared before the new recorder is opened. If opening fails it stays null:
        // Read() then reports no disc, and Burn() throws.
        m_library->recorder_destruct(std::exchange(m_recorder, nullptr));
        try {
            m_recorder = Call(m_library->recorder_construct_fromDriveLetter, m_master, qUtf8Printable(drive));
        } catch (const Error& e) {
            log("Failed to construct recorder from drive letter (" + drive + "): " + e.Message(), LOG_ERROR);
        }
    }

    DiscMedium Read() {
        DiscMedium medium;
        if (!m_recorder) return medium;
        // Declared outside the try block so that the medium is also released after an error. The
        // early return below comes before it is opened.
        embrix::EmbrixMedium* handle = nullptr;
        try {
            medium.isPresent = Call(m_library->hasMedium, m_recorder);
            log(medium.isPresent ? "Current recorder has a medium" : "Current recorder has no medium");
            if (!medium.isPresent) return medium;
            handle = Call(m_library->medium_construct, m_recorder);
            medium.type = Take(Call(m_library->mediaTypeName, handle));
            medium.isWritable = Call(m_library->mediumIsBlank, handle);
            log(medium.isWritable ? "Current medium is writable" : "Current medium is not writable");
            medium.totalSectors = quint32(Call(m_library->totalSectors, handle));
            medium.freeSectors = quint32(Call(m_library->freeSectors, handle));
            log("Free sectors on medium: " + QString::number(medium.freeSectors));
        } catch (const Error& e) {
            log(e.Message(), LOG_ERROR);
            // The error may have come after the disc was found blank. A disc that was read halfway
            // must not count as writable.
            medium.isWritable = false;
        }
        m_library->medium_destruct(handle);
        return medium;
    }

    /// Writes the folder onto the disc. `tell` gets percent and stage, and returns false to stop the burn.
    /// Throws Error.
    void Burn(const QString& folder, bool isChecked, const std::function<bool(int, int)>& tell) {
        constexpr std::uint32_t iso9660 = 1;
        if (!m_recorder) throw Error("No valid recorder");
        embrix::EmbrixWriter* writer = Call(m_library->writer_construct, m_recorder);
        // The library carries the address of "tell" as a plain number and hands it to the callback
        // below. The object belongs to the caller and outlives this call.
        embrix::EmbrixBurnData* data = m_library->burnData_construct(reinterpret_cast<std::uintptr_t>(&tell),
                                                                     folder.toStdU16String().c_str(),
                                                                     volumeName().toStdU16String().c_str());
        embrix::EmbrixBurnOptions* options = m_library->burnOptions_construct(true);
        m_library->addFileSystem(options, iso9660);  // import stations read nothing else
        m_library->setBurnVerification(options, isChecked);
        // Runs when burn throws as well, so the writer, data and options are released on both ways
        // out.
        const auto end = qScopeGuard([&] {
            m_library->burnOption_destruct(options);
            m_library->burnData_destruct(data);
            m_library->writer_destruct(writer);
        });
        // The callback captures nothing, since the library takes a plain function; it finds "tell"
        // again through the context number.
        Call(m_library->burn, writer, data, options,
             [](std::uint64_t context, std::int32_t percent, std::int32_t stage) -> embrix::EmbrixBool {
                 const auto& tell = *reinterpret_cast<const std::function<bool(int, int)>*>(context);
                 return tell(percent, stage);
             });
    }

private:
    // The recorder is opened just to ask what it can do and for its letter. Choose() opens the
    // wanted one again by that letter.
    void AddDrive(int index, QStringList& drives) {
        embrix::EmbrixRecorder* recorder =
            Call(m_library->recorder_construct_fromIndex, m_master, std::uint32_t(index));
        const auto end = qScopeGuard([&] { m_library->recorder_destruct(recorder); });
        if (Call(m_library->canWrite, recorder))
            drives << Take(Call(m_library->getDriveLetter, recorder));
        else
            log("Recorder does not support writing. Ignoring recorder");
    }

    /// Calls a function of the library. Throws Error with the library's text when the function reports a
    /// failure in its last argument.
    template <class Result, class... Parameters, class... Arguments>
    Result Call(Result (*function)(Parameters...), Arguments&&... arguments) {
        // Appended as the last argument to the caller's own. It stays null on success.
        embrix::EmbrixError* error = nullptr;
        const Result result = function(std::forward<Arguments>(arguments)..., &error);
        if (!error) return result;
        // The text is fetched before the error object it belongs to is destroyed.
        const QString text = Take(m_library->errorMessage(error));
        m_library->error_destruct(error);
        throw Error(text);
    }

    // Copies a UTF-8 text of the library and gives the buffer back through the library's own
    // function.
    QString Take(char* text) {
        const QString taken = QString::fromUtf8(text);
        m_library->freeString(text);
        return taken;
    }

    std::unique_ptr<TBurningLibrary> m_library;
    embrix::EmbrixMaster* m_master = nullptr;
    embrix::EmbrixRecorder* m_recorder = nullptr;
};

DiscBurner::DiscBurner(QObject* parent) : QObject(parent), m_drives(std::make_shared<Drives>()) {
    // With one thread the tasks run one after another in the order they were queued, so Drives
    // needs no lock.
    m_thread.setMaxThreadCount(1);
}

DiscBurner::~DiscBurner() {
    // The flag must be set before the wait, or closing would last until the disc is fully burnt.
    Abort();
    m_thread.waitForDone();
}

void DiscBurner::FindDrives() {
    // The first function runs in the pool's thread, the second gets its result. A failed search
    // gives an empty list with the problem flag set, unlike a search that finds no drive.
    RunInBackground(
        this, [drives = m_drives] { return drives->Find(); },
        [this](const auto& drives) { emit DrivesFound(drives.ValueOr(), !drives.Problem().isEmpty()); },
        &m_thread);
}

void DiscBurner::ChooseDrive(const QString& drive) {
    RunInBackground(
        "DiscBurner", [drives = m_drives, drive] { drives->Choose(drive); }, &m_thread);
    // Queued behind the choice, so it reads the disc of the new drive.
    ReadMedium();
}

void DiscBurner::ReadMedium() {
    RunInBackground(
        this, [drives = m_drives] { return drives->Read(); },
        [this](const auto& medium) { emit MediumRead(medium.ValueOr()); }, &m_thread);
}

// The flag is reset here and not in the task. An Abort() that comes while the burn still waits in
// the queue is thus kept, and the first progress report stops the burn.
void DiscBurner::Burn(const QString& folder, bool isChecked) {
    *m_isAborted = false;
    // Runs in the burning thread. It hands the numbers to the application's thread and looks at
    // the QPointer there; the shared flag can be read without this object.
    const auto tell = [self = QPointer<DiscBurner>(this), isAborted = m_isAborted](int percent, int stage) {
        QMetaObject::invokeMethod(
            qApp,
            [self, percent, stage] {
                if (self) emit self->Progress(percent, stage);
            },
            Qt::QueuedConnection);
        return !*isAborted;
    };
    RunInBackground(
        this,
        [drives = m_drives, isAborted = m_isAborted, folder, isChecked, tell] {
            drives->Burn(folder, isChecked, tell);
            // Tells a stopped burn from a complete one when the library returns without an error.
            return bool(*isAborted);
        },
        [this](const auto& isAborted) { emit Burnt(isAborted.ValueOr(false), isAborted.Problem()); },
        &m_thread);
}
