/*
 * Sends files to a DICOM node as C-STORE requests, over one association for each call of Store.
 * Store collects the SOP classes from which AddPresentationContexts builds the proposal. SendFiles
 * hands the files to sendFile, which loads one, has prepare and adapt fit it to an accepted
 * context, and sends it through storeObject. Two results travel back separately: the outcome of
 * one file, and the exchange condition, which once bad stops the sending and tells endAssociation
 * whether to close or abort. Files that are not settled stay in the caller's list.
 */
#include "Server/DcmStoreSCU.h"

#include <dcmtk/dcmnet/diutil.h>
#include <dcmtk/ofstd/ofstd.h>

#include <QByteArray>
#include <QElapsedTimer>
#include <QFile>
#include <algorithm>
#include <exception>
#include <optional>

#include "Server/ObjectFile.h"
#include "ServerLib/Loggers.h"
#include "ServerLib/MessageTexts.h"
#include "codec/Codecs.h"
#include "platform/WakeEvent.h"
#include "serveradmin/model/UidRoot.h"

namespace {

// A node that has not answered a request for this minute counts as silent, though receiveResponse
// goes on waiting.
constexpr int silenceMs = 60000;

// Gives empty text for a missing element, since the result of the search is ignored. checkIdentity
// and the proposal in Store rely on this.
std::string textValue(DcmDataset& dataset, const DcmTagKey& tag) {
    OFString value;
    dataset.findAndGetOFString(tag, value);
    return value.c_str();
}

// Finds out before anything is sent whether the request can be filled in: it needs both UIDs, and
// adapt needs the syntax of the file.
OFCondition checkIdentity(DcmDataset& dataset) {
    if (textValue(dataset, DCM_SOPClassUID).empty()) return NET_EC_InvalidSOPClassUID;
    if (textValue(dataset, DCM_SOPInstanceUID).empty()) return NET_EC_InvalidSOPInstanceUID;
    if (dataset.getOriginalXfer() == EXS_Unknown) return NET_EC_UnknownTransferSyntax;
    return EC_Normal;
}

std::string secondsSince(const QElapsedTimer& timer) {
    // Milliseconds become seconds with three decimals: 1234 gives "1.234".
    return QByteArray::number(double(timer.elapsed()) / 1000, 'f', 3).toStdString();
}

// Warnings say that the object was stored, with something changed or noticed.
bool isStored(uint16_t status) {
    // Status 0xB007 has the first digit B and counts as stored. 0xA700 and 0xC000 have other first
    // digits and count as refused.
    return status == STATUS_Success || (status & 0xf000) == 0xb000;
}

T_DIMSE_Message storeRequest(DcmDataset& dataset, uint16_t messageId) {
    // The braces set all fields to zero, so optional parts of the request that are not filled in
    // below count as absent.
    T_DIMSE_Message message{};
    message.CommandField = DIMSE_C_STORE_RQ;
    T_DIMSE_C_StoreRQ& request = message.msg.CStoreRQ;
    request.MessageID = messageId;
    // strlcpy cuts at the size of the field and always ends the text, so an overlong UID cannot
    // run into the next field.
    OFStandard::strlcpy(request.AffectedSOPClassUID, textValue(dataset, DCM_SOPClassUID).c_str(),
                        sizeof(request.AffectedSOPClassUID));
    OFStandard::strlcpy(request.AffectedSOPInstanceUID, textValue(dataset, DCM_SOPInstanceUID).c_str(),
                        sizeof(request.AffectedSOPInstanceUID));
    request.DataSetType = DIMSE_DATASET_PRESENT;
    request.Priority = DIMSE_PRIORITY_LOW;
    return message;
}

}  // namespace

// Reads what is needed to plan the sending, without keeping the object in memory. When loading
// fails, only path and problem are filled in; the empty SOP class then keeps the file out of the
// proposal in Store.
RoutedFile RoutedFile::Read(const std::string& path) {
    RoutedFile result;
    result.path = path;
    DcmFileFormat file;
    const OFCondition loaded = Codecs::loadFile(file, path);
    if (loaded.bad()) {
        result.problem = loaded.text();
        return result;
    }
    result.sopClass = textValue(*file.getDataset(), DCM_SOPClassUID);
    result.sopInstance = textValue(*file.getDataset(), DCM_SOPInstanceUID);
    result.predecessors = Codecs::predecessorsOf(*file.getDataset());
    result.study = textValue(*file.getDataset(), DCM_StudyInstanceUID);
    // The result is not checked, as objects without pixels lack this element and are no problem.
    file.getDataset()->findAndGetUint16(DCM_BitsStored, result.bitsStored);
    return result;
}

