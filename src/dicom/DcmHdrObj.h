#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <memory>
#include <vector>

#include "dicom/DcmBaseObj.h"
#include "dicom/DcmTag.h"
#include "dicom/Frames.h"

class HeaderSource;
class IDcmDataset;
class TdcmHdrObj;

/// What a tag names: a plain element, a sequence, or nothing. Owned by the header object.
struct ElementRef {
    TdcmTag* tag = nullptr;
    TdcmHdrObj* sequence = nullptr;

    explicit operator bool() const { return tag || sequence; }
};

/// One DICOM dataset as a tree of elements. The class plays three roles: a header (the dataset of a file, or
/// one built in memory), a sequence (holds items, no elements) and an item of a sequence (holds elements as a
/// header does). A header owns everything below it.
///
/// Pixel data are not read with the header; only their place is kept. For compressed and deflated pixels the
/// toolkit opens the file, too. Look-ups are safe from several threads as long as nobody changes the object.
class TdcmHdrObj : public TdcmBaseObj {
public:
    /// Reads the file when a name is given; see SetFileName.
    explicit TdcmHdrObj(const QString& fileName = {});
    ~TdcmHdrObj() override;
    TdcmHdrObj(const TdcmHdrObj&) = delete;
    TdcmHdrObj& operator=(const TdcmHdrObj&) = delete;

    /// --- file ---

    /// Name of the file that was read, without frame suffix; empty when there was none.
    QString FileName() const;
    /// Reads a file, or the file of a frame name ("FILE#FRM3"). Never throws: an unreadable file leaves the
    /// object empty, which IsValid tells.
    void SetFileName(const QString& name);
    /// Reads the file of exactly this name. Without such a file the object stays as it was. An unchanged file
    /// is not read again unless SetForceReload asked for it.
    void ReadDCMHeader(const QString& fileName);
    /// Reads a DICOM file from memory.
    void ReadBuffer(const QByteArray& image);
    bool IsValid() const { return TagCount() > 0; }

    void SetForceReload(bool on);
    void SetReadPixelData(bool on);  ///< keep pixel data in the tree instead of its place only
    /// When pixel data are kept in the tree: keeps only the first of several uncompressed frames.
    /// MultiFrameShortened tells whether frames were left out.
    void SetMultiFrameReadFirstSliceOnly(bool on);
    bool MultiFrameShortened() const;
    qint64 ImageOffset() const;  ///< where the value of Pixel Data begins in the file
    qint64 ImageSize() const;    ///< bytes of Pixel Data in the file; 0 for compressed images

    /// The toolkit's dataset with the same file, opened on first use; null without the toolkit. Stays with
    /// this object and belongs to the thread that uses it.
    IDcmDataset* DatasetHelper() const;

    /// The value of pixel data that were not read.
    static constexpr const char* PixelPlaceholder = "PIXEL buffer";

    /// --- saving (explicit VR little endian) ---

    void SetWriteWithPreamble(bool on);  ///< off at first; needed for a valid file
    /// Writes everything but pixel data. False, with the former file untouched, when anything fails.
    bool SaveAsDicom(const QString& fileName) const;
    /// Writes the elements, with writePixelData also group 7FE0. Compressed pixel data are refused.
    bool WriteDCMHeader(const QString& fileName, bool writePixelData) const;
    QByteArray SaveToBuffer() const;
    qint64 GetDatasetLength() const;  ///< length of SaveToBuffer, without writing it

    /// --- editing ---

