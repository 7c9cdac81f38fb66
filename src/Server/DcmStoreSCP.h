#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/dcasccfg.h>
#include <dcmtk/dcmnet/dimse.h>

#include <memory>
#include <mutex>
#include <set>
#include <stdexcept>
#include <string>

#include "Server/ArrivingObject.h"
#include "Server/DcmDatabase.h"
#include "Server/FilesInWork.h"
#include "ServerLib/DcmBaseSCP.h"
#include "ServerLib/DcmStatusServer.h"
#include "codec/FileStructure.h"
#include "serveradmin/model/DcmConfiguration.h"

/// The storage server. Each object is handled on the thread of its association: written into a file in
/// ".incoming", checked, encoded anew only when the settings ask for another form, moved to its place in the
/// image box, flushed, and registered in the study database. Only then is it acknowledged.
///
/// Source files: DcmStoreSCP.cpp start and stop, StoreCommands.cpp associations and their commands,
/// StoreFile.cpp what becomes of an object.
class DcmStoreSCP : public DcmBaseSCP {
public:
    /// One C-STORE request on its way.
    struct StoreData {
        std::unique_lock<std::timed_mutex> turn;  ///< held by an object that takes much memory
        std::string receivedFile;                 ///< path of the object as it came, with a file header
        /// Second name of receivedFile, when the object is to be forwarded.
        std::shared_ptr<const std::string> link;
        std::string fileName;             ///< path of the stored file, as soon as it is known
        FileStructure::Result structure;  ///< structure of receivedFile
        /// receivedFile is not brought into the wanted form: it got this form on arrival, or was corrected.
        bool isReformed = false;
        bool isPoorer = false;         ///< a lossy copy or former report of what is stored
        bool isInOtherSeries = false;  ///< stored in another series than the sender has named
        int corrections = 0;           ///< how often it was corrected while it was moved to its place
        DcmFileFormat fileFormat;
        T_ASC_Association* association = nullptr;
        uint32_t associationId = 0;
        uint16_t status = 0;  ///< sent in the response: STATUS_Success, a warning or a refusal
        std::string comment;  ///< the reason of a refusal, for the sender
    };

    DcmStoreSCP();
    ~DcmStoreSCP() override;

    /// Call before Start. `service` tells whether the program runs as a service.
    void SetServiceMode(bool service) { m_serviceMode = service; }

    /// Closes the status pipe. Happens also when the server ends.
    void StopStatusServer();

    /// Stores and registers a received object, and makes its thumbnail. When this returns, the object is
    /// safe. Throws Refusal.
    void SaveFile(StoreData& data);

protected:
    OFCondition Init() override;
    void OnListening() override;
    void OnPortRefused(const std::string& reason) override;
    OFCondition Clean() override;
    OFCondition NegotiateAssociation(uint32_t id, T_ASC_Association* association) override;
    OFCondition ReceiveAndHandleCommands(uint32_t id, T_ASC_Association* association) override;
    std::string GetRespondingAETitle(uint32_t id, T_ASC_Association* association) override;
    bool VerifyCallingAETitle(const std::string&) override { return true; }
    bool VerifyCalledAETitle(const std::string&) override { return true; }
    bool VerifyServiceAvailability(T_ASC_Parameters*) override { return true; }

private:
    /// Why an object is not stored.
    struct Refusal : std::runtime_error {
        Refusal(uint16_t status, const std::string& reason) : runtime_error(reason), status(status) {}
        uint16_t status;
    };
    struct Version {
        std::string productName, productVersion, fileVersion;
    };

    bool loadSettings();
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
    void emptyIncomingFolder();
    void makeIncomingFolder() const;

    static bool HasStorageContext(T_ASC_Association* association);
    OFCondition handleCommand(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                              T_ASC_PresentationContextID presentationContext);
    OFCondition HandleEchoSCP(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                              T_ASC_PresentationContextID presentationContext);
    OFCondition HandleStoreSCP(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                               T_ASC_PresentationContextID presentationContext);
    OFCondition receiveObject(StoreData& data, const T_DIMSE_C_StoreRQ& request,
                              T_ASC_PresentationContextID presentationContext);
    std::string whyNotWritten(const std::string& problem) const;
    void refuse(StoreData& data, const Refusal& refusal);
    void storeInTurn(StoreData& data, const T_DIMSE_C_StoreRQ& request);
    void storeReceived(StoreData& data, const T_DIMSE_C_StoreRQ& request);
    OFCondition respond(const StoreData& data, const T_DIMSE_C_StoreRQ& request,
                        T_ASC_PresentationContextID presentationContext);
    void waitForTurn(StoreData& data);
    bool isLargeWhenConverted(DcmDataset& dataset) const;
    E_TransferSyntax storageSyntaxFor(DcmDataset& dataset) const;
    /// The path of the file into which an association's objects are received.
    std::string receivedFile(uint32_t id) const;

    bool correct(StoreData& data, const std::string& file, bool isRefused = false) const;
    static void readAgain(StoreData& data);
    std::string CreateFilename(StoreData& data);
    std::string seriesFor(DcmDataset& dataset, const std::string& studyFolder, const std::string& received,
                          const std::string& sopInstance) const;
    bool lacksCharacterSet(DcmDataset& dataset) const;
    bool keepsForm(const FileStructure::Form& form) const;
    std::optional<StoredForm> storedForm() const;
    bool isStoredAsReceived(StoreData& data) const;
    E_TransferSyntax convert(StoreData& data);
    void addCharacterSet(StoreData& data);
    void writeFile(StoreData& data, E_TransferSyntax syntax, const std::string& file);
    bool replacesStoredFile(StoreData& data, const std::string& file);
    bool placeFile(StoreData& data, const std::string& file, E_TransferSyntax syntax);

    DcmConfiguration m_configuration;
    std::string m_imageBox;  ///< ends with "/"
    DcmAssociationConfiguration m_associationConfiguration;
    bool m_serviceMode = false;
    bool m_implicitOnly = false;
    E_TransferSyntax m_storageSyntax = EXS_Unknown;  ///< unknown: each object keeps its own
    T_DIMSE_BlockingMode m_blockingMode = DIMSE_BLOCKING;
    int m_dimseTimeout = 0;
    Version m_version;
    std::set<std::string> m_imageSOPClasses;  ///< objects of these classes get a thumbnail
    FilesInWork m_filesInWork;
    std::timed_mutex m_largeObject;
    std::unique_ptr<Server::DcmDatabase> m_database;
    std::unique_ptr<DcmStatusServer> m_statusServer;
};
