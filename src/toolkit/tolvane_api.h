#pragma once

#include <cstddef>
#include <cstdint>

/// The interface of the module tolvane, the suite's DICOM toolkit: everything that a program may know of it.
/// Plain C++, no Qt, no DCMTK.
///
/// These rules hold for all of it:
/// - Texts are zero-ended UTF-16; those named "ansi" are bytes as they lie in the file. A text that an
/// operation returns belongs to the object that returned it and stays valid until the next call on that
/// object.
/// - Objects come from the factories below, are used by one thread at a time and end with their Free().
/// - false means failure. Datasets then tell the reason with GetLastError(), requests with GetRequestError().
/// - No exception leaves an operation or an export, and none may leave a callback.
/// - A transfer syntax is a number. Uncompressed: 0 (implicit), 2 (explicit), 3 (big endian). Lossless: 21
///   (JPEG), 22 (RLE), 23 (deflated), 24 (JPEG-LS), 26 (JPEG 2000). Lossy: 4 and 5 (JPEG), 25 (JPEG-LS), 27
///   (JPEG 2000). Unknown: -1. Numbers from 1000 on (films) differ between versions of the module: only hand
///   them back.

static_assert(sizeof(bool) == 1, "truth values cross the border as one byte");

class IDcmDataset;

/// The records that a request fills before it runs the callback. The caller owns and zeroes them.
#pragma pack(push, 1)

struct TFindResponse {
    std::uint16_t status;         ///< DIMSE status of the response
    std::uint32_t responsecount;  ///< number of the response within the request, from 1
    IDcmDataset* responsedata;    ///< lent for the time of the callback
    bool cancel;                  ///< set by the callback: ask the peer to stop
};

struct TMoveResponse {
    std::uint16_t status;
    std::uint32_t responsecount;
    std::uint16_t numberOfRemainingSubOperations;
    std::uint16_t numberOfCompletedSubOperations;
    std::uint16_t numberOfFailedSubOperations;
    std::uint16_t numberOfWarningSubOperations;
    bool cancel;
};

struct TPrintResponse {
    std::uint16_t status;
    std::uint16_t currentpage;
    std::uint16_t totalpage;
    const char16_t* affectedSopClass;
    std::uint32_t affectedSopClassLen;
};

struct TStoreResponse {
    std::uint16_t status;
    std::uint32_t total;
    std::uint32_t sent;
    std::uint32_t failed;
    const char16_t* filename;  ///< the file that the status belongs to
    std::uint32_t filenamelen;
};

#pragma pack(pop)

using PFindResponse = TFindResponse*;
using PMoveResponse = TMoveResponse*;
using PPrintResponse = TPrintResponse*;
using PStoreResponse = TStoreResponse*;

static_assert(sizeof(TFindResponse) == 15 && offsetof(TFindResponse, responsecount) == 2 &&
              offsetof(TFindResponse, responsedata) == 6 && offsetof(TFindResponse, cancel) == 14);
static_assert(sizeof(TMoveResponse) == 15 && offsetof(TMoveResponse, responsecount) == 2 &&
              offsetof(TMoveResponse, numberOfRemainingSubOperations) == 6 &&
              offsetof(TMoveResponse, numberOfCompletedSubOperations) == 8 &&
              offsetof(TMoveResponse, numberOfFailedSubOperations) == 10 &&
              offsetof(TMoveResponse, numberOfWarningSubOperations) == 12 &&
              offsetof(TMoveResponse, cancel) == 14);
static_assert(sizeof(TPrintResponse) == 18 && offsetof(TPrintResponse, currentpage) == 2 &&
              offsetof(TPrintResponse, totalpage) == 4 && offsetof(TPrintResponse, affectedSopClass) == 6 &&
              offsetof(TPrintResponse, affectedSopClassLen) == 14);
static_assert(sizeof(TStoreResponse) == 26 && offsetof(TStoreResponse, total) == 2 &&
              offsetof(TStoreResponse, sent) == 6 && offsetof(TStoreResponse, failed) == 10 &&
              offsetof(TStoreResponse, filename) == 14 && offsetof(TStoreResponse, filenamelen) == 22);

/// Called in the request's own thread while it runs. The record registered with it holds the response.
using TolvaneCallback = void (*)();

/// Receives what a library logger writes, on whatever thread logs.
using TolvaneLogCallback = void (*)(std::uint32_t level, const char16_t* text);

