/*
 * Answers DICOM queries and retrieves with whatever a test has set, without comparing it to what
 * was asked. AnsweringPeer faces the test's thread, while its Server accepts associations on a
 * second one. There a request goes from handleIncomingCommand() to find() or move(), is stored by
 * keep() and is then answered. Plain numbers cross between the threads as atomics of the owner;
 * the answers, the last query and the names are guarded by the Server's lock. One stop flag ends
 * both the accept loop and the waits.
 */
#include "support/AnsweringPeer.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcpath.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/scp.h>

#include <chrono>

// Reads the port and the settings through m_owner, so the accepting thread must have ended before
// the owner's members go.
class AnsweringPeer::Server : public DcmSCP {
public:
    explicit Server(AnsweringPeer& owner) : m_owner(owner) {
        OFList<OFString> syntaxes;
        syntaxes.push_back(UID_LittleEndianExplicitTransferSyntax);
        syntaxes.push_back(UID_LittleEndianImplicitTransferSyntax);
        for (const char* service :
             {UID_FINDStudyRootQueryRetrieveInformationModel, UID_MOVEStudyRootQueryRetrieveInformationModel,
              UID_FINDModalityWorklistInformationModel, UID_VerificationSOPClass})
            addPresentationContext(service, syntaxes);
        OFLog::configure(OFLogger::WARN_LOG_LEVEL);
        setPort(Uint16(owner.port()));
        setRespondWithCalledAETitle(OFTrue);
        // Waiting for a connection gives up after a second, and stopAfterConnectionTimeout() is
        // asked. If it blocked instead, a stop would go unseen until another client came, and the
        // join in ~AnsweringPeer() would hang.
        setConnectionBlockingMode(DUL_NOBLOCK);
        setConnectionTimeout(1);
    }

    void stop() { m_isStopped = true; }

    void setAnswers(const QList<QStringList>& answers) {
        const std::lock_guard guard(m_lock);
        m_answers.clear();
        for (const QStringList& values : answers) {
            DcmDataset& dataset = m_answers.emplace_back();
            DcmPathProcessor paths;
            for (const QString& value : values)
                paths.applyPathWithValue(&dataset, value.toUtf8().constData());
        }
    }

    // The search also goes into sequences, and the first match counts. Several values come back
    // joined by backslashes. Before the first query the result is "(absent)" too.
    QString asked(const DcmTagKey& tag) {
        const std::lock_guard guard(m_lock);
        DcmStack found;
        if (!m_query || m_query->search(tag, found, ESM_fromHere, OFTrue).bad()) return "(absent)";
        OFString value;
        static_cast<DcmElement*>(found.top())->getOFStringArray(value);
        return QString::fromUtf8(value.c_str());
    }

    QString destination() {
        const std::lock_guard guard(m_lock);
        return m_destination.c_str();
    }
    QString caller() {
        const std::lock_guard guard(m_lock);
        return m_caller.c_str();
    }

protected:
    OFBool stopAfterCurrentAssociation() override { return m_isStopped; }
    OFBool stopAfterConnectionTimeout() override { return m_isStopped; }

    OFCondition handleIncomingCommand(T_DIMSE_Message* message,
                                      const DcmPresentationContextInfo& context) override {
        if (message->CommandField == DIMSE_C_FIND_RQ) return find(message->msg.CFindRQ, context);
        if (message->CommandField == DIMSE_C_MOVE_RQ) return move(message->msg.CMoveRQ, context);
        // While answers are going out, isCancelled() looks for this message. A cancel that comes
        // after the last answer lands here and needs no reply.
        if (message->CommandField == DIMSE_C_CANCEL_RQ) return EC_Normal;
        return DcmSCP::handleIncomingCommand(message, context);
    }

private:
    // Takes ownership of the query and frees the one before. The count rises last and under the
    // lock, so once a test sees the new number, asked() and caller() tell about this request or a
    // later one.
    void keep(DcmDataset* query) {
        const std::lock_guard guard(m_lock);
        m_query.reset(query);
        m_caller = getPeerAETitle();
        ++m_owner.m_requests;
    }
    // Reads m_pause anew every 2 ms, so a wait of 5000 that is lowered to 10 after one second ends
    // at the next step. A stop ends it in the same way.
    void pause() const {
        using std::chrono::milliseconds, std::chrono::steady_clock;
        const steady_clock::time_point begin = steady_clock::now();
        while (!m_isStopped && steady_clock::now() - begin < milliseconds(m_owner.m_pause))
            std::this_thread::sleep_for(milliseconds(2));
    }
    // A stop counts as a cancel, so a slow series of answers does not hold up the owner's
    // destructor.
    bool isCancelled(const DcmPresentationContextInfo& context, Uint16 message) {
        return m_isStopped || checkForCANCEL(context.presentationContextID, message).good();
    }

