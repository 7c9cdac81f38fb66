#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/dcasccfg.h>
#include <dcmtk/dcmnet/dimse.h>

#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "Server/DcmDatabase.h"
#include "Server/FilesInWork.h"
#include "ServerLib/DcmBaseSCP.h"
#include "ServerLib/DcmStatusServer.h"
#include "serveradmin/model/DcmConfiguration.h"

/// The storage server. An object that arrives goes its way on its association's thread: the bytes unparsed
/// into a file of the folder ".incoming", its structure checked, parsed, converted to the chosen transfer
/// syntax, written and flushed, moved to its place in the image box, registered in the study database; only
/// then is it acknowledged.
///
/// Source files: DcmStoreSCP.cpp start and stop, StoreCommands.cpp associations and their commands,
/// StoreFile.cpp what becomes of an object.
class DcmStoreSCP : public DcmBaseSCP {
public:
    /// One C-STORE request on its way.
    struct StoreData {
        std::unique_lock<std::timed_mutex> turn;  ///< owned by an object that takes much memory
        std::string fileName;                     ///< of the stored file, as soon as it is known
        DcmFileFormat fileFormat;
        T_ASC_Association* association = nullptr;
        uint32_t associationId = 0;
        DcmStoreSCP* server = nullptr;
        uint16_t status = 0;  ///< of the response
    };

    DcmStoreSCP();
    ~DcmStoreSCP() override;

    /// Before Start: whether the program runs as a service.
    void SetServiceMode(bool service) { m_serviceMode = service; }

    /// Stores, registers and draws a received object. A good result means that it is safe.
    OFCondition SaveFile(StoreData& data);

protected:
    OFCondition Init() override;
    OFCondition Clean() override;
    OFCondition NegotiateAssociation(uint32_t id, T_ASC_Association* association) override;
    OFCondition ReceiveAndHandleCommands(uint32_t id, T_ASC_Association* association) override;
    std::string GetRespondingAETitle(uint32_t id, T_ASC_Association* association) override;
    bool VerifyCallingAETitle(const std::string&) override { return true; }
    bool VerifyCalledAETitle(const std::string&) override { return true; }
    bool VerifyServiceAvailability(T_ASC_Parameters*) override { return true; }

private:
    struct Version {
        std::string productName, productVersion, fileVersion;
    };

    void loadSettings();
    void ReadVersionInfo();
    void InitLogging();
    void logUidRoots() const;
    bool initDatabase();
    void setUpAssociationControl();
    bool loadAssociationProfile();
    void setUpHostLookup();
    void setUpStorageSyntax();
    void setUpNetworkMode();
    void setUpParsing();
    void logThumbnails() const;
    bool setUpPort();
    OFCondition InitAutoRouting();
    OFCondition StartStatusServer();
    void StopStatusServer();
    void emptyIncomingFolder();

    static bool HasStorageContext(T_ASC_Association* association);
    OFCondition handleCommand(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                              T_ASC_PresentationContextID presentationContext);
    OFCondition HandleEchoSCP(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                              T_ASC_PresentationContextID presentationContext);
    OFCondition HandleStoreSCP(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                               T_ASC_PresentationContextID presentationContext);
    static void storeSCPCallback(void* data, T_DIMSE_StoreProgress* progress, T_DIMSE_C_StoreRQ* request,
                                 char* incomingFile, DcmDataset** dataset, T_DIMSE_C_StoreRSP* response,
                                 DcmDataset** statusDetail);
    uint16_t storeInTurn(StoreData& data, const T_DIMSE_C_StoreRQ& request, const std::string& incomingFile,
                         long receivedBytes);
    uint16_t storeReceived(StoreData& data, const T_DIMSE_C_StoreRQ& request, const std::string& incomingFile,
                           long receivedBytes);
    bool waitForTurn(StoreData& data);
    bool isLargeWhenConverted(DcmDataset& dataset) const;
    E_TransferSyntax storageSyntaxFor(DcmDataset& dataset) const;
    uint16_t loadReceived(StoreData& data, const std::string& incomingFile, long receivedBytes);
    /// Where an association's objects arrive.
    std::string receivedFile(uint32_t id) const;

    bool CreateFilename(StoreData& data, std::string& path);
    OFCondition ConvertDataset(StoreData& data, E_TransferSyntax target);
    void addCharacterSet(StoreData& data);
    OFCondition writeFile(StoreData& data, E_TransferSyntax syntax);
    OFCondition registerNewFile(StoreData& data, E_TransferSyntax syntax);
    OFCondition registerFile(StoreData& data, E_TransferSyntax syntax);

    DcmConfiguration m_configuration;
    std::string m_imageBox;  ///< ends with "/"
    DcmAssociationConfiguration m_associationConfiguration;
    bool m_serviceMode = false;
    bool m_implicitOnly = false;
    E_TransferSyntax m_storageSyntax = EXS_Unknown;  ///< unknown: as received
    T_DIMSE_BlockingMode m_blockingMode = DIMSE_BLOCKING;
    int m_dimseTimeout = 0;
    Version m_version;
    std::set<std::string> m_imageSOPClasses;  ///< they get a thumbnail
    FilesInWork m_filesInWork;
    std::timed_mutex m_largeObject;
    std::unique_ptr<Server::DcmDatabase> m_database;
    std::unique_ptr<DcmStatusServer> m_statusServer;
};