// Gives the file a second name that lives as long as somebody holds the returned pointer; the last
// holder's release removes it. The content then survives the removal or renaming of the first
// name.
std::shared_ptr<const std::string> RoutedFile::Link(const std::string& received) {
    // Shared by all calls and atomic, so that threads linking at the same time get different
    // names, such as "x-1" and "x-2" for the file "x".
    static std::atomic<unsigned> count = 0;
    const auto remove = [](const std::string* path) {
        QFile::remove(QString::fromStdString(*path));
        delete path;
    };
    const std::shared_ptr<const std::string> path(new std::string(received + "-" + std::to_string(++count)),
                                                  remove);
    // Follows the making of the pointer, so that an exception here still runs the deleter, which
    // frees the text and removes the name if it was made.
    LinkFile(received, *path);
    return path;
}

DcmStoreSCU::DcmStoreSCU(const std::string& name, const Settings& settings, E_TransferSyntax syntax,
                         const WakeEvent& stop, std::atomic<bool>& isNodeSilent)
    : DcmBaseSCU(name), m_settings(settings), m_syntax(syntax), m_stop(stop), m_isNodeSilent(isNodeSilent) {
    // Without a configured timeout longestTry is used, so that an attempt to connect has a limit
    // in either case.
    SetDULNetworkParameter(uint32_t(settings.acsetimeout > 0 ? settings.acsetimeout : longestTry),
                           uint32_t(settings.maxpdu));
}

// Makes one attempt. Afterwards `files` holds what is still to be sent; when no association came
// about, that is the whole list unchanged, and `settled` was not called.
void DcmStoreSCU::Store(const std::string& callingAETitle, const std::string& calledAETitle,
                        const std::string& host, uint16_t port, std::vector<RoutedFile>& files,
                        const Settled& settled) {
    m_sopClasses.clear();
    const auto propose = [&](const std::string& sopClass) {
        // Three CT files and one MR file give two entries. Files without a SOP class are left out,
        // since an empty class cannot be proposed.
        if (!sopClass.empty() && std::ranges::find(m_sopClasses, sopClass) == m_sopClasses.end())
            m_sopClasses.push_back(sopClass);
    };
    for (const RoutedFile& file : files) propose(file.sopClass);
    // Converted objects become secondary captures and need a context of their own, which adapt
    // looks up. Without other classes there is nothing to convert.
    if (m_settings.converttosc && !m_sopClasses.empty()) propose(UID_SecondaryCaptureImageStorage);

    QElapsedTimer timer;
    timer.start();
    const OFCondition connected = RequestAssociation(callingAETitle, calledAETitle, host, port);
    if (connected.bad()) {
        // A node counts as silent when it cannot be reached, rejects for now, or has used up the
        // time of a try. The half second subtracted lets a try count that ended just before its
        // limit. Other refusals are an answer, so the flag becomes false.
        m_isNodeSilent = connected.code() == DULC_TCPINITERROR || connected.code() == DULC_UNKNOWNHOST ||
                         IsRejectedForNow() || timer.hasExpired(longestTry * 1000 - 500);
        SCU_LOG(ERROR, LogTag(), "Can not connect to '" << calledAETitle << "' (" << connected.text() << ")");
        return;
    }
    const OFCondition result = SendFiles(files, settled);
    endAssociation(result);
    // The node has accepted an association, so silence noted while waiting for a response does not
    // outlast it.
    m_isNodeSilent = false;
}

OFCondition DcmStoreSCU::AddPresentationContexts(T_ASC_Parameters* parameters) {
    if (m_sopClasses.empty()) return DIMSE_NOVALIDPRESENTATIONCONTEXTID;
    // Each class is proposed with the wanted syntax and with implicit little endian, DICOM's
    // default, as a way out. The syntaxes get separate contexts, so that the node can accept both
    // and sendFile can choose.
    std::vector<E_TransferSyntax> syntaxes{m_syntax};
    if (m_syntax != EXS_LittleEndianImplicit) syntaxes.push_back(EXS_LittleEndianImplicit);
    int id = 1;
    for (const std::string& sopClass : m_sopClasses) {
        for (const E_TransferSyntax syntax : syntaxes) {
            // An association has room for 128 presentation contexts.
            if (id > 255) return ASC_BADPRESENTATIONCONTEXTID;
            const char* uid = DcmXfer(syntax).getXferID();
            const OFCondition result = ASC_addPresentationContext(parameters, T_ASC_PresentationContextID(id),
                                                                  sopClass.c_str(), &uid, 1);
            if (result.bad()) return result;
            id += 2;
        }
    }
    return EC_Normal;
}

