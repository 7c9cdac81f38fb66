// Files and structure of a dataset. Values are in DatasetValues.cpp, texts in DatasetTexts.cpp, pixels in
// DatasetFrames.cpp.
#include "toolkit/Dataset.h"

#include <algorithm>
#include <filesystem>
#include <sstream>

#include "codec/Codecs.h"
#include "toolkit/NewFile.h"
#include "toolkit/Texts.h"

namespace {

// As the xfer of SaveFile() it asks for the syntax that the dataset has at present.
constexpr int keepSyntax = -1;

// OFCondition copies the text, so a temporary string may be passed, as SaveFile() does.
OFCondition failure(const char* text) {
    return OFCondition(OFM_dcmdata, 1001, OF_error, text);
}

// Just 1 selects explicit lengths; every other number, 0 included, gives undefined lengths.
E_EncodingType encodingOf(int number) {
    return number == 1 ? EET_ExplicitLength : EET_UndefinedLength;
}

}  // namespace

Dataset::Dataset() : m_file(std::make_unique<DcmFileFormat>()), m_root(m_file->getDataset()) {}

// m_root has no value until adopt() has set it, so nothing may use it before.
Dataset::Dataset(std::unique_ptr<DcmDataset> content, bool lent) : m_isLent(lent) {
    adopt(std::move(content));
}

// The missing m_file marks this kind. The item is borrowed: it must outlive this object, and
// deleting this object leaves it in place.
Dataset::Dataset(DcmItem& itemOfAnother) : m_root(&itemOfAnother) {}

// Makes the content the dataset of a new file object without copying it (OFFalse). The former tree
// is deleted, and with it each item to which an object from FindOrCreateSequenceItem() may still
// point. Path, frame positions and file cache described the old content, so they are reset here.
void Dataset::adopt(std::unique_ptr<DcmDataset> content) {
    m_file = std::make_unique<DcmFileFormat>(content.release(), OFFalse);
    m_root = m_file->getDataset();
    m_originalXfer = EXS_Unknown;
    m_loadedPath.clear();
    m_nextFrame = m_nextFragment = 0;
    m_frameStarts.reset();
    m_fileCache.clear();
}

// Elements already in `to` stay, except where `from` has the same tag: the clone then replaces
// them.
void Dataset::copyElements(DcmItem& from, DcmItem& to) {
    for (unsigned long i = 0; i < from.card(); ++i)
        to.insert(static_cast<DcmElement*>(from.getElement(i)->clone()), OFTrue);
}

// run() calls this from its exception handler, so a failing conversion must not throw again. The
// error text is left empty in that case.
void Dataset::keepError(const char* message) noexcept {
    try {
        m_errorText = CharacterSets::utf16(message);
    } catch (const std::exception&) {
        m_errorText.clear();
    }
}

// Group 0002 lies in the meta header, beside the dataset and not in it. An item of another object
// has no such header, so its own elements are searched for every group.
DcmItem& Dataset::holderOf(std::uint16_t group) {
    return group == 0x0002 && m_file ? static_cast<DcmItem&>(*m_file->getMetaInfo()) : *m_root;
}

// Apart from lent objects, the object must come from `new` and is gone after this call.
void Dataset::Free() {
    if (!m_isLent) delete this;
}

// The pointer returned leads into m_text and holds until that string changes. After a failure it
// still shows what m_text held before.
const char16_t* Dataset::DumpDataset(int flags) {
    run([&]() -> OFCondition {
        // The dump quotes texts byte by byte, so they are brought into UTF-8 for the caller.
        Dataset copy;
        if (m_file)
            copy.m_file = std::make_unique<DcmFileFormat>(*m_file);
        else
            copyElements(*m_root, *copy.m_root);
        // Where m_file was replaced above, the dataset to which m_root pointed was deleted with
        // the old one.
        copy.m_root = copy.m_file->getDataset();
        copy.ConvertToUtf8();
        std::ostringstream out;
        copy.m_file->print(out, std::size_t(flags));
        m_text = CharacterSets::utf16(out.str());
        return EC_Normal;
    });
    return m_text.c_str();
}

// An item of another object is emptied in place, since it belongs to that object's tree. An own
// file is exchanged for an empty one, which clears the meta header too.
bool Dataset::Clear() {
    return run([&]() -> OFCondition {
        if (!m_file) return m_root->clear();
        adopt(std::make_unique<DcmDataset>());
        return EC_Normal;
    });
}

bool Dataset::HasRepresentation(int xfer, const void* parameter) {
    return dataset() && dataset()->hasRepresentation(
                            SyntaxOfNumber(xfer), static_cast<const DcmRepresentationParameter*>(parameter));
}