/// A DICOM object: a file, a query or the answer to one. G and E are the group and element of a tag.
/// The order of the operations is the binary contract with the callers: never change it.
class IDcmDataset {
public:
    virtual void* GetPtr() = 0;  ///< of use inside the module only
    /// flags: 1 shorten long values, 2 draw a tree, 4 UIDs without names.
    virtual const char16_t* DumpDataset(int flags) = 0;
    virtual const char16_t* GetLastError() = 0;
    virtual bool Clear() = 0;
    /// The transfer syntax of the loaded file; -1 for an object built in memory.
    virtual int GetOriginalXfer() = 0;
    virtual bool HasRepresentation(int xfer, const void* parameter) = 0;
    /// Changes how the pixels are coded; the former form is dropped. After a failure the object is as before.
    /// quality: JPEG quality for lossy JPEG, compression ratio for lossy JPEG 2000, else of no effect.
    virtual bool ChooseRepresentation(int xfer, int quality, void* parameter, bool flag) = 0;

    /// Replaces everything the object held. Long values stay in the file until they are asked for.
    virtual bool LoadFile(const char16_t* fileName) = 0;
    /// xfer -1 keeps the syntax of the object. encodingType 1: sequences with explicit lengths, 0: with
    /// undefined ones. groupLength 3 recalculates the lengths, padding 0 keeps the padding. After a failure
    /// an old file is untouched, and there is no new one.
    virtual bool SaveFile(const char16_t* fileName, int xfer, int encodingType, int groupLength, int padding,
                          int padLength, int subPadLength) = 0;
    virtual bool CopyFrom(IDcmDataset* source) = 0;  ///< a deep copy, meta information included
    virtual bool LoadAllDataIntoMemory() = 0;
    virtual void CompactElements(std::uint32_t maxLength) = 0;

