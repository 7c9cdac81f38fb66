#include "browser/JobEnds.h"

#include "browser/BrowserTexts.h"
#include "browser/StudyOpening.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "network/forms/RequestErrors.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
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

QString FailuresOf(const TDCMNetThrdClass& job) {
    constexpr int most = 8;
    QStringList failures;
    for (const TJobFailure& failure : job.Failures())
        failures << failure.What + '\n' + LocalizedNodeReason(failure.Reason);
    failures.removeDuplicates();  // each series of a study says the same
    if (failures.size() > most) failures = failures.mid(0, most) << "...";
    return failures.join('\n');
}

JobEnds::JobEnds(const BrowserParts& parts, StudyOpening* opening, QObject* parent)
    : QObject(parent), m_parts(parts), m_opening(opening) {
    connect(&TDcmNetThreadHandler::Instance(), &TDcmNetThreadHandler::JobEnded, this,
            [this](const TDcmNetThreadHandler::Job& job) {
                if (job->IsRetrieveThread())
                    DcmRetrieveThreadEnded(*job);
                else
                    DcmStoreSCUThreadEnded(*job);
            });
}

// The server commits every image before it acknowledges it: the database is complete now, notices or not.
void JobEnds::DcmRetrieveThreadEnded(const TDCMNetThrdClass& job) {
    const QStringList studies = studiesOf(job);
    Archive::Instance().Refresh(studies);
    emit StudiesArrived(studies);
    TellViewer(studies);
    ReportMissing(job);
    m_opening->RetrieveEnded(job);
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

void JobEnds::ReportMissing(const TDCMNetThrdClass& job) {
    if (job.Success() || job.AbortAssociation() || job.OwnerReports ||
        !TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ShowRetrievalErrorMessage)
        return;
    QStringList absent;
    for (const TStudyInfo& study : job.StudyInfoArray()) {
        if (!Archive::Instance().Row(study.StudyInstanceUID))
            absent << study.PatientName + ": " + study.StudyDescription;
    }
    const QString failures = FailuresOf(job);
    if (absent.isEmpty())
        Warn(BrowserText(BrowserMessage::ImagesMissing), failures);
    else
        Warn(BrowserText(BrowserMessage::NotRetrieved), failures.isEmpty() ? absent.join('\n') : failures);
}

void JobEnds::DcmStoreSCUThreadEnded(const TDCMNetThrdClass& job) {
    if (job.Success() || job.AbortAssociation() || job.OwnerReports) return;
    const QString target = job.ServerAlias.isEmpty() ? job.RemoteAET() : job.ServerAlias;
    Warn(BrowserText(BrowserMessage::SendingFailed, {target}), FailuresOf(job));
}

void JobEnds::Warn(const QString& text, const QString& details) {
    // The log window, which shows the jobs, can stay on top.
    const bool topMost = LogWindowForm && LogWindowForm->isVisible();
    QDialog* message = MakeMessageDialog(
        m_parts.window, {.text = text, .details = details, .type = QMessageBox::Warning, .topMost = topMost});
    message->setAttribute(Qt::WA_DeleteOnClose);
    message->setModal(false);
    message->show();
}
