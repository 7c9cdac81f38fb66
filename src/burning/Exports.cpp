/*
 * Offers the burning classes as C functions that work on handles. Most calls run in guarded, which
 * turns an exception into an EmbrixError and a fallback result, and reach their object through at,
 * which refuses null. The Async functions take a drive and callbacks instead of a recorder handle,
 * and startJob runs them in a detached thread with a Master of its own. The device and medium
 * callbacks lie in atomic slots outside the masters, so setting one replaces it for all of them.
 */
#include <atomic>
#include <cstring>
#include <new>
#include <stdexcept>
#include <thread>

#include "burning/Eraser.h"
#include "burning/Errors.h"
#include "burning/Log.h"
#include "burning/Master.h"
#include "burning/Medium.h"
#include "burning/Writer.h"
#include "burning/embrix_api.h"
#include "codec/CharacterSets.h"

// Keeps a function visible to users of the library even when it is built with hidden symbols.
#define EMBRIX_EXPORT __attribute__((visibility("default")))

namespace embrix {

// What a failed call leaves for its caller, who reads it with errorCode and errorMessage and then
// releases it with error_destruct.
struct EmbrixError {
    std::string message;
    disc::Code code;
};
// The handle types add no data to their base classes. Each is created and deleted as this same
// type, so the deletes below don't depend on a virtual destructor.
struct EmbrixMaster : Burning::Master {};
// Copies the recorder that a Master found, so that the handle outlives the temporary object the
// search returned.
struct EmbrixRecorder : Burning::Recorder {
    explicit EmbrixRecorder(const Burning::Recorder& recorder) : Recorder(recorder) {}
};
struct EmbrixMedium : Burning::Medium {
    using Medium::Medium;
};
struct EmbrixWriter : Burning::Writer {
    using Writer::Writer;
};
struct EmbrixEraser : Burning::Eraser {
    using Eraser::Eraser;
};
struct EmbrixBurnData : Burning::BurnData {};
struct EmbrixBurnOptions : Burning::BurnOptions {
    using BurnOptions::BurnOptions;
};

namespace {

// The code of errors that carry no disc code, such as a null handle or a lack of memory.
constexpr disc::Code unnumbered = -1;

/// The four callbacks about devices and media, each shared by all masters.
std::atomic<DeviceCallback> deviceAdded, deviceRemoved;
std::atomic<MediumCallback> mediumAdded, mediumRemoved;

/// The exception that is being handled, as an error for the caller. Call it in a catch block.
EmbrixError currentError() {
    try {
        // Throws the handled exception again to sort it by type. Outside a catch block this would
        // end the process.
        throw;
    } catch (const Burning::BurningError& error) {
        // This handler must stay before the one for std::exception, which is a base of
        // BurningError and would lose the code.
        return {error.what(), error.code()};
    } catch (const std::exception& error) {
        return {error.what(), unnumbered};
    } catch (...) {
        return {"Unknown internal error", unnumbered};
    }
}

/// Runs an operation so that no exception reaches the caller.
template <class Result, class Operation>
Result guarded(EmbrixError** error, Result onFailure, const Operation& operation) {
    try {
        return operation();
    } catch (...) {
        // Written only on failure: a caller who wants to tell by the error must set it to null
        // before the call. When there is no memory for the error it becomes null, and only the
        // result shows the failure.
        if (error) *error = new (std::nothrow) EmbrixError(currentError());
        return onFailure;
    }
}

/// The object behind a handle. Throws when the handle is null.
template <class Object>
Object& at(Object* handle) {
    if (!handle) throw std::invalid_argument("The handle is null.");
    return *handle;
}

// A copy for the caller to release with freeString. Running out of memory throws, so that guarded
// can report it.
char* newText(const std::string& text) {
    char* copy = strdup(text.c_str());
    if (!copy) throw std::bad_alloc();
    return copy;
}

// A string must not be built from a null pointer, so null counts as empty text here.
std::string emptyIfNull(const char* text) {
    return text ? text : "";
}

std::u16string emptyIfNull(const char16_t* text) {
    return text ? text : u"";
}

Burning::Writer::Progress reportTo(WriteProgressCallback progress) {
    // Without a callback the result is an empty function, which a receiver has to test before it
    // calls it, as Eraser::erase does.
    if (!progress) return {};
    return [progress](const Burning::WriteStatus& status) {
        // Any answer but 0 reaches the writer as true.
        return progress(status.context, percentOf(status), status.stage) != 0;
    };
}

Burning::Eraser::Progress reportTo(EraseProgressCallback progress) {
    if (!progress) return {};
    return [progress](const Burning::EraseStatus& status) {
        progress(status.context, status.elapsedSeconds, status.expectedSeconds);
    };
}

/// Runs a step of a job. False when it fails; `failed` then gets the reason.
template <class Step>
bool orTell(ErrorCallback failed, const Step& step) {
    try {
        step();
        return true;
    } catch (...) {
        // The text lives only until the callback returns, so the callback must copy what it wants
        // to keep. Without a callback the failure passes silently, and only the result false tells
        // of it.
        if (failed) failed(currentError().message.c_str());
        return false;
    }
}

/// Runs an operation on a recorder in a thread of its own.
template <class Operation>
void startJob(const char* drive, FinishedCallback finished, ErrorCallback failed, Operation operation) {
    // Covers the start itself: when no thread can be created, `failed` is called in the caller's
    // thread and not in the new one.
    orTell(failed, [&] {
        // The thread outlives this call, so it gets its own copy of everything, including the
        // drive's text, which the caller may free at once.
        std::thread([drive = emptyIfNull(drive), finished, failed, operation = std::move(operation)] {
            // The temporary Master and recorder live until the operation has returned. `finished`
            // is called only after success and `failed` only after a failure, so a job never
            // reports both.
            if (orTell(failed, [&] { operation(*Burning::Master().recorderForDriveLetter(drive)); }) &&
                finished)
                finished();
        }).detach();
    });
}

// Holding the slot by reference is possible because the slots last as long as the program. The
// callback is read at each event, so a new one takes effect without listening again.
Burning::Master::TextListener forwardTo(const std::atomic<DeviceCallback>& slot) {
    return [&slot](const std::string& id) {
        // Reads the slot once, so that the pointer tested is the one called even if another thread
        // clears the slot in between.
        if (const DeviceCallback callback = slot) callback(CharacterSets::utf16(id).c_str());
    };
}

Burning::Master::TextListener forwardTo(const std::atomic<MediumCallback>& slot) {
    return [&slot](const std::string& drive) {
        if (const MediumCallback callback = slot) callback(drive.c_str());
    };
}

}  // namespace

extern "C" {

EMBRIX_EXPORT int32_t errorCode(const EmbrixError* error) {
    // No error means success, so a caller can pass on the pointer without testing it.
    return error ? error->code : disc::succeeded;
}

EMBRIX_EXPORT char* errorMessage(const EmbrixError* error) {
    // Copies the empty text too, so that freeString fits the result in either case.
    return strdup(error ? error->message.c_str() : "");
}

EMBRIX_EXPORT void error_destruct(EmbrixError* error) {
    delete error;
}

// Releases the texts returned by the functions here. They come from strdup, so they need free and
// not delete.
EMBRIX_EXPORT void freeString(char* text) {
    free(text);
}

// Sends log lines to the callback with level 0 for information, 1 for warnings, 2 for errors and 3
// for debug lines; null turns logging off. Jobs log from their own threads, so the callback must
// cope with calls from several threads.
EMBRIX_EXPORT void setLogCallback(LogCallback callback) {
    guarded(nullptr, false, [&] {
        if (callback)
            Burning::setLogger(std::make_shared<Burning::Logging::LoggerCallbacks>(
                [callback](std::uint32_t level, const std::string& text) { callback(level, text.c_str()); }));
        else
            Burning::setLogger(std::make_shared<stdext::NoopLog>());
        // The value means nothing; guarded just needs an operation that returns something.
        return true;
    });
}

EMBRIX_EXPORT EmbrixMaster* master_construct(EmbrixError** error) {
    return guarded<EmbrixMaster*>(error, nullptr, [] { return new EmbrixMaster; });
}

EMBRIX_EXPORT void master_destruct(EmbrixMaster* master) {
    delete master;
}

EMBRIX_EXPORT EmbrixBool is_supported_environment(EmbrixMaster* master, EmbrixError** error) {
    // 0 also stands for a failed call here and in the other yes-or-no questions; only the error
    // tells the two apart.
    return guarded<EmbrixBool>(error, 0, [&] { return at(master).isSupportedEnvironment(); });
}

EMBRIX_EXPORT int32_t getRecorderCount(EmbrixMaster* master, EmbrixError** error) {
    // -1 marks a failure, as 0 is a valid count.
    return guarded<int32_t>(error, -1, [&] { return at(master).recorderCount(); });
}

EMBRIX_EXPORT EmbrixRecorder* recorder_construct_fromIndex(EmbrixMaster* master, uint32_t index,
                                                           EmbrixError** error) {
    // An index beyond the list makes recorderAt throw, which gives null and an error.
    return guarded<EmbrixRecorder*>(error, nullptr,
                                    [&] { return new EmbrixRecorder(*at(master).recorderAt(index)); });
}

EMBRIX_EXPORT EmbrixRecorder* recorder_construct_fromDriveLetter(EmbrixMaster* master, const char* drive,
                                                                 EmbrixError** error) {
    return guarded<EmbrixRecorder*>(error, nullptr, [&] {
        return new EmbrixRecorder(*at(master).recorderForDriveLetter(emptyIfNull(drive)));
    });
}

EMBRIX_EXPORT EmbrixRecorder* recorder_construct_fromUniqueID(EmbrixMaster* master, const char16_t* uniqueId,
                                                              EmbrixError** error) {
    // The return type is spelled out because the two branches of the result have different types.
    return guarded<EmbrixRecorder*>(error, nullptr, [&]() -> EmbrixRecorder* {
        const auto recorder = at(master).recorderForUniqueId(CharacterSets::utf8(emptyIfNull(uniqueId)));
        // An unknown id gives null without an error, unlike an unknown index or drive letter.
        return recorder ? new EmbrixRecorder(*recorder) : nullptr;
    });
}

EMBRIX_EXPORT void recorder_destruct(EmbrixRecorder* recorder) {
    delete recorder;
}

EMBRIX_EXPORT EmbrixBool canWrite(EmbrixRecorder* recorder, EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0, [&] { return at(recorder).canWrite(); });
}

EMBRIX_EXPORT EmbrixBool hasMedium(EmbrixRecorder* recorder, EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0, [&] { return at(recorder).hasMedium(); });
}