    virtual bool TagExists(std::uint16_t G, std::uint16_t E, bool searchIntoSub) = 0;
    virtual bool TagExistsWithValue(std::uint16_t G, std::uint16_t E, bool searchIntoSub) = 0;
    virtual bool FindAndDeleteElement(std::uint16_t G, std::uint16_t E, bool allOccurrences,
                                      bool searchIntoSub) = 0;
    virtual bool GetSequenceItemCount(std::uint16_t G, std::uint16_t E, std::uint32_t& itemNum) = 0;
    /// Copies an item, counted from 0, into the object that `item` points to. When `item` is null, it becomes
    /// a new object that the caller has to free.
    virtual bool FindAndGetSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset*& item,
                                        int itemNum) = 0;
    /// `item` becomes an object that writes into this object's own item. It must be freed before this object.
    virtual bool FindOrCreateSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset*& item,
                                          int itemNum) = 0;
    virtual bool FindAndDeleteSequenceItem(std::uint16_t G, std::uint16_t E, int itemNum) = 0;
    /// Inserts a copy; the caller keeps its object. itemNum -2 appends.
    virtual bool InsertSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset* item, int itemNum) = 0;
    virtual bool InsertEmptyElement(std::uint16_t G, std::uint16_t E, bool replaceOld) = 0;

    /// All values joined by "\", numbers in decimal. False when the element is absent; an empty one gives
    /// true and an empty text. Bytes that do not fit the object's character set are read in a likely one.
    virtual bool FindAndGetString(std::uint16_t G, std::uint16_t E, const char16_t*& value,
                                  bool searchIntoSub) = 0;
    virtual bool FindAndGetAnsiString(std::uint16_t G, std::uint16_t E, const char*& value,
                                      bool searchIntoSub) = 0;

    /// pos counts values from 0. Arrays point into the object; arrLen counts values, not bytes.
    virtual bool FindAndGetUint8(std::uint16_t G, std::uint16_t E, std::uint8_t& value, std::uint32_t pos,
                                 bool searchIntoSub) = 0;
    virtual bool FindAndGetUint8Array(std::uint16_t G, std::uint16_t E, const std::uint8_t*& arr,
                                      std::uint32_t& arrLen, bool searchIntoSub) = 0;
    virtual bool FindAndGetUint16(std::uint16_t G, std::uint16_t E, std::uint16_t& value, std::uint32_t pos,
                                  bool searchIntoSub) = 0;
    virtual bool FindAndGetUint16Array(std::uint16_t G, std::uint16_t E, const std::uint16_t*& arr,
                                       std::uint32_t& arrLen, bool searchIntoSub) = 0;
    virtual bool FindAndGetUint32(std::uint16_t G, std::uint16_t E, std::uint32_t& value, std::uint32_t pos,
                                  bool searchIntoSub) = 0;
    virtual bool FindAndGetUint32Array(std::uint16_t G, std::uint16_t E, const std::uint32_t*& arr,
                                       std::uint32_t& arrLen, bool searchIntoSub) = 0;
    virtual bool FindAndGetSint16(std::uint16_t G, std::uint16_t E, std::int16_t& value, std::uint32_t pos,
                                  bool searchIntoSub) = 0;
    virtual bool FindAndGetSint16Array(std::uint16_t G, std::uint16_t E, const std::int16_t*& arr,
                                       std::uint32_t& arrLen, bool searchIntoSub) = 0;
    virtual bool FindAndGetSint32(std::uint16_t G, std::uint16_t E, std::int32_t& value, std::uint32_t pos,
                                  bool searchIntoSub) = 0;
    virtual bool FindAndGetSint32Array(std::uint16_t G, std::uint16_t E, const std::int32_t*& arr,
                                       std::uint32_t& arrLen, bool searchIntoSub) = 0;
    virtual bool FindAndGetFloat32(std::uint16_t G, std::uint16_t E, float& value, std::uint32_t pos,
                                   bool searchIntoSub) = 0;
    virtual bool FindAndGetFloat32Array(std::uint16_t G, std::uint16_t E, const float*& arr,
                                        std::uint32_t& arrLen, bool searchIntoSub) = 0;
    virtual bool FindAndGetFloat64(std::uint16_t G, std::uint16_t E, double& value, std::uint32_t pos,
                                   bool searchIntoSub) = 0;
    virtual bool FindAndGetFloat64Array(std::uint16_t G, std::uint16_t E, const double*& arr,
                                        std::uint32_t& arrLen, bool searchIntoSub) = 0;

    /// Encodes the text in the object's character set; charset counts only when the object names none. A text
    /// that does not fit changes nothing and gives false.
    virtual bool PutAndInsertString(std::uint16_t G, std::uint16_t E, const char16_t* value,
                                    const char16_t* charset, bool replaceOld) = 0;
    virtual bool PutAndInsertAnsiString(std::uint16_t G, std::uint16_t E, const char* value,
                                        bool replaceOld) = 0;
    virtual bool PutAndInsertUint8Array(std::uint16_t G, std::uint16_t E, const std::uint8_t* arr,
                                        std::uint32_t arrLen, bool replaceOld) = 0;
    virtual bool PutAndInsertUint16(std::uint16_t G, std::uint16_t E, std::uint16_t value, std::uint32_t pos,
                                    bool replaceOld) = 0;
    virtual bool PutAndInsertUint16Array(std::uint16_t G, std::uint16_t E, const std::uint16_t* arr,
                                         std::uint32_t arrLen, bool replaceOld) = 0;
    virtual bool PutAndInsertUint32(std::uint16_t G, std::uint16_t E, std::uint32_t value, std::uint32_t pos,
                                    bool replaceOld) = 0;
    virtual bool PutAndInsertSint16(std::uint16_t G, std::uint16_t E, std::int16_t value, std::uint32_t pos,
                                    bool replaceOld) = 0;
    virtual bool PutAndInsertSint16Array(std::uint16_t G, std::uint16_t E, const std::int16_t* arr,
                                         std::uint32_t arrLen, bool replaceOld) = 0;
    virtual bool PutAndInsertSint32(std::uint16_t G, std::uint16_t E, std::int32_t value, std::uint32_t pos,
                                    bool replaceOld) = 0;
    virtual bool PutAndInsertFloat32(std::uint16_t G, std::uint16_t E, float value, std::uint32_t pos,
                                     bool replaceOld) = 0;
    virtual bool PutAndInsertFloat32Array(std::uint16_t G, std::uint16_t E, const float* arr,
                                          std::uint32_t arrLen, bool replaceOld) = 0;
    virtual bool PutAndInsertFloat64(std::uint16_t G, std::uint16_t E, double value, std::uint32_t pos,
                                     bool replaceOld) = 0;
    virtual bool PutAndInsertFloat64Array(std::uint16_t G, std::uint16_t E, const double* arr,
                                          std::uint32_t arrLen, bool replaceOld) = 0;

    /// The conversions below include all items. When the new set lacks a character, they fail and change
    /// nothing, unless transliterate is on: then the text is spelled with similar letters.
    virtual bool IsAffectedBySpecificCharacterSet() = 0;
    virtual bool ConvertCharacterSetFromTo(const char16_t* fromCharset, const char16_t* toCharset,
                                           bool transliterate, bool updateCharset) = 0;
    virtual bool ConvertCharacterSetTo(const char16_t* toCharset, bool transliterate, bool ignoreCharset) = 0;
    virtual bool ConvertToUtf8() = 0;

    /// One decoded frame, counted from 0, in a buffer that FreeUncompressedFrame takes back. Colour samples
    /// lie as the object's Planar Configuration says. colorModel: "RGB", "MONOCHROME2", "PALETTE COLOR", ...
    virtual bool GetUncompressedFrame(std::uint32_t frameNo, void*& frame, std::uint32_t& frameSize,
                                      const char16_t*& colorModel, bool pixelDataIsUncompressed) = 0;
    virtual void FreeUncompressedFrame(void* frame) = 0;
    /// Closes the file that frames are read from; the next frame opens it.
    virtual void DetachFileCache() = 0;
    virtual void Free() = 0;

