#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/dimse.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "ServerLib/DcmBaseSCU.h"
#include "serveradmin/model/DcmConfiguration.h"

class WakeEvent;

/// One received object on its way to one destination.
struct RoutedFile {
    std::string path;
    std::string sopClass;  ///< empty when the file could not be read
    std::string sopInstance;
    std::vector<std::string> predecessors;  ///< UIDs of the objects that a converted copy was made from
    std::string sentInstance;               ///< the UID by which the node knows the object
    std::string study;                      ///< UID of the study
    uint16_t bitsStored = 0;                ///< 0: unknown, or no image
    std::string problem;                    ///< why the file could not be read

    /// Reads a file, except for its large values.
    static RoutedFile Read(const std::string& path);
    /// Gives the received file a second name and returns that path. Its content stays as it came, whatever
    /// happens to the stored object. The file is deleted when nobody holds the path any more.
    static std::shared_ptr<const std::string> Link(const std::string& received);
};

/// Sends stored files to one DICOM node over one association. What the node takes in another transfer syntax
/// is converted on its way; the stored files are never touched.
class DcmStoreSCU : public DcmBaseSCU {
public:
    using Settings = DcmConfiguration::AutoRouting::General;
    /// Called for each file that will not be sent again: the node has it, or does not accept its SOP class.
    using Settled = std::function<void(const RoutedFile&, bool isTaken)>;
    /// Seconds after which a single try to connect ends when no time-out is set.
    static constexpr int longestTry = 30;

    /// `name` begins every message. `syntax` is proposed for each SOP class, implicit little endian beside
    /// it. Soon after `stop` is set, a run ends. `isNodeSilent` becomes true when the node has owed an answer
    /// for a minute, and stays true after a run for which nobody answered at the node's port, or the node
    /// had no place.
    DcmStoreSCU(const std::string& name, const Settings& settings, E_TransferSyntax syntax,
                const WakeEvent& stop, std::atomic<bool>& isNodeSilent);

    /// Sends the files over one association. Removes those from the list that were sent, and those whose SOP
    /// class the node does not accept.
    void Store(const std::string& callingAETitle, const std::string& calledAETitle, const std::string& host,
               uint16_t port, std::vector<RoutedFile>& files, const Settled& settled);

protected:
    OFCondition AddPresentationContexts(T_ASC_Parameters* parameters) override;

private:
    enum class Outcome { Delivered, NotAccepted, Failed };

    OFCondition SendFiles(std::vector<RoutedFile>& files, const Settled& settled);
    Outcome sendFile(RoutedFile& routed, OFCondition& exchange);
    T_ASC_PresentationContextID prepare(const std::string& failure, DcmFileFormat& file,
                                        const std::string& sopClass, T_ASC_PresentationContextID context);
    T_ASC_PresentationContextID adapt(DcmFileFormat& file, T_ASC_PresentationContextID context);
    OFCondition ConvertDataset(DcmFileFormat& file, E_TransferSyntax target);
    T_ASC_PresentationContextID FindFallbackPresentationContextID(const std::string& sopClass,
                                                                  const std::string& fileSyntax) const;

    OFCondition storeObject(DcmDataset& dataset, T_ASC_PresentationContextID context, uint16_t& status);
    OFCondition receiveResponse(uint16_t messageId, T_DIMSE_Message& response);
    void endAssociation(const OFCondition& exchange);

    const Settings m_settings;
    const E_TransferSyntax m_syntax;
    const WakeEvent& m_stop;
    std::atomic<bool>& m_isNodeSilent;
    std::vector<std::string> m_sopClasses;  ///< the classes that are proposed to the node
};
