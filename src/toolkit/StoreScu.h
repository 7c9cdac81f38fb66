#pragma once

#include <string>
#include <vector>

#include "codec/Codecs.h"
#include "toolkit/Association.h"
#include "toolkit/tolvane_api.h"

/// Sends files, each in the syntax that suits the peer best, converted where needed.
class StoreScu : public IDcmStoreScu {
public:
    virtual ~StoreScu() = default;

    bool AddTransferSyntaxUID(const char16_t* syntaxUid) override;
    bool AddTransferSyntax(int xfer) override;
    bool DeleteTransferSyntaxUID(const char16_t* syntaxUid) override;
    bool DeleteTransferSyntax(int xfer) override;
    void ResetTransferSyntaxes() override { m_preferred.clear(); }
    int GetTransferSyntaxesCount() override { return int(m_preferred.size()); }
    void SetSingleTransferSyntaxSOPPairs(bool enable) override { m_hasContextForEachSyntax = enable; }
    void AlwaysOfferLEI(bool enable) override { m_alwaysOfferImplicit = enable; }
    void SetJpegLossyQuality(std::uint32_t quality) override;
    void SetJ2kRatio(std::uint32_t ratio) override;
    void InitEncoder(bool createSOPInstanceUID, bool convertToSC) override;
    bool AddFile(const char16_t* fileName) override;
    int AddFolder(const char16_t* folderName, bool recursive) override;
    void ResetFiles() override { m_files.clear(); }
    int GetFileCount() override { return int(m_files.size()); }
    bool Store(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
               std::uint16_t port) override;
    void SetCallback(TolvaneCallback callback, PStoreResponse storeData, int threadId) override;
    void Free() override { delete this; }

private:
    struct File {
        std::string path, sopClass;
        E_TransferSyntax syntax;
    };
    using Files = std::vector<const File*>;

    /// The files that one association sends, and the contexts that it proposes for them.
    struct Batch {
        std::vector<Association::Context> contexts;
        Files files;
    };

    bool addFile(const std::string& path);
    std::vector<Batch> plan() const;
    std::vector<Association::Context> contextsFor(const std::string& sopClass, const Files& files) const;
    void sendBatch(Request& request, const Peer& peer, const Batch& batch);
    /// The result for one file. status: the peer's, or 0xC000 when the peer gave none.
    struct Outcome {
        std::uint16_t status = 0xC000;
        std::string problem;
    };
    Outcome sendFile(Request& request, Association& association, const File& file);
    std::vector<Association::Accepted> bestFirst(const Association& association, const File& file) const;
    bool prepare(const Association& association, DcmFileFormat& object, Association::Accepted& context) const;
    Outcome transmit(Association& association, DcmDataset& dataset, T_ASC_PresentationContextID context);
    void report(Request& request, const File& file, const Outcome& outcome);

    std::vector<E_TransferSyntax> m_preferred;
    bool m_hasContextForEachSyntax = false, m_alwaysOfferImplicit = false;
    bool m_createsInstanceUid = false, m_convertsToSecondaryCapture = false;
    Codecs::ConversionOptions m_options;
    std::vector<File> m_files;
    std::uint32_t m_sent = 0, m_failed = 0;
    TolvaneCallback m_callback = nullptr;
    PStoreResponse m_record = nullptr;
};
