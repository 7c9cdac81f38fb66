/*
 * Runs a DCMTK storage server on a thread of its own and keeps what it receives for the test. Each
 * stored object is written to a temporary folder and listed under a lock, and only then does the
 * answer function choose the status, silence or a broken connection. The test's thread reads
 * copies of the list through waitForObjects().
 */
#include "support/StoragePeer.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/dcmnet/scp.h>

#include <QTemporaryDir>
#include <chrono>

using namespace std::chrono_literals;

class StoragePeer::Server : public DcmSCP {
public:
    Server(int port, const QStringList& sopClasses, const QStringList& transferSyntaxes,
           std::function<int(const Object&)> answer)
        : m_answer(std::move(answer)) {
        OFList<OFString> syntaxes;
        for (const QString& syntax : transferSyntaxes) syntaxes.push_back(syntax.toStdString().c_str());
        for (const QString& sopClass : sopClasses)
            addPresentationContext(sopClass.toStdString().c_str(), syntaxes);
        OFLog::configure(OFLogger::WARN_LOG_LEVEL);
        setPort(Uint16(port));
        setConnectionBlockingMode(DUL_NOBLOCK);
        // Without blocking, the server wakes after a second without a connection and can see
        // m_isStopped.
        setConnectionTimeout(1);
        setRespondWithCalledAETitle(OFTrue);
    }

    // Only sets a flag. An open association is finished first, except that a silent answer ends
    // its wait.
    void stop() { m_isStopped = true; }
    std::vector<Object> objects() {
        const std::lock_guard guard(m_lock);
        return m_objects;
    }

protected:
    OFBool stopAfterCurrentAssociation() override { return m_isStopped; }
    OFBool stopAfterConnectionTimeout() override { return m_isStopped; }
    void notifyAssociationAcknowledge() override { ++m_associations; }

    OFCondition handleIncomingCommand(T_DIMSE_Message* message,
                                      const DcmPresentationContextInfo& context) override {
        if (message->CommandField != DIMSE_C_STORE_RQ) return DcmSCP::handleIncomingCommand(message, context);
        T_DIMSE_C_StoreRQ& request = message->msg.CStoreRQ;
        DcmDataset* received = nullptr;
        const OFCondition result = receiveSTORERequest(request, context.presentationContextID, received);
        if (result.bad()) return result;
        // Takes over the dataset without a copy and deletes it at the end.
        DcmFileFormat file(received, OFFalse);
        const DcmXfer syntax(context.acceptedTransferSyntax.c_str());
        // The name is the index in the list. Reading the size needs no lock, as only this thread
        // changes the list.
        const QString path = m_folder.filePath(QString::number(m_objects.size()));
        file.saveFile(path.toStdString().c_str(), syntax.getXfer());

        const Object object{request.AffectedSOPClassUID,
                            request.AffectedSOPInstanceUID,
                            context.acceptedTransferSyntax.c_str(),
                            getPeerAETitle().c_str(),
                            m_associations,
                            path};
        {
            const std::lock_guard guard(m_lock);
            m_objects.push_back(object);
        }
        // Runs on the server's thread, after the object is listed, so a test sees the object even
        // when no response follows.
        const int status = m_answer ? m_answer(object) : STATUS_Success;
        if (status == breakOff) return DUL_NETWORKCLOSED;
        while (status == silence && !m_isStopped) std::this_thread::sleep_for(50ms);
        if (status == silence) return DUL_NETWORKCLOSED;
        return sendSTOREResponse(context.presentationContextID, request, Uint16(status));
    }

private:
    const std::function<int(const Object&)> m_answer;
    // Removed together with the server, so the paths in copied objects end with it.
    QTemporaryDir m_folder;
    std::atomic<bool> m_isStopped = false;
    int m_associations = 0;
    std::mutex m_lock;
    std::vector<Object> m_objects;  // changed by the server's thread only, under the lock
};

StoragePeer::StoragePeer(const QStringList& sopClasses, const QStringList& transferSyntaxes,
                         std::function<int(const Object&)> answer)
    : m_server(std::make_unique<Server>(m_port, sopClasses, transferSyntaxes, std::move(answer))) {
    // The port listens before the thread starts, so a client can connect as soon as the
    // constructor returns.
    m_server->openListenPort();
    dcmEnableAutomaticInputDataCorrection.set(OFTrue);  // openListenPort() has turned it off
    m_thread = std::thread([this] { m_server->acceptAssociations(); });
}

// The thread uses the server, so it must have ended before the members are destroyed.
StoragePeer::~StoragePeer() {
    m_server->stop();
    m_thread.join();
}

// Waits at most 1200 * 50 ms, which is one minute, and then returns what is there, which may be
// fewer or more than asked for.
std::vector<StoragePeer::Object> StoragePeer::waitForObjects(size_t count) const {
    for (int i = 0; i < 1200 && m_server->objects().size() < count; ++i) std::this_thread::sleep_for(50ms);
    return m_server->objects();
}