// Replaces `files` by those still to be sent and returns the condition of the association.
// Delivered and not accepted files are reported through `settled` and dropped; failed and untried
// ones stay, in their order.
OFCondition DcmStoreSCU::SendFiles(std::vector<RoutedFile>& files, const Settled& settled) {
    if (!Association()) return DIMSE_ILLEGALASSOCIATION;
    const size_t all = files.size();
    size_t sent = 0;
    OFCondition exchange = EC_Normal;
    std::vector<RoutedFile> left;
    std::optional<RoutedFile> breaker;
    for (RoutedFile& file : files) {
        // Goes on through the list instead of leaving the loop, so that the untried files are kept
        // for the next attempt.
        if (exchange.bad() || m_stop.IsSet()) {
            left.push_back(file);
            continue;
        }
        Outcome outcome = Outcome::Failed;
        try {
            outcome = sendFile(file, exchange);
        } catch (const std::exception& error) {
            SCU_LOG(FATAL, LogTag(), "Exception while sending files (" << error.what() << ")");
            // An exception may have left a message half sent, so the association is treated as
            // broken. This value makes endAssociation abort it.
            exchange = EC_MemoryExhausted;
        }
        if (exchange.bad()) {
            // Of A, B, C and D, with A delivered and the association lost at B, the list becomes
            // C, D, B.
            breaker = file;
        } else if (outcome == Outcome::Failed) {
            left.push_back(file);
        } else {
            sent += outcome == Outcome::Delivered;
            settled(file, outcome == Outcome::Delivered);
        }
    }
    // Some nodes end the association at an object that they dislike. The next attempt sends it last, after
    // the others.
    if (breaker) left.push_back(*breaker);
    // The number of failed files also covers those that were not accepted or not tried.
    SCU_LOG(DEBUG, LogTag(), "Files sent: " << sent << " of " << all << " (failed: " << all - sent << ")");
    files = std::move(left);
    return exchange;
}

// Sends one file. `exchange` becomes bad when nothing more can be sent over this association.
DcmStoreSCU::Outcome DcmStoreSCU::sendFile(RoutedFile& routed, OFCondition& exchange) {
    const std::string& path = routed.path;
    const std::string failure = "Failed to send file '" + path + "' (skip file): ";
    DcmFileFormat file;
    OFCondition result = Codecs::loadFile(file, path);
    if (result.good()) result = checkIdentity(*file.getDataset());
    if (result.bad()) {
        SCU_LOG(WARN, LogTag(), failure << result.text());
        return Outcome::Failed;
    }
    const std::string sopClass = textValue(*file.getDataset(), DCM_SOPClassUID);
    T_ASC_PresentationContextID context = FindPresentationContextID(sopClass, "");
    if (context == 0) {
        SCU_LOG(ERROR, LogTag(),
                failure << "no accepted presentation context found for '" << sopClass << "'");
        // Unlike a failure, this settles the file: the node takes no object of this class, so it
        // is not kept for another attempt.
        return Outcome::NotAccepted;
    }
    context = prepare(failure, file, sopClass, context);
    if (context == 0) return Outcome::Failed;

    // Read after prepare, because a conversion can give the object a new UID, and it is this one
    // that the node gets to know.
    routed.sentInstance = textValue(*file.getDataset(), DCM_SOPInstanceUID);
    uint16_t status = 0;
    exchange = storeObject(*file.getDataset(), context, status);
    // Must come before the look at status, which is still 0 when no response came and would pass
    // for success.
    if (exchange.bad()) {
        SCU_LOG(ERROR, LogTag(), "Failed to send file '" << path << "' (" << exchange.text() << ")");
        return Outcome::Failed;
    }
    if (isStored(status)) return Outcome::Delivered;
    SCU_LOG(ERROR, LogTag(), "File '" << path << "' was refused (" << DU_cstoreStatusString(status) << ")");
    return Outcome::Failed;
}