EMBRIX_EXPORT int32_t getDriveLetterCount(EmbrixRecorder* recorder, EmbrixError** error) {
    return guarded<int32_t>(error, 0, [&] { return int32_t(at(recorder).driveLetters().size()); });
}

// The array needs room for as many pointers as getDriveLetterCount tells. Each text is a copy that
// the caller releases with freeString.
EMBRIX_EXPORT EmbrixBool getDriveLetters(EmbrixRecorder* recorder, char** letters, uint64_t,
                                         EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0, [&] {
        for (const std::string& letter : at(recorder).driveLetters()) *letters++ = newText(letter);
        return 1;
    });
}

EMBRIX_EXPORT char* getDriveLetter(EmbrixRecorder* recorder, EmbrixError** error) {
    char* const letter =
        guarded<char*>(error, nullptr, [&] { return newText(at(recorder).driveLetters().front()); });
    // After a failure the caller gets an empty text besides the error, and releases it like any
    // other.
    return letter ? letter : strdup("");
}

EMBRIX_EXPORT EmbrixBool ejectMedium(EmbrixRecorder* recorder, EmbrixError** error) {
    // The comma drops what the call returns and gives 1, which is reached only when nothing was
    // thrown.
    return guarded<EmbrixBool>(error, 0, [&] { return at(recorder).ejectMedium(), 1; });
}

