#include "browser/JobEnds.h"

#include <QApplication>
#include <utility>

#include "browser/BrowserTexts.h"
#include "browser/JobTexts.h"
#include "browser/LocalStudies.h"
#include "core/Background.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/ReceivedStudies.h"
#include "database/ReportedStudy.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "exchange/StudyFiles.h"
#include "picture/StudyCaption.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ViewerForm.h"

namespace {

QStringList studiesOf(const TDCMNetThrdClass& job) {
    QStringList uids;
    for (const TStudyInfo& study : job.StudyInfoArray()) uids << study.StudyInstanceUID;
    if (!job.StudyInstanceUID.isEmpty()) uids << job.StudyInstanceUID;
    uids.removeDuplicates();
    return uids;
}

}  // namespace

JobEnds::JobEnds(const BrowserParts& parts, QObject* parent) : QObject(parent), m_parts(parts) {
    connect(&TDcmNetThreadHandler::Instance(), &TDcmNetThreadHandler::JobEnded, this,
            [this](const TDcmNetThreadHandler::Job& job) {
                if (job->IsRetrieveThread())
                    DcmRetrieveThreadEnded(*job);
                else
                    DcmStoreSCUThreadEnded(*job);
                Tell(*job);
            });
    connect(&TDcmNetThreadHandler::Instance(), &TDcmNetThreadHandler::Changed, this, &JobEnds::ReportPriors,
            Qt::QueuedConnection);
}

// By now the database has all images, since the server commits each one before it acknowledges it. Notices of
// the server may still be on their way.
void JobEnds::DcmRetrieveThreadEnded(const TDCMNetThrdClass& job) {
    const QStringList studies = studiesOf(job) + job.Joined().values();
    Archive::Instance().Refresh(studies);
    if (job.Success() && job.ImagesDone() > 0)
        for (const QString& study : studies) ReceivedStudies::EndArrival(Archive::Instance().Box(), study);
    KeepArchives(job);
    emit StudiesArrived(studies);
    TellViewer(studies);
    ReportMissing(job);
    m_parts.local->RetrieveEnded(job);
}

// Stores for each retrieved study the archive that it came from, since findings are sent there. Leaves out
// studies that were refused as another patient's, and those that the archive seems to have as an anonymous
// copy. Other differences between the names do not matter, since an archive's list can differ from its
// images.
void JobEnds::KeepArchives(const TDCMNetThrdClass& job) {
    TArrStudyInfo rows = job.StudyInfoArray();
    for (const TJobFailure& failure : job.Failures())
        if (failure.Reason == storedAsOthers)
            rows.removeIf(
                [&](const TStudyInfo& row) { return row.StudyInstanceUID == failure.StudyInstanceUID; });
    RunInBackground(
        this,
        [rows]() mutable {
            const CorrectionNotes notes = CorrectionNotes::Here();
            rows.removeIf([&](const TStudyInfo& row) {
                const std::optional<TStudyInfo> other = notes.StoredAsOther(row);
                return row.Server.isEmpty() || (other && CorrectionNotes::IsOfCopy(row, *other));
            });
            return rows;
        },
        [](const auto& theirs) {
            for (const TStudyInfo& row : theirs.ValueOr())
                if (Archive::Instance().Row(row.StudyInstanceUID))
                    ReportedStudy::SetArchive(row.StudyInstanceUID, row.Server);
        });
}

void JobEnds::TellViewer(const QStringList& studyUids) {
    if (!m_parts.viewer || !m_parts.viewer->isVisible()) return;
    bool shown = false;
    for (const QString& study : studyUids) {
        if (!m_parts.viewer->ShowsStudy(study)) continue;
        m_parts.viewer->MarkStudyLocal(study);
        shown = true;
    }
    if (!shown) return;
    m_parts.viewer->RefreshAutoLayoutForMultiSequence(false);
    m_parts.viewer->UpdateTimerTimer();
}

void JobEnds::Tell(const TDCMNetThrdClass& job) {
    const QString patients = JobPatients(job), images = ImagesText(job.ImagesDone(), job.ImagesExpected());
    if (images.isEmpty() && job.Success()) return;  // all images were here already
    const QString text = job.AbortAssociation() ? TNyLocalize::Localize("JobAborted", "aborted, %s images")
                         : !job.Success()       ? TNyLocalize::Localize("JobFailed", "failed, %s images")
                         : job.IsRetrieveThread()
                             ? TNyLocalize::Localize("JobRetrieved", "%s images retrieved from %s")
                             : TNyLocalize::Localize("JobSent", "%s images sent to %s");
    emit Told((patients.isEmpty() ? QString() : patients + ": ") +
              FillPlaceholders(text, {images.isEmpty() ? "0" : images, JobNode(job)}));
}