    OFCondition find(T_DIMSE_C_FindRQ& request, const DcmPresentationContextInfo& context) {
        DcmDataset* query = nullptr;
        OFCondition result = receiveFINDRequest(request, context.presentationContextID, query);
        if (result.bad()) return result;
        keep(query);
        std::vector<DcmDataset> answers;
        {
            // The copy keeps the lock free during slow sending. A call of setAnswers() in the
            // meantime affects the next query, not this one.
            const std::lock_guard guard(m_lock);
            answers = m_answers;
        }
        const auto answer = [&](DcmDataset* dataset, Uint16 status) {
            return sendFINDResponse(context.presentationContextID, request.MessageID,
                                    request.AffectedSOPClassUID, dataset, status);
        };
        for (DcmDataset& dataset : answers) {
            // Without a pause, the look for a cancel is skipped as well, and the answers follow
            // each other directly.
            if (m_owner.m_pause > 0) pause();
            if (m_owner.m_pause > 0 && isCancelled(context, request.MessageID))
                return answer(nullptr, STATUS_FIND_Cancel_MatchingTerminatedDueToCancelRequest);
            result = answer(&dataset, STATUS_Pending);
            if (result.bad()) return result;
        }
        // The status is read only now, so a test can still change it while the answers go out.
        // With an empty list this is the sole answer.
        return answer(nullptr, Uint16(m_owner.m_findStatus));
    }

    OFCondition move(T_DIMSE_C_MoveRQ& request, const DcmPresentationContextInfo& context) {
        DcmDataset* query = nullptr;
        OFString destination;
        OFCondition result = receiveMOVERequest(request, context.presentationContextID, query, destination);
        if (result.bad()) return result;
        keep(query);
        {
            const std::lock_guard guard(m_lock);
            m_destination = destination;
        }
        // Read once, so the counts within one retrieve fit together even when the test changes the
        // setting meanwhile.
        const Uint16 all = Uint16(m_owner.m_movedImages);
        // Here `done` includes failed images, and failures are reported only once it reaches
        // `all`. With 3 images and 1 failure, the pending answers say 0, 1 and 2 completed with 3,
        // 2 and 1 remaining; the last says 2 completed and 1 failed.
        const auto answer = [&](Uint16 done, Uint16 status) {
            const Uint16 failed = done == all ? Uint16(m_owner.m_failedImages) : 0;
            T_DIMSE_Message message = {};
            message.CommandField = DIMSE_C_MOVE_RSP;
            T_DIMSE_C_MoveRSP& response = message.msg.CMoveRSP;
            response.MessageIDBeingRespondedTo = request.MessageID;
            response.DimseStatus = status;
            response.DataSetType = DIMSE_DATASET_NULL;
            response.NumberOfCompletedSubOperations = Uint16(done - failed);
            response.NumberOfFailedSubOperations = failed;
            // A count is sent only if its bit is set here. The number of warnings stays 0 from the
            // zeroed message.
            response.opts = O_MOVE_NUMBEROFCOMPLETEDSUBOPERATIONS | O_MOVE_NUMBEROFFAILEDSUBOPERATIONS |
                            O_MOVE_NUMBEROFWARNINGSUBOPERATIONS;
            if (status == STATUS_Pending) {  // the last answer has no such number
                response.NumberOfRemainingSubOperations = Uint16(all - done);
                response.opts |= O_MOVE_NUMBEROFREMAININGSUBOPERATIONS;
            }
            return sendDIMSEMessage(context.presentationContextID, &message, nullptr);
        };
        for (Uint16 done = 0; done < all; ++done) {
            pause();
            if (isCancelled(context, request.MessageID))
                return answer(done, STATUS_MOVE_Cancel_SubOperationsTerminatedDueToCancelIndication);
            result = answer(done, STATUS_Pending);
            if (result.bad()) return result;
        }
        return answer(all, Uint16(m_owner.m_moveStatus));
    }

    AnsweringPeer& m_owner;
    std::atomic<bool> m_isStopped = false;
    std::mutex m_lock;  // guards the members below
    std::vector<DcmDataset> m_answers;
    std::unique_ptr<DcmDataset> m_query;
    OFString m_destination, m_caller;
};

// The Server asks for port() while it is built, so m_port must stay declared before m_server.
// Listening begins before the thread does, so a client can connect as soon as this constructor
// returns.
AnsweringPeer::AnsweringPeer() : m_server(std::make_unique<Server>(*this)) {
    m_server->openListenPort();
    dcmEnableAutomaticInputDataCorrection.set(OFTrue);  // openListenPort() has turned it off
    m_thread = std::thread([this] { m_server->acceptAssociations(); });
}

AnsweringPeer::~AnsweringPeer() {
    // Must come before the join, which waits for the thread to see the flag. An idle thread
    // notices it after about a second at most.
    m_server->stop();
    m_thread.join();
}

void AnsweringPeer::setAnswers(const QList<QStringList>& answers) {
    m_server->setAnswers(answers);
}

QString AnsweringPeer::asked(int group, int element) const {
    return m_server->asked(DcmTagKey(Uint16(group), Uint16(element)));
}

QString AnsweringPeer::moveDestination() const {
    return m_server->destination();
}

QString AnsweringPeer::caller() const {
    return m_server->caller();
}