EMBRIX_EXPORT EmbrixBool closeTray(EmbrixRecorder* recorder, EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0, [&] { return at(recorder).closeTray(), 1; });
}

EMBRIX_EXPORT EmbrixMedium* medium_construct(EmbrixRecorder* recorder, EmbrixError** error) {
    return guarded<EmbrixMedium*>(error, nullptr, [&] { return new EmbrixMedium(at(recorder)); });
}

EMBRIX_EXPORT void medium_destruct(EmbrixMedium* medium) {
    delete medium;
}

EMBRIX_EXPORT EmbrixBool mediumIsBlank(EmbrixMedium* medium, EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0, [&] { return at(medium).isBlank(); });
}

EMBRIX_EXPORT EmbrixBool mediumIsRewritable(EmbrixMedium* medium, EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0, [&] { return at(medium).isRewritable(); });
}

EMBRIX_EXPORT int32_t mediaType(EmbrixMedium* medium, EmbrixError** error) {
    // A failure looks like an unknown medium unless the caller also reads the error.
    return guarded(error, int32_t(Burning::MediaType::Unknown),
                   [&] { return int32_t(at(medium).mediaType()); });
}

EMBRIX_EXPORT char* mediaTypeName(EmbrixMedium* medium, EmbrixError** error) {
    char* const name = guarded<char*>(
        error, nullptr, [&] { return newText(Burning::mediaTypeName(at(medium).mediaType())); });
    return name ? name : strdup("");
}

