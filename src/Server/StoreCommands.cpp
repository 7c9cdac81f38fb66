#include <dcmtk/dcmnet/diutil.h>

#include <QCoreApplication>
#include <QFile>
#include <QScopeGuard>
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
#include "platform/StorageFolders.h"
#include "serveradmin/model/ServerNotices.h"

namespace {

DcmAutoRouting* enabledRouting() {
    DcmAutoRouting* routing = DcmAutoRouting::GetInstance();
    return routing && routing->IsEnabled() ? routing : nullptr;
}

// All transfer syntaxes, the preferred ones first.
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

// Asks for the host name on a thread of its own, so that nobody has to wait for the answer.
std::future<std::string> hostName(const std::string& address) {
    std::packaged_task<std::string()> question([address] { return Sockets::hostName(address); });
    std::future<std::string> name = question.get_future();
    std::thread(std::move(question)).detach();
    return name;
}

// Writes the file header that the toolkit's readers expect in front of a dataset.
void writeFileHeader(DcmOutputStream& stream, const T_DIMSE_C_StoreRQ& request, const char* transferSyntax,
                     const char* callingAETitle) {
    constexpr Uint8 version[] = {0, 1};
    DcmMetaInfo header;
    header.putAndInsertUint8Array(DCM_FileMetaInformationVersion, version, sizeof version);
    const auto put = [&](const DcmTagKey& tag, const char* value) { header.putAndInsertString(tag, value); };
    put(DCM_MediaStorageSOPClassUID, request.AffectedSOPClassUID);
    put(DCM_MediaStorageSOPInstanceUID, request.AffectedSOPInstanceUID);
    put(DCM_TransferSyntaxUID, transferSyntax);
    put(DCM_ImplementationClassUID, OFFIS_IMPLEMENTATION_CLASS_UID);
    put(DCM_ImplementationVersionName, OFFIS_DTK_IMPLEMENTATION_VERSION_NAME);
    put(DCM_SourceApplicationEntityTitle, callingAETitle);
    header.computeGroupLengthAndPadding(EGL_withGL, EPD_withoutPadding, EXS_LittleEndianExplicit,
                                        EET_ExplicitLength);
    header.transferInit();
    header.write(stream, EXS_LittleEndianExplicit, EET_ExplicitLength, nullptr);
    header.transferEnd();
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
    if (canStore) makeIncomingFolder();
    if (DcmAutoRouting* routing = canStore ? enabledRouting() : nullptr)
        routing->RegisterAssociation(id, association->params->DULparams.callingAPTitle);
    const auto ending = qScopeGuard([&] {
        QFile::remove(QString::fromStdString(receivedFile(id)));
        if (DcmAutoRouting* routing = canStore ? enabledRouting() : nullptr) routing->AssociationFinished(id);
    });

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
    // With the process ID in the name, a server that is still ending cannot touch the files of its successor.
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
    data.receivedFile = receivedFile(id);
    OFCondition result = receiveObject(data, request, presentationContext);
    if (result.good()) {
        if (data.status == STATUS_Success) storeInTurn(data, request);
        // The next object is written into the same file, and must not change the linked one.
        if (data.link) QFile::remove(QString::fromStdString(data.receivedFile));
        // Before the sender hears that it is stored, so that it is also forwarded after a crash.
        if (data.link && !data.fileName.empty())
            DcmAutoRouting::GetInstance()->AddFile(id, data.link, !data.isPoorer);
        result = respond(data, request, presentationContext);
    }
    if (result.bad()) SCP_LOG(ERROR, id, "C-STORE failed (" << result.text() << ")");
    return result;
}

// Receives an object into its file. A bad result ends the association. An object that cannot be written is
// still read to its end: the sender hears why, and smaller objects may still fit.
OFCondition DcmStoreSCP::receiveObject(StoreData& data, const T_DIMSE_C_StoreRQ& request,
                                       T_ASC_PresentationContextID presentationContext) {
    T_ASC_PresentationContext context;
    OFCondition result =
        ASC_findAcceptedPresentationContext(data.association->params, presentationContext, &context);
    if (result.bad()) return result;
    ArrivingObject file(data.receivedFile, DcmXfer(context.acceptedTransferSyntax).getXfer(), storedForm(),
                        [&](DcmOutputStream& stream, E_TransferSyntax syntax) {
                            writeFileHeader(stream, request, DcmXfer(syntax).getXferID(),
                                            data.association->params->DULparams.callingAPTitle);
                        });
    T_ASC_PresentationContextID received = 0;
    result = DIMSE_receiveDataSetInFile(data.association, m_blockingMode, m_dimseTimeout, &received,
                                        &file.Stream(), nullptr, nullptr);
    if (result.good() && received != presentationContext)
        result = makeDcmnetCondition(DIMSEC_INVALIDPRESENTATIONCONTEXTID, OF_error,
                                     "DIMSE: Presentation Contexts of Command and Data Set differ");
    const std::string& problem = file.Close();
    data.isReformed = file.IsReformed();
    if (result.good() && !problem.empty())
        refuse(data, {STATUS_STORE_Refused_OutOfResources, whyNotWritten(problem)});
    return result;
}

std::string DcmStoreSCP::whyNotWritten(const std::string& problem) const {
    const QString box = QString::fromStdString(m_imageBox);
    return StorageFolders::isMissing(box) ? StorageFolders::missingText(box).toStdString() : problem;
}

void DcmStoreSCP::refuse(StoreData& data, const Refusal& refusal) {
    data.status = refusal.status;
    data.comment = refusal.what();
    data.fileName.clear();
    SCP_LOG(ERROR, data.associationId, "Failed to store file (" << refusal.what() << ")");
    ServerNotice::Tell(
        ServerNotice::objectsRefused,
        {QString::fromLatin1(data.association->params->DULparams.callingAPTitle), "1", refusal.what()});
}

OFCondition DcmStoreSCP::respond(const StoreData& data, const T_DIMSE_C_StoreRQ& request,
                                 T_ASC_PresentationContextID presentationContext) {
    T_DIMSE_Message message{};
    message.CommandField = DIMSE_C_STORE_RSP;
    T_DIMSE_C_StoreRSP& response = message.msg.CStoreRSP;
    response.MessageIDBeingRespondedTo = request.MessageID;
    response.DimseStatus = data.status;
    response.DataSetType = DIMSE_DATASET_NULL;
    OFStandard::strlcpy(response.AffectedSOPClassUID, request.AffectedSOPClassUID,
                        sizeof response.AffectedSOPClassUID);
    OFStandard::strlcpy(response.AffectedSOPInstanceUID, request.AffectedSOPInstanceUID,
                        sizeof response.AffectedSOPInstanceUID);
    response.opts = O_STORE_AFFECTEDSOPCLASSUID | O_STORE_AFFECTEDSOPINSTANCEUID;
    if (request.opts & O_STORE_RQ_BLANK_PADDING) response.opts |= O_STORE_RSP_BLANK_PADDING;
    if (dcmPeerRequiresExactUIDCopy.get()) response.opts |= O_STORE_PEER_REQUIRES_EXACT_UID_COPY;

    if (getScpLogger().isEnabledFor(OFLogger::DEBUG_LOG_LEVEL)) {
        SCP_LOG(INFO, data.associationId, "Sending C-STORE Response");
        SCP_LOG(DEBUG, data.associationId, "Message:\n" << messageText(message, DIMSE_OUTGOING));
    } else {
        SCP_LOG(INFO, data.associationId,
                "Sending C-STORE Response (" << DU_cstoreStatusString(data.status) << ")");
    }
    DcmDataset detail;
    constexpr size_t longestComment = 64;
    if (!data.comment.empty())
        detail.putAndInsertString(DCM_ErrorComment, data.comment.substr(0, longestComment).c_str());
    return DIMSE_sendStoreResponse(data.association, presentationContext, &request, &response,
                                   data.comment.empty() ? nullptr : &detail);
}

// Stores a received object. Objects that take much memory wait for each other, since a file of one megabyte
// can become a gigabyte when it is parsed or decoded.
void DcmStoreSCP::storeInTurn(StoreData& data, const T_DIMSE_C_StoreRQ& request) {
    constexpr uint64_t muchMemory = 64 << 20;
    try {
        if (DcmAutoRouting* routing = enabledRouting(); routing && routing->Forwards(data.associationId))
            data.link = RoutedFile::Link(data.receivedFile);
        data.structure = FileStructure::check(data.receivedFile);
        if (data.structure.memory >= muchMemory) waitForTurn(data);
        storeReceived(data, request);
    } catch (const Refusal& refusal) {
        refuse(data, refusal);
    } catch (const std::exception& error) {
        refuse(data, {STATUS_STORE_Refused_OutOfResources, error.what()});
    }
    if (!data.turn.owns_lock()) return;
    data.fileFormat.clear();
    Machine::returnFreeMemory();
    data.turn.unlock();
}

void DcmStoreSCP::waitForTurn(StoreData& data) {
    if (data.turn.owns_lock()) return;
    data.turn = std::unique_lock(m_largeObject, std::defer_lock);
    while (!data.turn.try_lock_for(std::chrono::milliseconds(200)))
        if (IsStopRequested()) throw Refusal(STATUS_STORE_Refused_OutOfResources, "The server stops");
}

bool DcmStoreSCP::isLargeWhenConverted(DcmDataset& dataset) const {
    constexpr uint64_t manyPixels = 256 << 20;
    if (dataset.canWriteXfer(storageSyntaxFor(dataset))) return false;
    const auto layout = FrameLayout::check(Codecs::readFrameHeader(dataset));
    return layout && layout->totalBytes() >= manyPixels;
}

void DcmStoreSCP::storeReceived(StoreData& data, const T_DIMSE_C_StoreRQ& request) {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    const OFCondition loaded =
        Codecs::loadFile(data.fileFormat, data.receivedFile, data.structure, advanced.ignoreparsingerrors);
    if (loaded.bad())
        throw Refusal(STATUS_STORE_Error_CannotUnderstand, std::string("Invalid dataset: ") + loaded.text());
    DIC_UI sopClass = "", sopInstance = "";
    const bool found =
        DU_findSOPClassAndInstanceInDataSet(data.fileFormat.getDataset(), sopClass, sizeof(sopClass),
                                            sopInstance, sizeof(sopInstance), advanced.uidpadding);
    if (!found || !sopClass[0] || !sopInstance[0])
        throw Refusal(STATUS_STORE_Error_CannotUnderstand,
                      "Invalid dataset (SOP Class/Instance UID missing or invalid)");
    if (isLargeWhenConverted(*data.fileFormat.getDataset())) waitForTurn(data);
    SaveFile(data);
    if (strcmp(sopClass, request.AffectedSOPClassUID) == 0) return;
    SCP_LOG(WARN, data.associationId,
            "Dataset does not match SOP class in request message " << request.MessageID);
    data.status = STATUS_STORE_Warning_DataSetDoesNotMatchSOPClass;
}