void JobEnds::ReportMissing(const TDCMNetThrdClass& job) {
    if (job.Success() || job.AbortAssociation() || job.OwnerReports ||
        !TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ShowRetrievalErrorMessage)
        return;
    QStringList absent;
    for (const TStudyInfo& study : job.StudyInfoArray()) {
        if (!Archive::Instance().Row(study.StudyInstanceUID))
            absent << ShownName(study.PatientName) + ": " + ShownText(study.StudyDescription);
    }
    const QString failures = FailuresOf(job);
    if (job.IsPriorStudyThread())
        m_missingPriors << (failures.isEmpty() ? absent.join('\n') : failures);
    else if (absent.isEmpty())
        Warn(BrowserText(BrowserMessage::ImagesMissing), failures);
    else
        Warn(BrowserText(BrowserMessage::NotRetrieved), failures.isEmpty() ? absent.join('\n') : failures);
}

// Several priors are fetched at once. When the last one has ended, one message names all that failed.
void JobEnds::ReportPriors() {
    const TDcmNetThreadHandler& jobs = TDcmNetThreadHandler::Instance();
    for (int i = 0; i < jobs.Count(); ++i)
        if (jobs.At(i)->IsPriorStudyThread() && !jobs.At(i)->OwnerReports) return;
    if (!m_missingPriors.isEmpty())
        Warn(BrowserText(BrowserMessage::NotRetrieved), std::exchange(m_missingPriors, {}).join('\n'));
}

void JobEnds::DcmStoreSCUThreadEnded(const TDCMNetThrdClass& job) {
    if (job.AbortAssociation() || job.OwnerReports) return;
    if (job.Success()) {
        constexpr qsizetype most = 50;  // each has a list of files
        for (const TStudyInfo& study : job.StudyInfoArray())
            if (Sent sent{study, job.ListedFiles, job.RemoteAET().trimmed()};
                !sent.files.isEmpty() && !TellArrived(sent))
                m_sent << sent;
        m_sent.remove(0, qMax<qsizetype>(0, m_sent.size() - most));
        return;
    }
    const QString patients = JobPatients(job), images = ImagesText(job.ImagesDone(), job.ImagesExpected());
    QStringList details;
    if (!patients.isEmpty()) details << patients;
    if (!images.isEmpty()) details << TNyLocalize::Localize("ImagesOf", "Images: %s").replace("%s", images);
    Warn(BrowserText(BrowserMessage::SendingFailed, {JobNode(job)}), (details << FailuresOf(job)).join('\n'));
}

void JobEnds::ImagesReceived(const QString& studyUid) {
    for (qsizetype i = m_sent.size() - 1; i >= 0; --i)
        if (m_sent[i].study.StudyInstanceUID == studyUid && TellArrived(m_sent[i])) m_sent.removeAt(i);
}

// Warns when the server has received images of a sent study that did not go along. Gives no number, since a
// device can still be sending.
bool JobEnds::TellArrived(Sent& sent) {
    const QStringList others = ArrivedFiles(sent.study, sent.files);
    sent.files << others;
    const bool isNews = std::any_of(others.begin(), others.end(), [&](const QString& file) {
        // The server writes the sender into each file. Objects that were made here have none.
        const QString sender = TdcmHdrObj(file).ReadTagValue(0x0002, 0x0016);
        return !sender.isEmpty() && sender != sent.target;
    });
    if (!isNews) return false;
    if (!m_arrivedMessage) m_arrived.clear();
    m_arrived << GetStudyTabCaption(sent.study);
    m_arrived.removeDuplicates();
    delete m_arrivedMessage;
    m_arrivedMessage = Warn(ArrivedMeanwhileText(), m_arrived.join('\n'));
    return true;
}

QDialog* JobEnds::Warn(const QString& text, const QString& details) {
    // The open log window can lie above all others. Then the message must do so, too.
    const bool topMost = LogWindowForm && LogWindowForm->isVisible();
    QWidget* above = QApplication::activeWindow();
    if (!above) above = m_parts.viewer && m_parts.viewer->isVisible() ? m_parts.viewer : m_parts.window;
    QDialog* message = MakeMessageDialog(
        above, {.text = text, .details = details, .type = QMessageBox::Warning, .topMost = topMost});
    message->setAttribute(Qt::WA_DeleteOnClose);
    message->setAttribute(Qt::WA_ShowWithoutActivating);  // the user may be typing
    message->setModal(false);
    message->show();
    return message;
}