EMBRIX_EXPORT int64_t mediaSize(EmbrixMedium* medium, EmbrixError** error) {
    // -1 marks a failure, whereas the sector counts below give 0, which a full disc may have too.
    return guarded<int64_t>(error, -1, [&] { return at(medium).mediaSize(); });
}

EMBRIX_EXPORT int32_t freeSectors(EmbrixMedium* medium, EmbrixError** error) {
    return guarded<int32_t>(error, 0, [&] { return at(medium).freeSectors(); });
}

EMBRIX_EXPORT int32_t totalSectors(EmbrixMedium* medium, EmbrixError** error) {
    return guarded<int32_t>(error, 0, [&] { return at(medium).totalSectors(); });
}

EMBRIX_EXPORT EmbrixBurnData* burnData_construct(uint64_t context, const char16_t* sourceFolder,
                                                 const char16_t* volumeName) {
    // There is no error parameter, so null is the only sign of a failure.
    return guarded<EmbrixBurnData*>(nullptr, nullptr, [&] {
        // The inner braces fill the base class BurnData. The folder is converted to UTF-8, while
        // the volume name stays in UTF-16.
        return new EmbrixBurnData{
            {context, CharacterSets::utf8(emptyIfNull(sourceFolder)), emptyIfNull(volumeName)}};
    });
}

EMBRIX_EXPORT void burnData_destruct(EmbrixBurnData* data) {
    delete data;
}

EMBRIX_EXPORT EmbrixBurnOptions* burnOptions_construct(EmbrixBool finalize) {
    return new (std::nothrow) EmbrixBurnOptions(finalize != 0);
}

EMBRIX_EXPORT void burnOption_destruct(EmbrixBurnOptions* options) {
    delete options;
}

EMBRIX_EXPORT EmbrixBool addFileSystem(EmbrixBurnOptions* options, uint32_t fileSystem) {
    // Null options give 0, the same answer as a refused file system.
    return options && options->addFileSystem(fileSystem);
}

EMBRIX_EXPORT void setBurnVerification(EmbrixBurnOptions* options, uint32_t level) {
    // Null options change nothing, and the caller isn't told.
    guarded(nullptr, false, [&] { return at(options).setBurnVerification(level), true; });
}

EMBRIX_EXPORT EmbrixWriter* writer_construct(EmbrixRecorder* recorder, EmbrixError** error) {
    return guarded<EmbrixWriter*>(error, nullptr, [&] { return new EmbrixWriter(at(recorder)); });
}

EMBRIX_EXPORT void writer_destruct(EmbrixWriter* writer) {
    delete writer;
}

EMBRIX_EXPORT EmbrixBool burn(EmbrixWriter* writer, const EmbrixBurnData* data,
                              const EmbrixBurnOptions* options, WriteProgressCallback progress,
                              EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0,
                               [&] { return at(writer).burn(at(data), at(options), reportTo(progress)), 1; });
}

