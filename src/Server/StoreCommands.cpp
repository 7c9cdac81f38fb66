#include <dcmtk/dcmnet/diutil.h>

#include <QCoreApplication>
#include <QFile>
#include <QtEndian>
#include <future>
#include <iomanip>
#include <thread>
#include <vector>

#include "Server/DcmAutoRouting.h"
#include "Server/DcmStoreSCP.h"
#include "ServerLib/Loggers.h"
#include "ServerLib/MessageTexts.h"
#include "codec/Codecs.h"
#include "codec/FileStructure.h"
#include "platform/Machine.h"
#include "platform/Sockets.h"

namespace {

DcmAutoRouting* enabledRouting() {
    DcmAutoRouting* routing = DcmAutoRouting::GetInstance();
    return routing && routing->IsEnabled() ? routing : nullptr;
}

// Preferred first. The machine's own byte order stands in front of the other one.
std::vector<const char*> everyTransferSyntax() {
    return {UID_JPEG2000TransferSyntax,
            UID_JPEG2000LosslessOnlyTransferSyntax,
            UID_JPEGProcess2_4TransferSyntax,
            UID_JPEGProcess1TransferSyntax,
            UID_JPEGProcess14SV1TransferSyntax,
            UID_RLELosslessTransferSyntax,
            UID_JPEGLSLosslessTransferSyntax,
            UID_JPEGLSLossyTransferSyntax,
            UID_DeflatedExplicitVRLittleEndianTransferSyntax,
            UID_JPEGProcess3_5TransferSyntax,
            UID_JPEGProcess6_8TransferSyntax,
            UID_JPEGProcess7_9TransferSyntax,
            UID_JPEGProcess10_12TransferSyntax,
            UID_JPEGProcess11_13TransferSyntax,
            UID_JPEGProcess14TransferSyntax,
            UID_JPEGProcess15TransferSyntax,
            UID_JPEGProcess16_18TransferSyntax,
            UID_JPEGProcess17_19TransferSyntax,
            UID_JPEGProcess20_22TransferSyntax,
            UID_JPEGProcess21_23TransferSyntax,
            UID_JPEGProcess24_26TransferSyntax,
            UID_JPEGProcess25_27TransferSyntax,
            UID_JPEGProcess28TransferSyntax,
            UID_JPEGProcess29TransferSyntax,
            UID_MPEG2MainProfileAtMainLevelTransferSyntax,
            UID_MPEG2MainProfileAtHighLevelTransferSyntax,
            UID_LittleEndianExplicitTransferSyntax,
            UID_BigEndianExplicitTransferSyntax,
            UID_LittleEndianImplicitTransferSyntax};
}

OFCondition acceptContexts(T_ASC_Association* association, std::vector<const char*> abstractSyntaxes,
                           std::vector<const char*> transferSyntaxes) {
    return ASC_acceptContextsWithPreferredTransferSyntaxes(
        association->params, abstractSyntaxes.data(), int(abstractSyntaxes.size()), transferSyntaxes.data(),
        int(transferSyntaxes.size()));
}

// Asks in a thread of its own that nobody waits for.
std::future<std::string> hostName(const std::string& address) {
    std::packaged_task<std::string()> question([address] { return Sockets::hostName(address); });
    std::future<std::string> name = question.get_future();
    std::thread(std::move(question)).detach();
    return name;
}

// The toolkit writes the received bytes behind a file header whose group length stands at byte 140. It does
// not notice when the last of them do not fit on the disc.
bool isComplete(const std::string& path, long receivedBytes) {
    QFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::ReadOnly) || !file.seek(140)) return false;
    const QByteArray length = file.read(4);
    if (length.size() != 4) return false;
    return file.size() >= 144 + qint64(qFromLittleEndian<quint32>(length.constData())) + receivedBytes;
}

}  // namespace

