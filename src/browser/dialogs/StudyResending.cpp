/*
 * Sends stored studies to the program's own server on this machine, one after the other. Prepare
 * takes the lock and tests the connection with an echo. Send has the archive put a study aside and
 * queues a job for its files; the end of that job leads to Settle, which works in the background
 * and then calls `then`. There is one `m_job`, so the next Send belongs after the `then` of the
 * former.
 */
#include "browser/dialogs/StudyResending.h"

#include <QPointer>

#include "core/Background.h"
#include "core/Config.h"
#include "core/FolderContents.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "database/ResentFiles.h"
#include "network/forms/RequestErrors.h"

namespace {

constexpr char here[] = "127.0.0.1";

const TServerSettings& server() {
    return *TConfig::GetInstance()->GetInfo()->GetServerSettings();
}

}  // namespace

StudyResending::StudyResending(QObject* parent) : QObject(parent), m_lock(ResentFiles::lockName) {}

void StudyResending::Prepare(const std::function<void(bool, const QString&)>& then) {
    // The lock is kept after the echo, so a second Prepare only repeats the test. If it cannot be
    // had, `then` is called at once with the reason.
    if (!m_lock.isLocked() && !m_lock.lock()) return then(false, m_lock.errorString());
    const auto client = std::make_shared<TDCMNetClass>();
    client->IP = here;
    client->Port = server().ServerPort;
    client->SetRemoteAET(server().AETitle);
    client->SetLocalAET(server().AETitle);
    m_echo.Start(
        client, [](TDCMNetClass& net) { net.EchoSCU(); },
        [then](TDCMNetClass& net) {
            then(net.LastError().isEmpty(), net.NodeDescription() + "\n" + LocalizedReason(net.LastError()));
        });
}

TDcmNetThreadHandler::Job StudyResending::MakeJob(const QString& folder) const {
    QStringList files;
    ScanSubFolder(folder, "*.dcm", files);
    const auto job = std::make_shared<TDCMNetThrdClass>();
    job->ProcessType = TDCMNetThrdClass::Send;
    job->IP = here;
    job->Port = server().ServerPort;
    job->SetLocalAET(server().AETitle);
    job->SetRemoteAET(server().AETitle);
    job->PreferredTransferSyntax = "1.2.840.10008.1.2.1";
    job->SendCompleteSeries = true;
    job->OwnerReports = true;
    // The server must get the objects unchanged.
    job->StoreSettings.CreateNewSOPInstanceUID = false;
    job->StoreSettings.ConvertToSecondaryCapture = false;
    job->SetFilenames(files);
    return job;
}

void StudyResending::Send(const QString& studyUid, const std::function<void()>& then) {
    // A study in use is skipped, but `then` is still called, so that the caller can go on with the
    // next one.
    if (!Archive::Instance().UsesOf(studyUid).isEmpty()) return then();
    // Read before the study is put aside, so that its former read mark is still known at the end.
    const std::optional<TStudyInfo> before = Archive::Instance().Row(studyUid);
    const QString folder = Archive::Instance().PutAside(studyUid);
    if (folder.isEmpty()) return then();
    // The server takes each image for a new one, which makes the study unread.
    const auto end = [studyUid, then, isRead = before && before->Read] {
        if (isRead) Archive::Instance().SetRead(studyUid, true);
        then();
    };
    m_job = MakeJob(folder);
    // If this object is deleted before the job ends, the QPointer is null, and neither Settle nor
    // `then` is called.
    m_job->OnTerminate = [self = QPointer(this), studyUid, end](TDCMNetThrdClass&) {
        if (self) self->Settle(studyUid, end);
    };
    TDcmNetThreadHandler::Instance().Add(m_job);
}

void StudyResending::Settle(const QString& studyUid, const std::function<void()>& then) {
    // From here on Cancel has nothing to abort, although the background work is still under way.
    m_job = nullptr;
    // Fetched here and copied, so that the background function needs neither the archive nor this
    // object.
    const ImageBox box = Archive::Instance().Box();
    RunInBackground(
        this, [box, studyUid] { return ResentFiles::settle(box, studyUid); },
        [then](const auto&) { then(); });
}

void StudyResending::Cancel() {
    if (m_job) TDcmNetThreadHandler::Instance().Abort(m_job->Id());
}
