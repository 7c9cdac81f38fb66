/*
 * Puts a DCMTK dataset behind an interface of UTF-16 texts, plain numbers and bool results.
 * Elements are reached through m_root; m_file, if there is one, owns the tree below it and the
 * meta header with group 0002. An operation passed to run() answers false on a bad condition or an
 * exception and leaves the reason for GetLastError(). Whatever replaces the content or the pixels
 * must also drop the remembered frame positions and the file cache: adopt() does so for new
 * content, ChooseRepresentation() for a conversion.
 */
#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcfcache.h>
#include <dcmtk/dcmdata/dctk.h>

#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "toolkit/SyntaxNumbers.h"
#include "toolkit/tolvane_api.h"

/// IDcmDataset over DCMTK. Three kinds: an object that owns a whole file (the usual one), one that is lent to
/// a callback and survives its Free(), and one that writes into an item of another object.
class Dataset : public IDcmDataset {
public:
    // Starts with an empty dataset in a file of its own, so LoadFile() and CopyFrom() can be used
    // at once.
    Dataset();
    /// Takes over the content. When `lent`, Free() does nothing, and the creator deletes the object.
    explicit Dataset(std::unique_ptr<DcmDataset> content, bool lent = false);
    // Works directly on the item, without owning it. LoadFile(), SaveFile(), CopyFrom() and
    // ChooseRepresentation() need a whole file and fail on such an object.
    explicit Dataset(DcmItem& itemOfAnother);
    // Free() deletes through this class, and a derived object is destroyed completely because the
    // destructor is virtual.
    virtual ~Dataset() = default;

    /// The elements outside group 0002.
    DcmItem& content() { return *m_root; }
    /// Copies element by element, since a DCMTK dataset put into a sequence as it stands is written damaged.
    static void copyElements(DcmItem& from, DcmItem& to);

    // The DcmFileFormat, or null for an item of another object. It stays owned here, and Clear(),
    // LoadFile() and CopyFrom() replace it, so the pointer must not be kept across them.
    void* GetPtr() override { return m_file.get(); }
    const char16_t* DumpDataset(int flags) override;
    // Tells of the last failure that run() has seen. A success does not empty it, so it says
    // something only right after a call has returned false.
    const char16_t* GetLastError() override { return m_errorText.c_str(); }
    bool Clear() override;
    // The syntax that the content had in the file it came from. A conversion does not change it;
    // after Clear() it is unknown until the next load or copy.
    int GetOriginalXfer() override { return NumberOfSyntax(m_originalXfer); }
    // Answers false for an item of another object, which has no pixel representations of its own.
    // It bypasses run(), so a false answer leaves no error text.
    bool HasRepresentation(int xfer, const void* parameter) override;
    bool ChooseRepresentation(int xfer, int quality, void* parameter, bool flag) override;
    bool LoadFile(const char16_t* fileName) override;
    // The xfer -1 keeps the present syntax. The object may be converted on the way, so frames read
    // afterwards come from the new representation.
    bool SaveFile(const char16_t* fileName, int xfer, int encodingType, int groupLength, int padding,
                  int padLength, int subPadLength) override;
    // The result does not depend on the source's file: for a source with a file, long values are
    // read into memory before the call returns.
    bool CopyFrom(IDcmDataset* source) override;
    bool LoadAllDataIntoMemory() override;
    void CompactElements(std::uint32_t maxLength) override;

