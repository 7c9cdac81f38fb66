#ifndef EMBRIX_API_H
#define EMBRIX_API_H

/// The interface of the module Embrix, which writes and erases discs, for C and C++ without other libraries.
///
/// - Handles come from a `_construct` function and go back to the matching `_destruct` function, which takes
/// null. Media, writers and erasers are destroyed before their recorder.
/// - A call that fails returns the value in the comment behind it, and puts a new error handle into `*error`,
/// which needs error_destruct. A success leaves `*error` as it was, so set it to null first.
/// - Narrow texts are UTF-8. Texts that the library returns are the caller's and go back to freeString. Texts
/// and records that the caller hands over are copied.
/// - A recorder's names are its device ("/dev/sr0") and its letter ("D:\"); "D" and "D:" find it, too.
/// - A drive can take ten seconds to answer about its medium: ask in a worker thread.
/// - Functions whose names end in Async return at once. Then `finished` or `failed` is called, on another
/// thread, when the drive is free again. Callbacks may be null.

#ifdef __cplusplus
#include <cstdint>
namespace embrix {
extern "C" {
#else
#include <stdint.h>
#include <uchar.h>
#endif

typedef uint8_t EmbrixBool;  ///< 0 is false

typedef struct EmbrixError EmbrixError;
typedef struct EmbrixMaster EmbrixMaster;
typedef struct EmbrixRecorder EmbrixRecorder;
typedef struct EmbrixMedium EmbrixMedium;
typedef struct EmbrixWriter EmbrixWriter;
typedef struct EmbrixEraser EmbrixEraser;
typedef struct EmbrixBurnData EmbrixBurnData;
typedef struct EmbrixBurnOptions EmbrixBurnOptions;

/// level: 0 information, 1 warning, 2 error, 3 details. Called on any thread.
typedef void (*LogCallback)(uint32_t level, const char* text);
typedef void (*DeviceCallback)(const char16_t* uniqueId);
/// drive: one letter, as "E".
typedef void (*MediumCallback)(const char* drive);
/// percent: 0 to 100. stage: 1 looks at the medium, 2 formats it, 3 prepares the drive, 4 adjusts the laser,
/// 5 writes, 6 finishes the disc, 8 checks it, 7 ready. Returning 0 stops the burn; no further call follows.
typedef EmbrixBool (*WriteProgressCallback)(uint64_t context, int32_t percent, int32_t stage);
typedef void (*EraseProgressCallback)(uint64_t context, int32_t elapsedSeconds, int32_t expectedSeconds);
typedef void (*FinishedCallback)(void);
typedef void (*ErrorCallback)(const char* message);

/// The error's code, or -1 when it has none.
int32_t errorCode(const EmbrixError* error);
char* errorMessage(const EmbrixError* error);
void error_destruct(EmbrixError* error);
void freeString(char* text);

/// Sets the one log of this module in a process; null ends it.
void setLogCallback(LogCallback callback);

EmbrixMaster* master_construct(EmbrixError** error);  // null on failure
void master_destruct(EmbrixMaster* master);
/// Whether this user can write discs on this computer.
EmbrixBool is_supported_environment(EmbrixMaster* master, EmbrixError** error);  // 0 on failure
int32_t getRecorderCount(EmbrixMaster* master, EmbrixError** error);             // -1 on failure

EmbrixRecorder* recorder_construct_fromIndex(EmbrixMaster* master, uint32_t index,
                                             EmbrixError** error);  // null on failure
EmbrixRecorder* recorder_construct_fromDriveLetter(EmbrixMaster* master, const char* drive,
                                                   EmbrixError** error);  // null on failure
/// Null without an error when no recorder has this id.
EmbrixRecorder* recorder_construct_fromUniqueID(EmbrixMaster* master, const char16_t* uniqueId,
                                                EmbrixError** error);  // null on failure
void recorder_destruct(EmbrixRecorder* recorder);
EmbrixBool canWrite(EmbrixRecorder* recorder, EmbrixError** error);          // 0 on failure
EmbrixBool hasMedium(EmbrixRecorder* recorder, EmbrixError** error);         // 0 on failure
int32_t getDriveLetterCount(EmbrixRecorder* recorder, EmbrixError** error);  // 0 on failure
/// `letters` has room for getDriveLetterCount texts; `capacity` is ignored.
EmbrixBool getDriveLetters(EmbrixRecorder* recorder, char** letters, uint64_t capacity,
                           EmbrixError** error);  // 0 on failure
/// The first of the recorder's names.
char* getDriveLetter(EmbrixRecorder* recorder, EmbrixError** error);    // "" on failure
EmbrixBool ejectMedium(EmbrixRecorder* recorder, EmbrixError** error);  // 0 on failure
EmbrixBool closeTray(EmbrixRecorder* recorder, EmbrixError** error);    // 0 on failure

EmbrixMedium* medium_construct(EmbrixRecorder* recorder, EmbrixError** error);  // null on failure
void medium_destruct(EmbrixMedium* medium);
EmbrixBool mediumIsBlank(EmbrixMedium* medium, EmbrixError** error);       // 0 on failure
EmbrixBool mediumIsRewritable(EmbrixMedium* medium, EmbrixError** error);  // 0 on failure
int32_t mediaType(EmbrixMedium* medium, EmbrixError** error);              // 19 on failure, an unknown type
char* mediaTypeName(EmbrixMedium* medium, EmbrixError** error);            // "" on failure
/// Bytes that fit on a blank medium, 0 on any other. The two functions below count sectors of 2048 bytes.
int64_t mediaSize(EmbrixMedium* medium, EmbrixError** error);     // -1 on failure
int32_t freeSectors(EmbrixMedium* medium, EmbrixError** error);   // 0 on failure
int32_t totalSectors(EmbrixMedium* medium, EmbrixError** error);  // 0 on failure

/// `context` is passed to each call of the WriteProgressCallback. The source folder's content becomes the
/// disc's root.
EmbrixBurnData* burnData_construct(uint64_t context, const char16_t* sourceFolder,
                                   const char16_t* volumeName);
void burnData_destruct(EmbrixBurnData* data);
/// With `finalize` nothing can be added to the disc later. New options have UDF alone and a quick check.
EmbrixBurnOptions* burnOptions_construct(EmbrixBool finalize);
void burnOption_destruct(EmbrixBurnOptions* options);
/// `fileSystem`: 1 ISO 9660, 2 Joliet, 4 UDF. Returns 0 for any other number.
EmbrixBool addFileSystem(EmbrixBurnOptions* options, uint32_t fileSystem);
/// 0 none, 1 quick, 2 full.
void setBurnVerification(EmbrixBurnOptions* options, uint32_t level);

EmbrixWriter* writer_construct(EmbrixRecorder* recorder, EmbrixError** error);  // null on failure
void writer_destruct(EmbrixWriter* writer);
/// Returns when the disc is written. A burn that the callback stopped counts as a success.
EmbrixBool burn(EmbrixWriter* writer, const EmbrixBurnData* data, const EmbrixBurnOptions* options,
                WriteProgressCallback progress, EmbrixError** error);  // 0 on failure
void burnAsync(const char* drive, const EmbrixBurnData* data, const EmbrixBurnOptions* options,
               WriteProgressCallback progress, FinishedCallback finished, ErrorCallback failed);

EmbrixEraser* eraser_construct(EmbrixRecorder* recorder, EmbrixError** error);  // null on failure
void eraser_destruct(EmbrixEraser* eraser);
EmbrixBool erase(EmbrixEraser* eraser, uint64_t context, EraseProgressCallback progress,
                 EmbrixError** error);  // 0 on failure
void eraseAsync(const char* drive, uint64_t context, EraseProgressCallback progress,
                FinishedCallback finished, ErrorCallback failed);
void closeTrayAsync(const char* drive, FinishedCallback finished, ErrorCallback failed);
void ejectMediumAsync(const char* drive, FinishedCallback finished, ErrorCallback failed);

/// Each callback holds for the whole process: a later one replaces it, even when it is set for another
/// master. The master has to live as long as notices are wanted.
void setDeviceAddedCallback(EmbrixMaster* master, DeviceCallback callback);
void setDeviceRemovedCallback(EmbrixMaster* master, DeviceCallback callback);
void setMediumAddedCallback(EmbrixMaster* master, MediumCallback callback);
void setMediumRemovedCallback(EmbrixMaster* master, MediumCallback callback);
/// Calls the medium callbacks for a notice that the program got about its drives.
void checkForMediaChange(EmbrixMaster* master, uint32_t message, uint64_t event, void* record);

#ifdef __cplusplus
}
}  // namespace embrix
#endif

#endif
