#include "toolkit/StoreScu.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "toolkit/SyntaxNumbers.h"
#include "toolkit/Texts.h"
#include "toolkit/UniqueIdentifiers.h"

namespace {

constexpr int storeSeconds = 300;
constexpr std::size_t maxContexts = 128;

const std::vector<std::string> plainSyntaxes = {UID_LittleEndianExplicitTransferSyntax,
                                                UID_LittleEndianImplicitTransferSyntax};

// An empty text names no syntax, although DCMTK has some without a UID.
E_TransferSyntax syntaxOf(const char16_t* uid) {
    const std::string text = fromCaller(uid);
    return text.empty() ? EXS_Unknown : DcmXfer(text.c_str()).getXfer();
}

std::string nameOf(const std::filesystem::path& path) {
    const std::u8string name = path.u8string();
    return std::string(name.begin(), name.end());
}

bool isCalledDicomdir(const std::filesystem::path& path) {
    std::string name = path.filename().string();
    std::transform(name.begin(), name.end(), name.begin(),
                   [](char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; });
    return name == "DICOMDIR";
}

void addOnce(std::vector<E_TransferSyntax>& list, E_TransferSyntax syntax) {
    if (std::find(list.begin(), list.end(), syntax) == list.end()) list.push_back(syntax);
}

std::string text(DcmItem& item, const DcmTagKey& tag) {
    OFString value;
    item.findAndGetOFString(tag, value);
    return value.c_str();
}

}  // namespace

bool StoreScu::AddTransferSyntaxUID(const char16_t* syntaxUid) {
    return AddTransferSyntax(NumberOfSyntax(syntaxOf(syntaxUid)));
}

bool StoreScu::AddTransferSyntax(int xfer) {
    const E_TransferSyntax syntax = DcmXfer(SyntaxOfNumber(xfer)).getXfer();
    if (syntax == EXS_Unknown) return false;
    addOnce(m_preferred, syntax);
    return true;
}

bool StoreScu::DeleteTransferSyntaxUID(const char16_t* syntaxUid) {
    return DeleteTransferSyntax(NumberOfSyntax(syntaxOf(syntaxUid)));
}

bool StoreScu::DeleteTransferSyntax(int xfer) {
    return std::erase(m_preferred, SyntaxOfNumber(xfer)) > 0;
}

void StoreScu::SetJpegLossyQuality(std::uint32_t quality) {
    m_options.jpegQuality = int(std::clamp(quality, 1u, 100u));
}

void StoreScu::SetJ2kRatio(std::uint32_t ratio) {
    m_options.jpeg2000Ratio = int(std::clamp(ratio, 1u, 1000u));
}

void StoreScu::InitEncoder(bool createSOPInstanceUID, bool convertToSC) {
    m_createsInstanceUid = createSOPInstanceUID;
    m_convertsToSecondaryCapture = convertToSC;
}

void StoreScu::SetCallback(TolvaneCallback function, PStoreResponse storeData, int) {
    m_callback = function;
    m_record = storeData;
}

bool StoreScu::AddFile(const char16_t* fileName) {
    try {
        return addFile(fromCaller(fileName));
    } catch (const std::exception&) {
        return false;
    }
}

bool StoreScu::addFile(const std::string& path) {
    DcmFileFormat object;
    if (Codecs::loadFile(object, path).bad()) return false;
    File file{path, text(*object.getDataset(), DCM_SOPClassUID), object.getDataset()->getOriginalXfer()};
    if (file.sopClass.empty() || text(*object.getDataset(), DCM_SOPInstanceUID).empty()) return false;
    m_files.push_back(std::move(file));
    return true;
}

int StoreScu::AddFolder(const char16_t* folderName, bool recursive) {
    namespace fs = std::filesystem;
    int added = 0;
    try {
        // A folder that cannot be read to its end gives the files found until then.
        std::error_code error;
        std::vector<fs::path> found;
        fs::recursive_directory_iterator entry(pathOf(fromCaller(folderName)),
                                               fs::directory_options::skip_permission_denied, error);
        for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
            std::error_code unknown;
            if (!recursive && entry->is_directory(unknown)) entry.disable_recursion_pending();
            if (entry->is_regular_file(unknown) && !isCalledDicomdir(entry->path()))
                found.push_back(entry->path());
        }
        std::sort(found.begin(), found.end());
        for (const fs::path& path : found) added += addFile(nameOf(path));
    } catch (const std::exception&) {
        return added;
    }
    return added;
}