    // Looks into the meta header for group 0002, if there is one. As a plain question it does not
    // touch the error text.
    bool TagExists(std::uint16_t G, std::uint16_t E, bool searchIntoSub) override;
    bool TagExistsWithValue(std::uint16_t G, std::uint16_t E, bool searchIntoSub) override;
    bool FindAndDeleteElement(std::uint16_t G, std::uint16_t E, bool allOccurrences,
                              bool searchIntoSub) override;
    bool GetSequenceItemCount(std::uint16_t G, std::uint16_t E, std::uint32_t& itemNum) override;
    // Gives an independent copy of the item, whereas the next method gives access to the item
    // itself.
    bool FindAndGetSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset*& item, int itemNum) override;
    bool FindOrCreateSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset*& item, int itemNum) override;
    bool FindAndDeleteSequenceItem(std::uint16_t G, std::uint16_t E, int itemNum) override;
    // Copies the elements of `item`, so later changes to `item` do not show in the sequence.
    bool InsertSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset* item, int itemNum) override;
    bool InsertEmptyElement(std::uint16_t G, std::uint16_t E, bool replaceOld) override;

    bool FindAndGetString(std::uint16_t G, std::uint16_t E, const char16_t*& value,
                          bool searchIntoSub) override;
    bool FindAndGetAnsiString(std::uint16_t G, std::uint16_t E, const char*& value,
                              bool searchIntoSub) override;
    bool FindAndGetUint8(std::uint16_t G, std::uint16_t E, std::uint8_t& value, std::uint32_t pos,
                         bool searchIntoSub) override;
    bool FindAndGetUint8Array(std::uint16_t G, std::uint16_t E, const std::uint8_t*& arr,
                              std::uint32_t& arrLen, bool searchIntoSub) override;
    bool FindAndGetUint16(std::uint16_t G, std::uint16_t E, std::uint16_t& value, std::uint32_t pos,
                          bool searchIntoSub) override;
    bool FindAndGetUint16Array(std::uint16_t G, std::uint16_t E, const std::uint16_t*& arr,
                               std::uint32_t& arrLen, bool searchIntoSub) override;
    bool FindAndGetUint32(std::uint16_t G, std::uint16_t E, std::uint32_t& value, std::uint32_t pos,
                          bool searchIntoSub) override;
    bool FindAndGetUint32Array(std::uint16_t G, std::uint16_t E, const std::uint32_t*& arr,
                               std::uint32_t& arrLen, bool searchIntoSub) override;
    bool FindAndGetSint16(std::uint16_t G, std::uint16_t E, std::int16_t& value, std::uint32_t pos,
                          bool searchIntoSub) override;
    bool FindAndGetSint16Array(std::uint16_t G, std::uint16_t E, const std::int16_t*& arr,
                               std::uint32_t& arrLen, bool searchIntoSub) override;
    bool FindAndGetSint32(std::uint16_t G, std::uint16_t E, std::int32_t& value, std::uint32_t pos,
                          bool searchIntoSub) override;
    bool FindAndGetSint32Array(std::uint16_t G, std::uint16_t E, const std::int32_t*& arr,
                               std::uint32_t& arrLen, bool searchIntoSub) override;
    bool FindAndGetFloat32(std::uint16_t G, std::uint16_t E, float& value, std::uint32_t pos,
                           bool searchIntoSub) override;
    bool FindAndGetFloat32Array(std::uint16_t G, std::uint16_t E, const float*& arr, std::uint32_t& arrLen,
                                bool searchIntoSub) override;
    bool FindAndGetFloat64(std::uint16_t G, std::uint16_t E, double& value, std::uint32_t pos,
                           bool searchIntoSub) override;
    bool FindAndGetFloat64Array(std::uint16_t G, std::uint16_t E, const double*& arr, std::uint32_t& arrLen,
                                bool searchIntoSub) override;

    bool PutAndInsertString(std::uint16_t G, std::uint16_t E, const char16_t* value, const char16_t* charset,
                            bool replaceOld) override;
    bool PutAndInsertAnsiString(std::uint16_t G, std::uint16_t E, const char* value,
                                bool replaceOld) override;
    bool PutAndInsertUint8Array(std::uint16_t G, std::uint16_t E, const std::uint8_t* arr,
                                std::uint32_t arrLen, bool replaceOld) override;
    bool PutAndInsertUint16(std::uint16_t G, std::uint16_t E, std::uint16_t value, std::uint32_t pos,
                            bool replaceOld) override;
    bool PutAndInsertUint16Array(std::uint16_t G, std::uint16_t E, const std::uint16_t* arr,
                                 std::uint32_t arrLen, bool replaceOld) override;
    bool PutAndInsertUint32(std::uint16_t G, std::uint16_t E, std::uint32_t value, std::uint32_t pos,
                            bool replaceOld) override;
    bool PutAndInsertSint16(std::uint16_t G, std::uint16_t E, std::int16_t value, std::uint32_t pos,
                            bool replaceOld) override;
    bool PutAndInsertSint16Array(std::uint16_t G, std::uint16_t E, const std::int16_t* arr,
                                 std::uint32_t arrLen, bool replaceOld) override;
    bool PutAndInsertSint32(std::uint16_t G, std::uint16_t E, std::int32_t value, std::uint32_t pos,
                            bool replaceOld) override;
    bool PutAndInsertFloat32(std::uint16_t G, std::uint16_t E, float value, std::uint32_t pos,
                             bool replaceOld) override;
    bool PutAndInsertFloat32Array(std::uint16_t G, std::uint16_t E, const float* arr, std::uint32_t arrLen,
                                  bool replaceOld) override;
    bool PutAndInsertFloat64(std::uint16_t G, std::uint16_t E, double value, std::uint32_t pos,
                             bool replaceOld) override;
    bool PutAndInsertFloat64Array(std::uint16_t G, std::uint16_t E, const double* arr, std::uint32_t arrLen,
                                  bool replaceOld) override;

    bool IsAffectedBySpecificCharacterSet() override;
    bool ConvertCharacterSetFromTo(const char16_t* fromCharset, const char16_t* toCharset, bool transliterate,
                                   bool updateCharset) override;
    bool ConvertCharacterSetTo(const char16_t* toCharset, bool transliterate, bool ignoreCharset) override;
    bool ConvertToUtf8() override;

    bool GetUncompressedFrame(std::uint32_t frameNo, void*& frame, std::uint32_t& frameSize,
                              const char16_t*& colorModel, bool pixelDataIsUncompressed) override;
    void FreeUncompressedFrame(void* frame) override;
    // Lets go of the file that the cache may hold open between partial reads of a long value. The
    // values remain readable, as the cache is filled again when needed.
    void DetachFileCache() override { m_fileCache.clear(); }
    void Free() override;