// Converts this object itself, not a copy. The last two arguments are ignored. An item of another
// object cannot be converted alone and gives an error.
bool Dataset::ChooseRepresentation(int xfer, int quality, void*, bool) {
    return run([&]() -> OFCondition {
        const E_TransferSyntax wanted = SyntaxOfNumber(xfer);
        if (!m_file || DcmXfer(wanted).getXfer() == EXS_Unknown) return EC_IllegalParameter;
        // True also for objects without pixels, which have nothing to convert.
        if (dataset()->canWriteXfer(wanted)) return EC_Normal;
        Codecs::ConversionOptions options;
        // One number serves two scales: 250 becomes quality 100 for JPEG but ratio 250 for JPEG
        // 2000, and 0 becomes 1 for both.
        options.jpegQuality = std::clamp(quality, 1, 100);
        options.jpeg2000Ratio = std::clamp(quality, 1, 1000);
        // What was remembered refers to the present pixel data. It is dropped before the
        // conversion, so it is gone even if that fails halfway.
        m_nextFrame = m_nextFragment = 0;
        m_frameStarts.reset();
        m_fileCache.clear();
        return Codecs::convert(*m_file, wanted, options);
    });
}

// The old content is given up before reading, so a failed load leaves an empty object and not the
// former one.
bool Dataset::LoadFile(const char16_t* fileName) {
    return run([&]() -> OFCondition {
        if (!m_file) return EC_IllegalCall;
        Clear();
        const std::string path = fromCaller(fileName);
        const OFCondition result = Codecs::loadFile(*m_file, path);
        // Loading may have exchanged the dataset inside the file object, so m_root is fetched
        // anew.
        m_root = m_file->getDataset();
        if (result.bad()) {
            Clear();
            return result;
        }
        // Set after Clear(), which would empty it, and after success alone.
        m_loadedPath = path;
        m_originalXfer = dataset()->getOriginalXfer();
        return result;
    });
}

// Compares the files themselves, so another spelling of the path or a link is recognised. If the
// target does not exist yet, `error` takes the failure and the answer is false.
bool Dataset::readsFrom(const std::string& path) const {
    std::error_code error;
    return !m_loadedPath.empty() && std::filesystem::equivalent(pathOf(m_loadedPath), pathOf(path), error);
}

// Saving has a lasting effect: the object is first converted to the wanted syntax and stays in it
// afterwards.
bool Dataset::SaveFile(const char16_t* fileName, int xfer, int encodingType, int groupLength, int padding,
                       int padLength, int subPadLength) {
    return run([&]() -> OFCondition {
        if (!m_file) return EC_IllegalCall;
        E_TransferSyntax wanted = xfer == keepSyntax ? dataset()->getCurrentXfer() : SyntaxOfNumber(xfer);
        // An unknown syntax, or one that does not suit this dataset, is replaced by Explicit VR
        // Little Endian without an error.
        if (wanted == EXS_Unknown || !Codecs::suits(*dataset(), wanted)) wanted = EXS_LittleEndianExplicit;
        // The inner call has already kept its error text. It is wrapped into a condition again,
        // because the outer run() stores the text of what is returned here.
        if (!ChooseRepresentation(NumberOfSyntax(wanted), 100, nullptr, false))
            return failure(fromCaller(m_errorText.c_str()).c_str());
        const std::string path = fromCaller(fileName);
        OFCondition result = EC_Normal;
        // The new file replaces the one from which long values would still be read.
        if (readsFrom(path)) result = m_file->loadAllDataIntoMemory();
        SaveOptions options;
        options.encodingType = encodingOf(encodingType);
        options.groupLength = E_GrpLenEncoding(groupLength);
        options.padding = E_PaddingEncoding(padding);
        options.padLength = Uint32(padLength);
        options.subPadLength = Uint32(subPadLength);
        // If the long values could not be read, nothing is written and the file on disk stays as
        // it is.
        return result.good() ? saveDicomFile(*m_file, path, wanted, options) : result;
    });
}

// The source must be a Dataset of this module. It must not stand for an item inside this object,
// because Clear() deletes that item before it is copied.
bool Dataset::CopyFrom(IDcmDataset* source) {
    return run([&]() -> OFCondition {
        auto* other = static_cast<Dataset*>(source);
        if (!other || !m_file) return EC_IllegalParameter;
        // Without this test Clear() would destroy the source.
        if (other == this) return EC_Normal;
        Clear();
        // An item has no file or meta header, so its elements alone are copied, and the original
        // syntax stays unknown.
        if (!other->m_file) {
            copyElements(*other->m_root, *m_root);
            return EC_Normal;
        }
        m_file = std::make_unique<DcmFileFormat>(*other->m_file);
        m_root = m_file->getDataset();
        m_originalXfer = other->m_originalXfer;
        // The copy reads its long values at once, since the source may change the file that holds them.
        return m_file->loadAllDataIntoMemory();
    });
}