protected:
    ~IDcmDataset() = default;
};

/// Turns a picture in memory into a DICOM file (Secondary Capture).
class IDcmRawImageFile {
public:
    virtual bool Load(const char16_t* fileName) = 0;
    virtual bool Save(const char16_t* fileName, std::uint16_t samplePerPixel,
                      const char16_t* photometricInterpretation, std::uint16_t rows, std::uint16_t columns,
                      std::uint16_t bitsAllocated, std::uint16_t bitsStored,
                      std::uint16_t pixelRepresentation, std::uint16_t planarConfiguration,
                      std::uint32_t sizePixelData, const void* pixelData) = 0;
    virtual void Free() = 0;

protected:
    ~IDcmRawImageFile() = default;
};

/// The network requests. One object serves one request, on the thread that calls it; CancelRequest may come
/// from any other. Set operations only store what they are given.
class IDcmEchoScu {
public:
    virtual bool Echo(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                      std::uint16_t port) = 0;
    virtual void Free() = 0;

protected:
    ~IDcmEchoScu() = default;
};

class IDcmFindScu {
public:
    virtual bool SetAbstractSyntax(const char16_t* syntaxUid) = 0;
    virtual bool SetDataset(IDcmDataset* query) = 0;
    virtual void SetCallback(TolvaneCallback callback, PFindResponse findData, int threadId) = 0;
    virtual void ResetQuery() = 0;
    virtual bool Find(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                      std::uint16_t port) = 0;
    virtual void Free() = 0;

protected:
    ~IDcmFindScu() = default;
};

class IDcmMoveScu {
public:
    virtual bool SetAbstractSyntax(const char16_t* syntaxUid) = 0;
    virtual bool SetMoveDestination(const char16_t* aeTitle) = 0;
    virtual bool SetDataset(IDcmDataset* query) = 0;
    virtual void SetCallback(TolvaneCallback callback, PMoveResponse moveData, int threadId) = 0;
    virtual void ResetQuery() = 0;
    /// True when a final response came, even one that reports a failure: see GetMoveStatus.
    virtual bool Move(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                      std::uint16_t port) = 0;
    virtual std::uint16_t GetMoveStatus() = 0;
    virtual void Free() = 0;

protected:
    ~IDcmMoveScu() = default;
};

class IDcmPrintScu {
public:
    virtual bool SetAbstractSyntax(const char16_t* syntaxUid) = 0;
    virtual bool UsePrinterSopBeforePrint(bool usePrinterSop) = 0;
    virtual bool SetFilmSession(const char16_t* numberOfCopies, const char16_t* printPriority,
                                const char16_t* mediumType, const char16_t* filmDestination) = 0;
    /// The printer decides on values that are left empty; 65535 leaves a density empty.
    virtual bool SetFilmBox(const char16_t* filmOrientation, const char16_t* filmSizeID,
                            const char16_t* magnificationType, const char16_t* borderDensity,
                            const char16_t* emptyImageDensity, std::uint16_t minDensity,
                            std::uint16_t maxDensity, const char16_t* trim) = 0;
    virtual bool SetImageBox(const char16_t* imageFile, bool useRequestedImageSize,
                             const char16_t* requestedImageSize,
                             const char16_t* requestedDecimateCropBehavior) = 0;
    virtual void SetCallback(TolvaneCallback callback, PPrintResponse printData, int threadId) = 0;
    virtual bool Print(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                       std::uint16_t port) = 0;
    virtual void Free() = 0;

protected:
    ~IDcmPrintScu() = default;
};