private:
    /// Runs one operation: keeps the text of its failure, and no exception gets past it.
    template <typename Operation>
    bool run(Operation operation) {
        // Calls may be nested, as when LoadFile() calls Clear(): each level turns its own failures
        // into a result, and the outermost one decides what the caller gets.
        try {
            const OFCondition result = operation();
            // The text is kept before the condition goes out of scope, because afterwards nothing
            // but the bool is left.
            if (result.bad()) keepError(result.text());
            return result.good();
        } catch (const std::exception& exception) {
            keepError(exception.what());
            return false;
        }
    }
    // Cannot throw, since it is also called while an exception is being handled.
    void keepError(const char* text) noexcept;

    // The meta header for group 0002 and m_root for all others. Methods that take a tag of any
    // group must go through this, or they miss the header.
    DcmItem& holderOf(std::uint16_t group);
    // The single place that installs new content with all its side effects. Assigning m_file
    // directly is right only after Clear() and if m_root is set again.
    void adopt(std::unique_ptr<DcmDataset> content);
    /// Null for an item of another object.
    DcmDataset* dataset() { return m_file ? m_file->getDataset() : nullptr; }
    OFCondition put(const DcmTag& tag, const std::string& bytes, bool replaceOld);
    OFCondition readFrame(std::uint32_t frameNo, std::unique_ptr<std::uint8_t[]>& buffer, std::uint32_t& size,
                          OFString& colours);
    // Asked before writing, to learn whether the target is the very file from which values may
    // still be missing in memory.
    bool readsFrom(const std::string& path) const;

    // Declared before m_root, since members are initialised in this order and the default
    // constructor takes m_root from it.
    std::unique_ptr<DcmFileFormat> m_file;  ///< null for an item of another object
    // Points into m_file or to the borrowed item and owns nothing. It dangles as soon as m_file is
    // replaced and must then be set again.
    DcmItem* m_root;
    // True for an object that its creator deletes; Free() then leaves it alone.
    bool m_isLent = false;
    E_TransferSyntax m_originalXfer = EXS_Unknown;
    // Set by a successful LoadFile() and emptied with the content. It stays set when all values
    // have been read into memory, which costs SaveFile() no more than a needless check.
    std::string m_loadedPath;  ///< the file that long values may still be read from
    // They hold the texts behind pointers given to the caller, so the next change of a string ends
    // the life of what was returned from it.
    std::u16string m_errorText, m_text;
    std::string m_bytes;

    // Serves partial reads of values left in the file, and must be cleared when the content or its
    // representation changes.
    DcmFileCache m_fileCache;
    // Without a value the search has not been made for the present pixels, which differs from a
    // search that found an empty list.
    std::optional<std::vector<std::uint32_t>> m_frameStarts;  ///< what findFrames has found
    // The two belong together and are reset together: frame 0 begins at fragment 0. A stale pair
    // would point into the fragments of former pixel data.
    std::uint32_t m_nextFrame = 0,
                  m_nextFragment = 0;  ///< where the frame after the one read last begins
};