std::string DcmStoreSCP::GetRespondingAETitle(uint32_t, T_ASC_Association* association) {
    return association && association->params ? association->params->DULparams.calledAPTitle : "SERVER";
}

OFCondition DcmStoreSCP::NegotiateAssociation(uint32_t id, T_ASC_Association* association) {
    OFCondition result =
        acceptContexts(association, {UID_VerificationSOPClass, UID_PrivateShutdownSOPClass},
                       {UID_LittleEndianExplicitTransferSyntax, UID_BigEndianExplicitTransferSyntax,
                        UID_LittleEndianImplicitTransferSyntax});
    if (result.good() && m_configuration.server.assoccontrol.mode == 2) {
        result = m_associationConfiguration.evaluateAssociationParameters(
            m_configuration.server.assoccontrol.profile.c_str(), *association);
    } else if (result.good()) {
        result = acceptContexts(
            association,
            std::vector<const char*>(dcmAllStorageSOPClassUIDs,
                                     dcmAllStorageSOPClassUIDs + numberOfDcmAllStorageSOPClassUIDs),
            m_implicitOnly ? std::vector<const char*>{UID_LittleEndianImplicitTransferSyntax}
                           : everyTransferSyntax());
    }
    if (result.bad()) SCP_LOG(ERROR, id, "Association negotiation failed (" << result.text() << ")");
    return result;
}

bool DcmStoreSCP::HasStorageContext(T_ASC_Association* association) {
    if (!association) return false;
    const int count = ASC_countPresentationContexts(association->params);
    for (int i = 0; i < count; ++i) {
        T_ASC_PresentationContext context;
        if (ASC_getPresentationContext(association->params, i, &context).good() &&
            context.resultReason == ASC_P_ACCEPTANCE &&
            dcmIsaStorageSOPClassUID(context.abstractSyntax, ESSC_All))
            return true;
    }
    return false;
}