EMBRIX_EXPORT void burnAsync(const char* drive, const EmbrixBurnData* data, const EmbrixBurnOptions* options,
                             WriteProgressCallback progress, FinishedCallback finished,
                             ErrorCallback failed) {
    // The copies of data and options are made before startJob can catch anything, so a null handle
    // has to be reported from here. Once this call returns, the caller may destruct both objects
    // while the disc is still being written.
    orTell(failed, [&] {
        startJob(drive, finished, failed,
                 [data = at(data), options = at(options), progress](const Burning::Recorder& recorder) {
                     Burning::Writer(recorder).burn(data, options, reportTo(progress));
                 });
    });
}

EMBRIX_EXPORT EmbrixEraser* eraser_construct(EmbrixRecorder* recorder, EmbrixError** error) {
    return guarded<EmbrixEraser*>(error, nullptr, [&] { return new EmbrixEraser(at(recorder)); });
}

EMBRIX_EXPORT void eraser_destruct(EmbrixEraser* eraser) {
    delete eraser;
}

EMBRIX_EXPORT EmbrixBool erase(EmbrixEraser* eraser, uint64_t context, EraseProgressCallback progress,
                               EmbrixError** error) {
    return guarded<EmbrixBool>(error, 0, [&] { return at(eraser).erase(context, reportTo(progress)), 1; });
}

EMBRIX_EXPORT void eraseAsync(const char* drive, uint64_t context, EraseProgressCallback progress,
                              FinishedCallback finished, ErrorCallback failed) {
    // Needs no orTell of its own, as it copies only plain values and startJob handles the rest.
    startJob(drive, finished, failed, [context, progress](const Burning::Recorder& recorder) {
        Burning::Eraser(recorder).erase(context, reportTo(progress));
    });
}

EMBRIX_EXPORT void closeTrayAsync(const char* drive, FinishedCallback finished, ErrorCallback failed) {
    startJob(drive, finished, failed, [](Burning::Recorder& recorder) { recorder.closeTray(); });
}

EMBRIX_EXPORT void ejectMediumAsync(const char* drive, FinishedCallback finished, ErrorCallback failed) {
    startJob(drive, finished, failed, [](Burning::Recorder& recorder) { recorder.ejectMedium(); });
}

EMBRIX_EXPORT void setDeviceAddedCallback(EmbrixMaster* master, DeviceCallback callback) {
    // Stored before listening starts, so that an event arriving at once finds the callback. The
    // slot changes even when the master is null. A null callback silences the events of all
    // masters.
    deviceAdded = callback;
    guarded(nullptr, false, [&] { return at(master).setDeviceAdded(forwardTo(deviceAdded)), true; });
}

EMBRIX_EXPORT void setDeviceRemovedCallback(EmbrixMaster* master, DeviceCallback callback) {
    deviceRemoved = callback;
    guarded(nullptr, false, [&] { return at(master).setDeviceRemoved(forwardTo(deviceRemoved)), true; });
}

// Medium events arrive by way of checkForMediaChange, which the program has to call with the
// messages it receives.
EMBRIX_EXPORT void setMediumAddedCallback(EmbrixMaster* master, MediumCallback callback) {
    mediumAdded = callback;
    guarded(nullptr, false, [&] { return at(master).setMediumAdded(forwardTo(mediumAdded)), true; });
}

EMBRIX_EXPORT void setMediumRemovedCallback(EmbrixMaster* master, MediumCallback callback) {
    mediumRemoved = callback;
    guarded(nullptr, false, [&] { return at(master).setMediumRemoved(forwardTo(mediumRemoved)), true; });
}

EMBRIX_EXPORT void checkForMediaChange(EmbrixMaster* master, uint32_t message, uint64_t event, void* record) {
    // Errors are dropped, since this call has no way to report them.
    guarded(nullptr, false, [&] { return at(master).checkForMediaChange(message, event, record), true; });
}

}  // extern "C"

}  // namespace embrix