std::vector<Association::Context> StoreScu::contextsFor(const std::string& sopClass,
                                                        const Files& members) const {
    std::vector<E_TransferSyntax> syntaxes = m_preferred;
    bool hasPlainFile = false;
    for (const File* file : members) {
        addOnce(syntaxes, file->syntax);
        hasPlainFile = hasPlainFile || !DcmXfer(file->syntax).isEncapsulated();
    }
    addOnce(syntaxes, EXS_LittleEndianExplicit);
    if (m_alwaysOfferImplicit || hasPlainFile) addOnce(syntaxes, EXS_LittleEndianImplicit);

    std::vector<Association::Context> contexts;
    for (const E_TransferSyntax syntax : syntaxes) {
        if (contexts.empty() || m_hasContextForEachSyntax) contexts.push_back({sopClass, {}});
        contexts.back().transferSyntaxes.push_back(DcmXfer(syntax).getXferID());
    }
    // A peer takes one syntax of each context. Objects that cannot be brought into it need a second context.
    if (contexts.size() == 1 && syntaxes.size() > plainSyntaxes.size())
        contexts.push_back({sopClass, plainSyntaxes});
    return contexts;
}

std::vector<StoreScu::Batch> StoreScu::plan() const {
    std::vector<std::string> order;
    std::map<std::string, Files> classes;
    for (const File& file : m_files) {
        Files& members = classes[file.sopClass];
        if (members.empty()) order.push_back(file.sopClass);
        members.push_back(&file);
    }
    std::vector<Batch> batches(1);
    for (const std::string& sopClass : order) {
        const Files& members = classes[sopClass];
        std::vector<Association::Context> contexts = contextsFor(sopClass, members);
        if (m_convertsToSecondaryCapture && sopClass != UID_SecondaryCaptureImageStorage)
            for (const auto& context : contextsFor(UID_SecondaryCaptureImageStorage, members))
                contexts.push_back(context);
        if (batches.back().contexts.size() + contexts.size() > maxContexts) batches.emplace_back();
        Batch& batch = batches.back();
        batch.contexts.insert(batch.contexts.end(), contexts.begin(), contexts.end());
        batch.files.insert(batch.files.end(), members.begin(), members.end());
    }
    return batches;
}

bool StoreScu::Store(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                     std::uint16_t port) {
    Request request(static_cast<IDcmStoreScu*>(this));
    m_sent = m_failed = 0;
    try {
        if (m_files.empty()) return request.fail("No DICOM files to send");
        const Peer peer = Peer::from(callingAE, calledAE, peerHost, port);
        for (const Batch& batch : plan()) sendBatch(request, peer, batch);
    } catch (const std::exception& error) {
        return request.fail(error.what());
    }
    if (request.isCancelled()) return request.fail("Cancelled");
    return m_sent == m_files.size();
}

void StoreScu::sendBatch(Request& request, const Peer& peer, const Batch& batch) {
    std::optional<Association> association;
    // Some nodes break off at an object that they dislike, so the next object gets a new association. When a
    // node breaks off at that one, too, the rest is not sent.
    for (int attempts = 2; const File* file : batch.files) {
        if (request.isCancelled()) break;
        if ((!association || !association->isOpen()) && attempts > 0) {
            --attempts;
            if (!association.emplace(request).open(peer, batch.contexts)) attempts = 0;
        }
        Outcome outcome;
        if (association->isOpen()) outcome = sendFile(request, *association, *file);
        if (association->isOpen()) attempts = 1;
        report(request, *file, outcome);
    }
    if (association) association->release();
}

std::vector<Association::Accepted> StoreScu::bestFirst(const Association& association,
                                                       const File& file) const {
    std::vector<E_TransferSyntax> order = m_preferred;
    for (const E_TransferSyntax syntax : {file.syntax, EXS_LittleEndianExplicit, EXS_LittleEndianImplicit})
        addOnce(order, syntax);
    std::vector<Association::Accepted> contexts = association.accepted(file.sopClass);
    const auto rank = [&](const Association::Accepted& context) {
        return std::find(order.begin(), order.end(), context.transferSyntax) - order.begin();
    };
    // Leaves out syntaxes that were only proposed for other files: they could be lossy.
    std::erase_if(contexts, [&](auto& context) { return rank(context) == std::ssize(order); });
    std::stable_sort(contexts.begin(), contexts.end(), [&](auto& a, auto& b) { return rank(a) < rank(b); });
    return contexts;
}