OFCondition DcmStoreSCP::ReceiveAndHandleCommands(uint32_t id, T_ASC_Association* association) {
    const bool canStore = HasStorageContext(association);
    if (DcmAutoRouting* routing = canStore ? enabledRouting() : nullptr)
        routing->RegisterAssociation(id, association->params->DULparams.callingAPTitle);

    const std::string address = association->params->DULparams.callingPresentationAddress;
    std::future<std::string> name;
    if (m_configuration.server.advanced.enablehostlookup) name = hostName(address);

    OFCondition result = EC_Normal;
    while (result.good() && !IsStopRequested()) {
        T_DIMSE_Message message{};
        T_ASC_PresentationContextID presentationContext = 0;
        result = DIMSE_receiveCommand(association, m_blockingMode, m_dimseTimeout, &presentationContext,
                                      &message, nullptr);
        if (result.bad()) break;
        const Command command(*this, id);
        result = handleCommand(id, association, message, presentationContext);
    }
    if (name.valid() && name.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        SCP_LOG(INFO, id, "The peer was " << name.get() << " (" << address << ")");
    // One file takes the bytes of every object in turn: making and removing one each time costs more than
    // writing it.
    QFile::remove(QString::fromStdString(receivedFile(id)));
    if (DcmAutoRouting* routing = canStore ? enabledRouting() : nullptr) routing->AssociationFinished(id);
    return result;
}

OFCondition DcmStoreSCP::handleCommand(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                                       T_ASC_PresentationContextID presentationContext) {
    switch (message.CommandField) {
        case DIMSE_C_STORE_RQ:
            return HandleStoreSCP(id, association, message, presentationContext);
        case DIMSE_C_ECHO_RQ:
            return HandleEchoSCP(id, association, message, presentationContext);
        case DIMSE_C_CANCEL_RQ:
            SCP_LOG(WARN, id, "Late C-CANCEL-RQ, ignoring");
            return EC_Normal;
        default:
            SCP_LOG(ERROR, id,
                    "Cannot handle command: 0x" << std::hex << std::setfill('0') << std::setw(4)
                                                << unsigned(message.CommandField));
            return DIMSE_BADCOMMANDTYPE;
    }
}

OFCondition DcmStoreSCP::HandleEchoSCP(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                                       T_ASC_PresentationContextID presentationContext) {
    SCP_LOG(DEBUG, id, "Received C-ECHO request");
    const OFCondition result = DIMSE_sendEchoResponse(association, presentationContext, &message.msg.CEchoRQ,
                                                      STATUS_Success, nullptr);
    if (result.bad())
        SCP_LOG(ERROR, id, "Sending C-ECHO response failed (" << result.text() << ")");
    else
        SCP_LOG(DEBUG, id, "C-ECHO successful");
    return result;
}

std::string DcmStoreSCP::receivedFile(uint32_t id) const {
    // A server that is still ending must not find the bytes of its successor under its own names.
    return m_imageBox + ".incoming/" + std::to_string(QCoreApplication::applicationPid()) + "-" +
           std::to_string(id);
}

OFCondition DcmStoreSCP::HandleStoreSCP(uint32_t id, T_ASC_Association* association, T_DIMSE_Message& message,
                                        T_ASC_PresentationContextID presentationContext) {
    T_DIMSE_C_StoreRQ& request = message.msg.CStoreRQ;
    if (getScpLogger().isEnabledFor(OFLogger::DEBUG_LOG_LEVEL)) {
        SCP_LOG(INFO, id, "Received C-STORE request");
        SCP_LOG(DEBUG, id, "Message:\n" << messageText(message, DIMSE_INCOMING));
    } else {
        SCP_LOG(INFO, id,
                "Received C-STORE request (MsgID "
                    << request.MessageID << ", "
                    << dcmSOPClassUIDToModality(request.AffectedSOPClassUID, "OT") << ")");
    }
    StoreData data;
    data.association = association;
    data.associationId = id;
    data.server = this;
    const OFCondition result =
        DIMSE_storeProvider(association, presentationContext, &request, receivedFile(id).c_str(), 1, nullptr,
                            storeSCPCallback, &data, m_blockingMode, m_dimseTimeout);
    if (result.bad()) {
        SCP_LOG(ERROR, id, "C-STORE failed (" << result.text() << ")");
        // The disc is full; the sender knows, and smaller objects may still fit.
        return result == DIMSE_OUTOFRESOURCES ? EC_Normal : result;
    }
    if (DcmAutoRouting* routing = enabledRouting()) routing->AddFile(id, data.fileName);
    return result;
}

void DcmStoreSCP::storeSCPCallback(void* context, T_DIMSE_StoreProgress* progress, T_DIMSE_C_StoreRQ* request,
                                   char* incomingFile, DcmDataset**, T_DIMSE_C_StoreRSP* response,
                                   DcmDataset** statusDetail) {
    if (progress->state != DIMSE_StoreEnd) return;
    *statusDetail = nullptr;
    StoreData& data = *static_cast<StoreData*>(context);
    if (response->DimseStatus == STATUS_Success) {
        try {
            response->DimseStatus =
                data.server->storeInTurn(data, *request, incomingFile, progress->progressBytes);
        } catch (const std::exception& error) {
            SCP_LOG(ERROR, data.associationId, "Failed to store file (" << error.what() << ")");
            response->DimseStatus = STATUS_STORE_Refused_OutOfResources;
        }
    }
    data.status = response->DimseStatus;

    if (getScpLogger().isEnabledFor(OFLogger::DEBUG_LOG_LEVEL)) {
        T_DIMSE_Message message{};
        message.CommandField = DIMSE_C_STORE_RSP;
        message.msg.CStoreRSP = *response;
        SCP_LOG(INFO, data.associationId, "Sending C-STORE Response");
        SCP_LOG(DEBUG, data.associationId, "Message:\n" << messageText(message, DIMSE_OUTGOING));
    } else {
        SCP_LOG(INFO, data.associationId,
                "Sending C-STORE Response (" << DU_cstoreStatusString(response->DimseStatus) << ")");
    }
}

// A file of one megabyte can become a gigabyte when it is parsed or decoded: a few of them at once would fill
// the memory.
uint16_t DcmStoreSCP::storeInTurn(StoreData& data, const T_DIMSE_C_StoreRQ& request,
                                  const std::string& incomingFile, long receivedBytes) {
    constexpr uint64_t muchMemory = 64 << 20;
    if (FileStructure::check(incomingFile).memory >= muchMemory && !waitForTurn(data))
        return STATUS_STORE_Refused_OutOfResources;
    const uint16_t status = storeReceived(data, request, incomingFile, receivedBytes);
    if (data.turn.owns_lock()) {
        data.fileFormat.clear();
        Machine::returnFreeMemory();
        data.turn.unlock();
    }
    return status;
}

bool DcmStoreSCP::waitForTurn(StoreData& data) {
    if (data.turn.owns_lock()) return true;
    data.turn = std::unique_lock(m_largeObject, std::defer_lock);
    while (!data.turn.try_lock_for(std::chrono::milliseconds(200)))
        if (IsStopRequested()) return false;
    return true;
}

bool DcmStoreSCP::isLargeWhenConverted(DcmDataset& dataset) const {
    constexpr uint64_t manyPixels = 256 << 20;
    if (dataset.canWriteXfer(storageSyntaxFor(dataset))) return false;
    const auto layout = FrameLayout::check(Codecs::readFrameHeader(dataset));
    return layout && layout->totalBytes() >= manyPixels;
}

uint16_t DcmStoreSCP::storeReceived(StoreData& data, const T_DIMSE_C_StoreRQ& request,
                                    const std::string& incomingFile, long receivedBytes) {
    uint16_t status = loadReceived(data, incomingFile, receivedBytes);
    if (status != STATUS_Success) return status;

    DIC_UI sopClass = "", sopInstance = "";
    const bool found = DU_findSOPClassAndInstanceInDataSet(data.fileFormat.getDataset(), sopClass,
                                                           sizeof(sopClass), sopInstance, sizeof(sopInstance),
                                                           m_configuration.server.advanced.uidpadding);
    if (!found || !sopClass[0] || !sopInstance[0]) {
        SCP_LOG(ERROR, data.associationId, "Invalid dataset (SOP Class/Instance UID missing or invalid)");
        return STATUS_STORE_Error_CannotUnderstand;
    }
    if (strcmp(sopClass, request.AffectedSOPClassUID) != 0) {
        SCP_LOG(WARN, data.associationId,
                "Dataset does not match SOP class in request message " << request.MessageID);
        status = STATUS_STORE_Warning_DataSetDoesNotMatchSOPClass;
    }
    if (isLargeWhenConverted(*data.fileFormat.getDataset()) && !waitForTurn(data))
        return STATUS_STORE_Refused_OutOfResources;
    const OFCondition saved = SaveFile(data);
    if (saved.good()) return status;
    SCP_LOG(ERROR, data.associationId, "Failed to store file (" << saved.text() << ")");
    return STATUS_STORE_Refused_OutOfResources;
}

uint16_t DcmStoreSCP::loadReceived(StoreData& data, const std::string& incomingFile, long receivedBytes) {
    if (!isComplete(incomingFile, receivedBytes)) {
        SCP_LOG(ERROR, data.associationId, "Failed to store file (no space left for received data)");
        return STATUS_STORE_Refused_OutOfResources;
    }
    const OFCondition loaded =
        Codecs::loadFile(data.fileFormat, incomingFile, m_configuration.server.advanced.ignoreparsingerrors);
    if (loaded.good()) return STATUS_Success;
    SCP_LOG(ERROR, data.associationId, "Invalid dataset (" << loaded.text() << ")");
    return STATUS_STORE_Error_CannotUnderstand;
}