    /// Adds or replaces a plain element. Without VR the dictionary gives VR and name. A sequence under that
    /// tag stays as it is. The value is stored as it stands: use AddTagUnicode for texts that were decoded.
    bool AddTag(TTagArray tag, const QByteArray& value, Vr vr = {}, const QString& name = {});
    bool AddTag(int group, int element, const QByteArray& value, Vr vr = {}, const QString& name = {}) {
        return AddTag({group, element}, value, vr, name);
    }
    /// Stores a text in the given character set. False, and nothing stored, when the set lacks a character.
    bool AddTagUnicode(TTagArray tag, const QString& value, const QString& characterSet);
    /// Brings all texts, those of the items included, into another character set and names it. False, and
    /// nothing changed, when the set lacks a character. Private elements outside of sequences keep their
    /// bytes.
    bool ConvertCharacterSet(const QString& characterSet);
    /// Adds or finds a sequence; null when the tag holds a plain element.
    TdcmHdrObj* AddSequence(TTagArray tag, const QString& description = {}, const QString& name = {});
    /// Appends an item to this sequence. Null when this object is no sequence.
    TdcmHdrObj* AddItem();
    /// Copies all elements, sequences and items of another object over those of this one.
    void AddTags(const TdcmHdrObj& source);
    /// Copies the elements of patient and study, texts in the source's own character set.
    void AssignStudyLevelTags(const TdcmHdrObj& source);
    bool DeleteTag(TTagArray tag);
    bool DeleteTag(int group, int element) { return DeleteTag({group, element}); }
    bool DeleteItem(int number);  ///< counted from 1
    /// Puts the items of this sequence into the given order; items that `order` lacks are deleted.
    void ArrangeItems(const std::vector<TdcmHdrObj*>& order);
    void Clear();

    /// --- looking up ---

    bool TagExists(TTagArray tag) const { return bool(GetObject(tag)); }
    ElementRef GetObject(TTagArray tag) const;
    ElementRef GetObject(int group, int element) const { return GetObject({group, element}); }
    bool ReadTag(TTagArray tag, QString& name, QString& vr, QString& vm) const;

    /// The value as text, decoded and trimmed; "SEQUENCE" for a sequence, empty when absent. A segment above
    /// 0 picks one of several values.
    QString ReadTagValue(TTagArray tag, int segment = 0) const;
    QString ReadTagValue(int group, int element) const { return ReadTagValue(TTagArray{group, element}); }
    /// The bytes as stored: for binary values, and to carry a text on together with its character set.
    QByteArray ReadTagValueAsANSIString(TTagArray tag) const;
    /// The part of a text with this number, counted from 1, between backslashes.
    static QString GetSegmentOfString(const QString& text, int segment);
    /// The Specific Character Set that holds here: this object's own, else that of the nearest object around
    /// it.
    QString GetRootCharset() const;

    int GetUSRegionCount() const;

    /// Appends the header dump, a line for each element; items and what they hold begin with ">>".
    void FillStringList(QStringList& list, const QString& prefix = {}) const;

    /// --- sequences and items ---

    bool isSequence() const { return m_role == Role::Sequence; }
    bool isSequenceItem() const { return m_role == Role::Item; }
    int ItemsCount() const { return isSequence() ? int(m_items.size()) : 0; }
    int GetItemsCount() const { return ItemsCount(); }
    bool HasItems() const { return ItemsCount() > 0; }
    TdcmHdrObj* GetSequenceItem(int number) const;  ///< counted from 1; null outside
    TdcmHdrObj* GetSubSequenceItem(TTagArray sequence, int number) const;
    TdcmHdrObj* Parent() const { return m_parent; }
    int ParentItemIndex() const;  ///< an item's place in its sequence, from 0
    TTagArray SequenceTag() const { return m_sequenceTag; }
    QString SequenceName() const;
    /// How the sequence or item was stored, in words.
    QString SequenceValue() const { return m_description; }
    /// The bytes of an item of compressed pixel data, when they were kept.
    QByteArray PixelFragment() const { return m_fragment; }
    /// The place of an item's tag in the file.
    qint64 ItemBytePosition() const { return m_itemPosition; }

    /// --- walking through the elements, ascending by tag ---

    struct Entry {
        quint32 key;  ///< group and element
        std::unique_ptr<TdcmTag> tag;
        std::unique_ptr<TdcmHdrObj> sequence;

        TTagArray Tag() const { return {int(key >> 16), int(key & 0xFFFF)}; }
    };
    static quint32 KeyOf(TTagArray tag) {
        return quint32(tag.Group & 0xFFFF) << 16 | quint32(tag.Element & 0xFFFF);
    }
    const std::vector<Entry>& Entries() const { return m_entries; }
    int TagCount() const { return int(m_entries.size()); }
    int GroupCount() const;
    bool HasMetaHeader() const { return !m_entries.empty() && m_entries.front().key >> 16 == 2; }