// Brings the object into a syntax that the node takes. Returns the context to send it on, 0 when there is
// none.
T_ASC_PresentationContextID DcmStoreSCU::prepare(const std::string& failure, DcmFileFormat& file,
                                                 const std::string& sopClass,
                                                 T_ASC_PresentationContextID context) {
    // Taken before adapt, which may convert the dataset; the fallback has to look for the syntax
    // of the file as it was read.
    const std::string fileSyntax = DcmXfer(file.getDataset()->getOriginalXfer()).getXferID();
    if (const auto adapted = adapt(file, context)) return adapted;
    SCU_LOG(WARN, LogTag(), "Failed to convert dataset (try fallback)");

    const T_ASC_PresentationContextID fallback = FindFallbackPresentationContextID(sopClass, fileSyntax);
    if (fallback == 0) {
        SCU_LOG(ERROR, LogTag(), failure << "no fallback presentation context found for " << sopClass);
        return 0;
    }
    std::string abstractSyntax, transferSyntax;
    FindPresentationContext(fallback, abstractSyntax, transferSyntax);
    SCU_LOG(DEBUG, LogTag(),
            "Try fallback context " << int(fallback) << ": " << DcmXfer(transferSyntax.c_str()).getXferName()
                                    << "/" << transferSyntax);
    const T_ASC_PresentationContextID adapted = adapt(file, fallback);
    if (adapted == 0) SCU_LOG(ERROR, LogTag(), failure << "encoding/decoding failed");
    return adapted;
}

// Brings the object into the syntax of one context. Returns 0 when that fails, and another context when the
// conversion gives the object another SOP class.
T_ASC_PresentationContextID DcmStoreSCU::adapt(DcmFileFormat& file, T_ASC_PresentationContextID context) {
    std::string abstractSyntax, transferSyntax;
    FindPresentationContext(context, abstractSyntax, transferSyntax);
    const E_TransferSyntax target = DcmXfer(transferSyntax.c_str()).getXfer();
    if (!Codecs::suits(*file.getDataset(), target)) return 0;
    // When the dataset can be written in the target syntax as it is, it keeps its context, SOP
    // class and UID, even when converttosc is set.
    if (file.getDataset()->canWriteXfer(target)) return context;
    if (m_settings.converttosc)
        context = FindPresentationContextID(UID_SecondaryCaptureImageStorage, transferSyntax);
    // Without an accepted context for secondary captures the conversion is not begun, and the
    // object stays as it was.
    return context != 0 && ConvertDataset(file, target).good() ? context : 0;
}

OFCondition DcmStoreSCU::ConvertDataset(DcmFileFormat& file, E_TransferSyntax target) {
    Codecs::ConversionOptions options;
    options.jpegQuality = m_settings.jpegquality;
    options.jpeg2000Ratio = m_settings.j2kratio;
    // Passes messages of the codecs to the log of this sender, marked with its tag, so that they
    // can be told apart when several send at once.
    options.log = [this](dcmtk::log4cplus::LogLevel level, const std::string& text) {
        getScuLogger().log(level, ("<" + LogTag() + "> " + text).c_str());
    };
    const OFCondition result = Codecs::convert(file, target, options);
    if (result.bad()) return result;

    std::string instance;
    // An object of another SOP class needs a UID of its own. The same copy gets the same UID, however often
    // it is made.
    if (m_settings.createinstanceuid || m_settings.converttosc)
        instance = MakeUidFrom(textValue(*file.getDataset(), DCM_SOPInstanceUID) + " " +
                               DcmXfer(target).getXferID() + " " + std::to_string(options.jpegQuality) + " " +
                               std::to_string(options.jpeg2000Ratio));
    return Codecs::markConverted(*file.getDataset(), instance, m_settings.converttosc);
}

T_ASC_PresentationContextID DcmStoreSCU::FindFallbackPresentationContextID(
    const std::string& sopClass, const std::string& fileSyntax) const {
    // The first syntax with an accepted context wins. The file's own comes first, since it needs
    // no conversion; the uncompressed ones follow.
    for (const std::string& syntax : {fileSyntax, std::string(UID_LittleEndianImplicitTransferSyntax),
                                      std::string(UID_LittleEndianExplicitTransferSyntax),
                                      std::string(UID_BigEndianExplicitTransferSyntax)})
        if (const auto id = FindPresentationContextID(sopClass, syntax)) return id;
    return 0;
}