bool Dataset::LoadAllDataIntoMemory() {
    return run([&]() -> OFCondition {
        return m_file ? m_file->loadAllDataIntoMemory() : m_root->loadAllDataIntoMemory();
    });
}

// DCMTK drops from memory the values longer than maxLength that it can read again from their file,
// so that file must stay available. A failure shows in GetLastError() alone.
void Dataset::CompactElements(std::uint32_t maxLength) {
    run([&]() -> OFCondition {
        m_root->compactElements(maxLength);
        return EC_Normal;
    });
}

bool Dataset::TagExists(std::uint16_t G, std::uint16_t E, bool searchIntoSub) {
    return holderOf(G).tagExists(DcmTagKey(G, E), searchIntoSub);
}

bool Dataset::TagExistsWithValue(std::uint16_t G, std::uint16_t E, bool searchIntoSub) {
    return holderOf(G).tagExistsWithValue(DcmTagKey(G, E), searchIntoSub);
}

bool Dataset::FindAndDeleteElement(std::uint16_t G, std::uint16_t E, bool allOccurrences,
                                   bool searchIntoSub) {
    return run(
        [&] { return holderOf(G).findAndDeleteElement(DcmTagKey(G, E), allOccurrences, searchIntoSub); });
}

bool Dataset::GetSequenceItemCount(std::uint16_t G, std::uint16_t E, std::uint32_t& itemNum) {
    return run([&]() -> OFCondition {
        DcmSequenceOfItems* sequence = nullptr;
        const OFCondition result = m_root->findAndGetSequence(DcmTagKey(G, E), sequence);
        // After a failure itemNum keeps the caller's value.
        if (result.good()) itemNum = std::uint32_t(sequence->card());
        return result;
    });
}

// Hands out a copy: changes to it do not reach this object, unlike with
// FindOrCreateSequenceItem().
bool Dataset::FindAndGetSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset*& item, int itemNum) {
    return run([&]() -> OFCondition {
        DcmItem* found = nullptr;
        const OFCondition result = m_root->findAndGetSequenceItem(DcmTagKey(G, E), found, itemNum);
        if (result.bad()) return result;
        auto content = std::make_unique<DcmDataset>();
        copyElements(*found, *content);
        // Texts in an item may depend on the character set declared outside it. Cut loose, the
        // copy would lose that, so it inherits the declaration unless it has its own.
        OFString characterSet;
        if (!content->tagExists(DCM_SpecificCharacterSet) &&
            m_root->findAndGetOFStringArray(DCM_SpecificCharacterSet, characterSet).good())
            content->putAndInsertOFStringArray(DCM_SpecificCharacterSet, characterSet);
        // A null pointer gets a new object, which the caller must free; an existing one is reused
        // and loses its content. The copy is complete by now, so `item` may even be this object.
        if (!item) item = new Dataset;
        static_cast<Dataset*>(item)->adopt(std::move(content));
        return result;
    });
}

// The result writes straight into this object's tree and is valid only as long as the item stays
// there. Whatever `item` pointed to before is overwritten and not freed.
bool Dataset::FindOrCreateSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset*& item, int itemNum) {
    return run([&]() -> OFCondition {
        DcmItem* found = nullptr;
        const OFCondition result = m_root->findOrCreateSequenceItem(DcmTag(G, E), found, itemNum);
        if (result.good()) item = new Dataset(*found);
        return result;
    });
}

bool Dataset::FindAndDeleteSequenceItem(std::uint16_t G, std::uint16_t E, int itemNum) {
    return run([&] { return m_root->findAndDeleteSequenceItem(DcmTagKey(G, E), itemNum); });
}

// Inserts a copy, so the caller keeps `item` and must still free it. A meta header of `item` is
// left out.
bool Dataset::InsertSequenceItem(std::uint16_t G, std::uint16_t E, IDcmDataset* item, int itemNum) {
    return run([&]() -> OFCondition {
        if (!item) return EC_IllegalParameter;
        auto copy = std::make_unique<DcmItem>();
        copyElements(static_cast<Dataset*>(item)->content(), *copy);
        const OFCondition result = m_root->insertSequenceItem(DcmTag(G, E), copy.get(), itemNum);
        // After success the sequence owns the copy; after a failure the smart pointer still does
        // and deletes it.
        if (result.good()) copy.release();
        return result;
    });
}

bool Dataset::InsertEmptyElement(std::uint16_t G, std::uint16_t E, bool replaceOld) {
    return run([&]() -> OFCondition {
        DcmItem& holder = holderOf(G);
        // The call below replaces an existing element, so the caller's wish to keep it has to be
        // checked here.
        if (!replaceOld && holder.tagExists(DcmTagKey(G, E))) return EC_DoubledTag;
        return holder.insertEmptyElement(DcmTag(G, E), OFTrue);
    });
}