// Brings the object into the context's syntax. When the conversion changes the object's class, `context`
// becomes a context of the new class.
bool StoreScu::prepare(const Association& association, DcmFileFormat& object,
                       Association::Accepted& context) const {
    DcmDataset& dataset = *object.getDataset();
    if (!Codecs::suits(dataset, context.transferSyntax)) return false;
    if (dataset.canWriteXfer(context.transferSyntax)) return true;
    if (Codecs::convert(object, context.transferSyntax, m_options).bad()) return false;
    const std::string uid = m_createsInstanceUid ? UniqueIdentifiers::make() : std::string();
    if (Codecs::markConverted(dataset, uid, m_convertsToSecondaryCapture).bad()) return false;
    if (!m_convertsToSecondaryCapture) return true;
    for (const Association::Accepted& other : association.accepted(text(dataset, DCM_SOPClassUID))) {
        if (!dataset.canWriteXfer(other.transferSyntax)) continue;
        context = other;
        return true;
    }
    return false;
}

StoreScu::Outcome StoreScu::sendFile(Request& request, Association& association, const File& file) {
    Outcome outcome;
    outcome.problem = association.accepted(file.sopClass).empty()
                          ? "The peer does not take this kind of object"
                          : "The peer takes no form that the image can be brought into";
    for (Association::Accepted context : bestFirst(association, file)) {
        DcmFileFormat object;
        const OFCondition loaded = Codecs::loadFile(object, file.path);
        if (loaded.bad()) return {0xC000, loaded.text()};
        if (prepare(association, object, context))
            return transmit(association, *object.getDataset(), context.id);
        if (request.isCancelled()) break;
    }
    return outcome;
}

StoreScu::Outcome StoreScu::transmit(Association& association, DcmDataset& dataset,
                                     T_ASC_PresentationContextID context) {
    T_DIMSE_Message message = {}, answer = {};
    message.CommandField = DIMSE_C_STORE_RQ;
    T_DIMSE_C_StoreRQ& store = message.msg.CStoreRQ;
    store.MessageID = association.nextMessageId();
    store.DataSetType = DIMSE_DATASET_PRESENT;
    store.Priority = DIMSE_PRIORITY_MEDIUM;
    OFStandard::strlcpy(store.AffectedSOPClassUID, text(dataset, DCM_SOPClassUID).c_str(), sizeof(DIC_UI));
    OFStandard::strlcpy(store.AffectedSOPInstanceUID, text(dataset, DCM_SOPInstanceUID).c_str(),
                        sizeof(DIC_UI));
    if (!association.send(context, message, &dataset) || !association.receive(answer, storeSeconds)) {
        association.abort();
        return {};
    }
    if (answer.CommandField != DIMSE_C_STORE_RSP ||
        answer.msg.CStoreRSP.MessageIDBeingRespondedTo != store.MessageID) {
        association.abort();
        return {0xC000, "Unexpected answer"};
    }
    const std::uint16_t status = answer.msg.CStoreRSP.DimseStatus;
    return {status, isDone(status) ? std::string() : statusWords(status)};
}

void StoreScu::report(Request& request, const File& file, const Outcome& outcome) {
    const bool isSent = isDone(outcome.status);
    ++(isSent ? m_sent : m_failed);
    // With an empty `problem` the association has reported the failure itself.
    if (!isSent && !outcome.problem.empty()) request.fail(outcome.problem, outcome.status);
    if (!m_record || !m_callback) return;
    const std::u16string name = CharacterSets::utf16(file.path);
    m_record->status = outcome.status;
    m_record->total = std::uint32_t(m_files.size());
    m_record->sent = m_sent;
    m_record->failed = m_failed;
    m_record->filename = name.c_str();
    m_record->filenamelen = std::uint32_t(name.size());
    m_callback();
    m_record->filename = nullptr;
    m_record->filenamelen = 0;
}