// Sends one object and waits for its response. `status` is set only when the result is good; a
// refusal by the node is a good result with a bad status, since the association can still be used.
OFCondition DcmStoreSCU::storeObject(DcmDataset& dataset, T_ASC_PresentationContextID context,
                                     uint16_t& status) {
    // The association counts the messages, which gives each request a number of its own.
    // receiveResponse matches the answer by it.
    T_DIMSE_Message request = storeRequest(dataset, Association()->nextMsgID++);
    const T_DIMSE_C_StoreRQ& store = request.msg.CStoreRQ;
    const bool isDetailed = getScuLogger().isEnabledFor(OFLogger::DEBUG_LOG_LEVEL);
    if (isDetailed) {
        SCU_LOG(INFO, LogTag(), "Sending C-STORE Request");
        SCU_LOG(DEBUG, LogTag(), "Message:\n" << messageText(request, DIMSE_OUTGOING));
    } else {
        SCU_LOG(INFO, LogTag(),
                "Sending C-STORE Request (MsgID " << store.MessageID << ", "
                                                  << dcmSOPClassUIDToModality(store.AffectedSOPClassUID, "OT")
                                                  << ")");
    }
    QElapsedTimer timer;
    timer.start();
    T_DIMSE_Message response{};
    OFCondition result = DIMSE_sendMessageUsingMemoryData(Association(), context, &request, nullptr, &dataset,
                                                          nullptr, nullptr);
    if (result.good()) result = receiveResponse(store.MessageID, response);
    if (result.bad()) return result;

    status = response.msg.CStoreRSP.DimseStatus;
    SCU_LOG(DEBUG, LogTag(), "Transfer took " << secondsSince(timer) << " seconds");
    if (isDetailed) {
        SCU_LOG(INFO, LogTag(), "Received C-STORE Response");
        SCU_LOG(DEBUG, LogTag(), "Message:\n" << messageText(response, DIMSE_INCOMING));
    } else {
        SCU_LOG(INFO, LogTag(), "Received C-STORE Response (" << DU_cstoreStatusString(status) << ")");
    }
    return result;
}

// Waits for the node's response. The toolkit's own way of waiting gives up after a minute and cannot be
// stopped.
OFCondition DcmStoreSCU::receiveResponse(uint16_t messageId, T_DIMSE_Message& response) {
    QElapsedTimer waiting;
    waiting.start();
    // Waits in steps of one second, so a request to stop is noticed within about that time.
    while (!ASC_dataWaiting(Association(), 1)) {
        if (m_stop.IsSet()) return makeDcmnetCondition(DULC_NETWORKCLOSED, OF_error, "Stop requested");
        // A timeout of 0 waits until an answer, the end of the connection or a stop. The factor is
        // 1000LL because in int the product would overflow from 2147484 seconds on.
        if (m_settings.dimsetimeout > 0 && waiting.hasExpired(m_settings.dimsetimeout * 1000LL))
            return DIMSE_NODATAAVAILABLE;
        m_isNodeSilent = waiting.hasExpired(silenceMs);
    }
    m_isNodeSilent = false;
    T_ASC_PresentationContextID context = 0;
    DcmDataset* detail = nullptr;
    const OFCondition result =
        DIMSE_receiveCommand(Association(), DIMSE_BLOCKING, 0, &context, &response, &detail);
    // The toolkit allocates the status detail and leaves it to the caller. It is deleted before
    // the check, so that the error path frees it too.
    delete detail;
    if (result.bad()) return result;
    // An answer to another message means that both sides are out of step. The bad result then ends
    // the exchange, since later responses could no longer be assigned to their files.
    const bool isAnswer = response.CommandField == DIMSE_C_STORE_RSP &&
                          response.msg.CStoreRSP.MessageIDBeingRespondedTo == messageId;
    return isAnswer ? EC_Normal : DIMSE_BADCOMMANDTYPE;
}

void DcmStoreSCU::endAssociation(const OFCondition& exchange) {
    // When the exchange went well or the node itself has ended the association, it can be closed
    // in the regular way. After other errors, such as a stop or a missing response, a message may
    // still be under way, so the association is aborted.
    const bool isKnownToPeer =
        exchange.good() || exchange == DUL_PEERREQUESTEDRELEASE || exchange == DUL_PEERABORTEDASSOCIATION;
    if (isKnownToPeer) {
        CloseAssociation(exchange);
        return;
    }
    SCU_LOG(WARN, LogTag(), "Association protocol error (" << exchange.text() << ")");
    AbortAssociation();
}