    /// Walk through the elements with a position that the object remembers. Look-ups, copying and saving do
    /// not move it. The functions that return a text give a number like "$0010", or an empty text at the end.
    QString GotoFirstGroup();
    QString GotoNextGroup();
    QString GotoFirstElement();
    QString GotoNextElement();
    bool GotoFirstTag();
    bool GotoFirstTag(int& group, int& element);
    bool GotoNextTag();
    bool GotoNextTag(int& group, int& element);
    bool GotoTag(TTagArray tag);
    ElementRef GetCurrentObject() const;
    int GetCurrentGroup() const;  ///< -1 without a position
    bool DeleteCurrentTag();

    /// --- pictures ---

    /// For workers that share a header there is PixelAccess (dicom/PixelAccess.h).

    /// The decoded frame, counted from 1; a number above the count gives the last one. Null, with a line in
    /// the log, when there is no picture.
    PixelFramePtr ReadFrame(int frame);
    /// Whether the toolkit has to read the pixels: compressed and deflated ones. All others are read from the
    /// file.
    bool NeedsToolkitForPixels() const;
    bool HasWholePixelSequence() const;  ///< whether compressed pixel data are complete
    bool GetPixelOfFrame(int frame, QByteArray& bytes);
    /// The stored bytes (Y0 Y1 Cb Cr for two pixels) of an uncompressed YBR_FULL_422 frame; false for other
    /// images.
    bool GetPixelOfYBRFrame(int frame, QByteArray& bytes) const;
    QString GetDecompressedColorModel() const;  ///< the colour model of the frame read last
    int FrameCount() const;                     ///< at least 1
    /// An entry for each frame, made on first use (on the thread that owns the object) and then shared.
    FrameTable Frames() const;

    /// Whether geometry, window and the like are stored for each frame.
    bool IsEnhSOPC() const;
    static bool IsEnhSOPC(const QString& sopClassUid);
    bool GetEnhIOP(int frame, QString& orientation) const;
    bool GetEnhIPP(int frame, QString& position) const;
    bool GetEnhPixSpacing(int frame, TTagArray tag, QString& value) const;
    bool GetEnhSliceLocation(int frame, QString& value) const;
    bool GetEnhSliceThickness(int frame, QString& value) const;
    bool GetEnhWinCen(int frame, double& width, double& center) const;
    bool GetEnhSlopeInt(int frame, double& slope, double& intercept) const;
    /// Returns the distance of two planes in tenths of a millimetre. `distance1` and `distance2` become the
    /// distances of the planes from the origin along their normals, in millimetres.
    static double CalcDistanceBetweenSlices(const QString& orientation1, const QString& orientation2,
                                            const QString& position1, const QString& position2,
                                            double& distance1, double& distance2);

private:
    friend class HeaderReader;
    enum class Role : quint8 { Header, Sequence, Item };
    struct FileState;

    const Entry* Find(TTagArray tag) const;
    Entry& Insert(quint32 key);
    FileState& State() const;
    void ReadFrom(HeaderSource& source);
    /// The VR of an element by the dictionary. For pixel data and pixel values it depends on what the dataset
    /// says of its pixels.
    Vr ResolveVr(TTagArray tag, const DictionaryEntry* entry) const;
    /// The element's value in this object, or in the nearest object around it that has the element.
    QByteArray NearestValue(TTagArray tag) const;
    /// Whether the private elements of this group are the suite's own.
    bool HasOwnPrivateCreator(int group) const;
    bool EncodeTexts(const QString& characterSet,
                     std::vector<std::pair<TdcmTag*, QByteArray>>& encoded) const;
    size_t GroupBegin(int group) const;
    const Entry* CurrentEntry() const;
    bool CurrentTag(int& group, int& element) const;

    std::vector<Entry> m_entries;                      ///< sorted by key
    std::vector<std::unique_ptr<TdcmHdrObj>> m_items;  ///< the items, when this is a sequence
    TdcmHdrObj* m_parent = nullptr;
    TTagArray m_sequenceTag;
    QString m_sequenceName;
    QString m_description;
    QByteArray m_fragment;
    qint64 m_itemPosition = 0;
    int m_currentGroup = -1;  ///< the remembered position: a group number and an index within the group
    int m_currentElement = -1;
    Role m_role = Role::Header;
    mutable std::unique_ptr<FileState> m_file;  ///< only headers that were read or configured have one
};