class IDcmStoreScu {
public:
    /// Adds a syntax behind those preferred so far. A text that names no transfer syntax gives false and
    /// changes nothing.
    virtual bool AddTransferSyntaxUID(const char16_t* syntaxUid) = 0;
    virtual bool AddTransferSyntax(int xfer) = 0;
    virtual bool DeleteTransferSyntaxUID(const char16_t* syntaxUid) = 0;
    virtual bool DeleteTransferSyntax(int xfer) = 0;
    virtual void ResetTransferSyntaxes() = 0;
    virtual int GetTransferSyntaxesCount() = 0;
    virtual void SetSingleTransferSyntaxSOPPairs(bool enable) = 0;
    virtual void AlwaysOfferLEI(bool enable) = 0;
    virtual void SetJpegLossyQuality(std::uint32_t quality) = 0;
    virtual void SetJ2kRatio(std::uint32_t ratio) = 0;
    /// Both switches act only on objects whose pixel data had to be converted.
    virtual void InitEncoder(bool createSOPInstanceUID, bool convertToSC) = 0;
    virtual bool AddFile(const char16_t* fileName) = 0;  ///< false when it is no readable DICOM object
    virtual int AddFolder(const char16_t* folderName, bool recursive) = 0;  ///< the number of files added
    virtual void ResetFiles() = 0;
    virtual int GetFileCount() = 0;
    /// Sends the files. True when there was at least one and the peer accepted all.
    virtual bool Store(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                       std::uint16_t port) = 0;
    virtual void SetCallback(TolvaneCallback callback, PStoreResponse storeData, int threadId) = 0;
    virtual void Free() = 0;

protected:
    ~IDcmStoreScu() = default;
};

/// The exports, found by these names. A caller that binds them takes the pointer type from here:
///   auto create = reinterpret_cast<decltype(&CreateDataset)>(address);
extern "C" {

/// Null when there is no memory left.
IDcmDataset* CreateDataset();
IDcmRawImageFile* CreateRawImageFile();
IDcmEchoScu* CreateEchoScu();
IDcmStoreScu* CreateStoreScu();
IDcmFindScu* CreateFindScu();
IDcmMoveScu* CreateMoveScu();
IDcmPrintScu* CreatePrintScu();

/// A structured report as an HTML page. With a null `output`, `len` becomes the length needed, terminator
/// included. Otherwise at most `len` units are written, and `len` becomes the count written; a page that does
/// not fit gives false.
bool ConvertSR2Html(const char16_t* inputDcmFile, char16_t* output, int* len, const char16_t* cssFile,
                    int readFlags, int renderFlags);
/// Writes a structured report as an HTML page into a UTF-8 file; no file stays after a failure.
bool ConvertSR2HtmlFile(const char16_t* inputDcmFile, const char16_t* outputHtmlFile, const char16_t* cssFile,
                        int readFlags, int renderFlags);

/// Sends all that the named logger writes to the callback, and nowhere else. Without a pattern there is the
/// message alone; without a callback nothing is written any more. Levels: 0 everything, 10000 debug, 20000
/// information, 30000 warnings, 40000 errors, 50000 fatal errors, 60000 nothing.
void ConfigureCallbackAppender(const char16_t* logName, TolvaneLogCallback callback, const char16_t* pattern);
void SetLogLevel(const char16_t* logName, std::uint32_t logLevel);
const char16_t* GetLogNameDcmtk();
const char16_t* GetLogNameDicom();

/// Writes a new UID that ends in suffix. len counts the terminator; false when the buffer is too small.
bool GenerateUniqueIdentifier(const char16_t* suffix, char16_t* uid, int len);
/// The root of all UIDs made from now on; an empty text restores the toolkit's own.
void SetUidRoot(const char16_t* root);
/// Sets the character set for datasets that name none and whose bytes fit it. Empty means Windows-1252.
void SetUnnamedCharacterSet(const char16_t* term);

/// Ends the request that runs on this object, from any thread. The caller keeps the object alive meanwhile.
/// The request then returns false, after 5 seconds at the latest.
void CancelRequest(void* request);
/// Why this thread's last request failed, in English; empty after a success. `status` becomes the DIMSE
/// status that the peer gave, else 0. The text is valid until the thread's next request.
const char16_t* GetRequestError(std::uint32_t* status);

}  // extern "C"
