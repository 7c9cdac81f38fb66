/*
 * Offers the nodes that can receive images and sends them ticked studies, created objects or
 * marked images; m_kind tells which, unless a callback in m_send takes the chosen node. The menu
 * is filled anew each time it is shown. Ticked studies pass through LocalStudies to SendStudies,
 * which sends local ones from here and asks archives to move the others. Single files go through
 * SendObjects. Before files leave from here, mayLeave asks about unfinished reports.
 */
#include "browser/TransferMenu.h"

#include <QApplication>
#include <QFileInfo>
#include <algorithm>

#include "browser/BrowserPages.h"
#include "browser/BrowserParts.h"
#include "browser/BrowserTexts.h"
#include "browser/LocalStudies.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "exchange/StudyFiles.h"
#include "network/RetrieveJob.h"
#include "network/SendFiles.h"
#include "picture/StudyCaption.h"
#include "printing/report/ReportFile.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/CreatedObjects.h"
#include "viewer/ImageSelection.h"
#include "viewer/ViewerForm.h"

namespace {

// Names a study, as "Lindqvist, Maren: MR 14/05/2025, 1 of 3 series".
QString nameOf(const TStudyInfo& study) {
    const QString name =
        ShownName(study.PatientName) + ": " + ImageModalities(study) + ' ' + FormatDicomDate(study.StudyDate);
    // Only a partly ticked study gets the count; otherwise its name stands for all of it.
    if (study.Checked != TriStateCheck::Mix) return name;
    const auto ticked = std::count_if(study.Series.begin(), study.Series.end(),
                                      [](const TSeriesInfo& series) { return series.Checked; });
    return name + ", " +
           FillPlaceholders(TNyLocalize::Localize("SendSeries", "%d of %d series"),
                            {QString::number(ticked), QString::number(study.Series.size())});
}

// Names the study that is sent, or tells the numbers of studies and patients.
QString whatGoes(const TArrStudyInfo& studies) {
    if (studies.size() == 1) return nameOf(studies.first());
    // Two studies belong to one patient only if ID, name and date of birth all agree. The line
    // breaks keep the parts apart: without them ID "12" with name "3" would equal ID "1" with name
    // "23".
    QSet<QString> patients;
    for (const TStudyInfo& study : studies)
        patients.insert(study.PatientID + '\n' + study.PatientName + '\n' + study.PatientBD);
    if (patients.size() > 1)
        return FillPlaceholders(TNyLocalize::Localize("SendStudies", "%d studies, %d patients"),
                                {QString::number(studies.size()), QString::number(patients.size())});
    return ShownName(studies.first().PatientName) + ": " +
           FillPlaceholders(TNyLocalize::Localize("SendStudiesOfOne", "%d studies"),
                            {QString::number(studies.size())});
}

// Asks before reports that were written here leave while they can still change, since many archives keep the
// first form of an object.
bool mayLeave(const QStringList& files) {
    QStringList patients;
    // The file's name must be a UID that was made here. completeBaseName cuts off only the last
    // suffix, so "1.2.3.dcm" gives "1.2.3", where baseName would give just "1". This test comes
    // first, so that other files need not be opened.
    for (const QString& file : files)
        if (IsOwnUID(QFileInfo(file).completeBaseName()) && ReportFile::IsReport(file) &&
            !ReportFile::Read(file).IsLocked())
            patients << ShownName(TdcmHdrObj(file).ReadTagValue(Tag::PatientName));
    // A patient with several open reports is named once.
    patients.removeDuplicates();
    const Message question{
        .text = TNyLocalize::Localize(
            "SendDraft",
            "The selected report is not completed and/or verified. Do you really want to send it to a remote "
            "destination? Depending on your remote archive, you may not be able to send an updated version "
            "of the report at a later time."),
        .details = patients.join('\n'),
        .type = QMessageBox::Warning,
        .buttons = QMessageBox::Yes | QMessageBox::No};
    // Without open reports the message is not shown and the files may leave.
    return patients.isEmpty() || ShowMessage(QApplication::activeWindow(), question) == QMessageBox::Yes;
}

}  // namespace

TransferMenu::TransferMenu(const BrowserParts& parts, QWidget* parent) : QMenu(parent), m_parts(parts) {
    setObjectName("TransferPopup");
}

void TransferMenu::ShowTransferPopup(TransferKind kind, const QPoint& position) {
    m_kind = kind;
    // Forgets a callback from an earlier ShowFor, which would otherwise take the click.
    m_send = {};
    Fill();
    popup(position);
}

void TransferMenu::ShowFor(const QPoint& position, std::function<void(const QString& node)> send) {
    // Kept in a member because popup returns at once and the click comes later. m_kind keeps its
    // old value, which does not matter while m_send is set.
    m_send = std::move(send);
    Fill();
    popup(position);
}

void TransferMenu::Fill() {
    // Also deletes the menu's old actions, and with them their connections.
    clear();
    if (m_kind == TransferKind::CheckedStudies && !m_send && m_parts.list->TickedCount() > 0) {
        const TArrStudyInfo studies = m_parts.list->TickedStudies();
        addAction(AsCaption(whatGoes(studies)))->setEnabled(false);
        // Among several studies the heading gives only numbers, so the partly ticked ones are
        // named too. A single study is already named in the heading.
        for (const TStudyInfo& study : studies)
            if (studies.size() > 1 && study.Checked == TriStateCheck::Mix)
                addAction(AsCaption(nameOf(study)))->setEnabled(false);
        addSeparator();
    }
    const QStringList nodes = TConfig::GetInstance()->GetInfo()->GetDicomSettings()->GetReceivingNodeNames();
    // The click passes the node's name as captured here, not the caption, which need not be the
    // same text.
    for (const QString& node : nodes)
        connect(addAction(AsCaption(node)), &QAction::triggered, this,
                [this, node] { TransferpopupClick(node); });
    if (nodes.isEmpty()) addAction(BrowserText(BrowserMessage::NoReceivingNode))->setEnabled(false);
}

void TransferMenu::TransferpopupClick(const QString& node) {
    // A callback takes precedence over m_kind.
    if (m_send) return m_send(node);
    switch (m_kind) {
        case TransferKind::CheckedStudies: {
            const bool fromFiles = m_parts.pages->Page() == BrowserPage::Filesystem;
            const TArrStudyInfo studies = m_parts.list->TickedStudies();
            TArrStudyInfo here = studies, elsewhere = studies;
            here.removeIf([](const TStudyInfo& study) { return !study.Local; });
            elsewhere.removeIf([](const TStudyInfo& study) { return study.Local; });
            // Unticks all the studies that were ticked at the click, but only if SendStudies
            // returned true; after a refusal the selection stays for another try.
            const auto send = [this, studies, node, fromFiles](const TArrStudyInfo& found) {
                if (SendStudies(found, node, fromFiles)) m_parts.list->Untick(studies);
            };
            // Files of a folder are sent from where they are, so nothing has to be fetched.
            if (fromFiles) return send(studies);
            // Only the studies that are not here are asked about. Those that are here go through
            // HandOn, and both groups are then sent together, so that the user is asked about
            // reports once.
            m_parts.local->MayFetch(elsewhere, LocalStudies::For::Leaving, [this, here, elsewhere, send] {
                if (here.isEmpty()) return send(elsewhere);
                m_parts.local->HandOn(
                    here, [elsewhere, send](const TArrStudyInfo& whole) { send(whole + elsewhere); });
            });
            break;
        }
        case TransferKind::CreatedObjects: {
            // The callback holds a reference into the viewer's parts, which must still exist when
            // it runs.
            CreatedObjects& created = m_parts.viewer->Parts().created;
            SendObjects(created.Files(), node, [&created](const QStringList& sent) { created.Remove(sent); });
            break;
        }
        case TransferKind::SelectedImages: {
            QStringList files;
            for (const FrameKey& image : MarkedImages(m_parts.viewer->Parts())) files << image.file;
            SendObjects(files, node);
            break;
        }
    }
}

void TransferMenu::SendObjects(const QStringList& files, const QString& node,
                               const std::function<void(const QStringList& sent)>& then) {
    // A set, since many files can share a study: 40 files of two studies give two UIDs to compare.
    QSet<QString> studies;
    for (const QString& file : files) studies << Archive::Instance().Box().uidsOf(file).study;
    // The lambda copies its data because it can outlive this call. `then` may be empty, and runs
    // only after SendFiles has succeeded.
    m_parts.local->CompareNames(studies.values(), [files, node, then] {
        if (mayLeave(files) && SendFiles(files, node) && then) then(files);
    });
}

bool TransferMenu::SendStudies(const TArrStudyInfo& studies, const QString& node, bool fromFiles) {
    if (fromFiles) {
        QStringList files;
        TStudyInfoHelper::GetCheckedFilenames(studies, files);
        return mayLeave(files) && SendFiles(files, node);
    }
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    TArrStudyInfo local;
    QMap<QString, TArrStudyInfo> remote;  // studies that are not here, by their archive
    // Works on a copy, since the tick is changed. A row without any tick stands for its whole
    // study, so callers can pass rows that nobody ticked; a partly ticked one stays as it is.
    for (TStudyInfo study : studies) {
        if (study.Checked == TriStateCheck::Unchecked) study.Checked = TriStateCheck::Checked;
        (study.Local ? local : remote[study.Server]).append(study);
    }
    if (!local.isEmpty()) {
        const auto job = MakeSendJob(node);
        // Leaves before any move is queued, so false means that nothing has been handed over.
        if (!job) return false;
        job->SetStudyInfoArray(local);
        job->DatabasePath = info->GetServerSettings()->ImageBoxDir;
        TArrStudyInfo reports;
        for (const TStudyInfo& row : std::as_const(local)) {
            reports << WithObjects(row);
            // Must come before the next line, which strips everything but reports from the row;
            // otherwise the job would list only the reports.
            job->ListedFiles << FilesOf({reports.last()});
            reports.last().Series.removeIf([](const auto& series) { return series.SerModality != "SR"; });
        }
        // Asks once for the reports of all local studies. No job has been queued yet, so a No also
        // stops the moves from archives.
        if (!mayLeave(FilesOf(reports))) return false;
        TDcmNetThreadHandler::Instance().Add(job);
    }
    const TDNode* target = info->GetDicomSettings()->GetDicomNode(node);
    // One job per archive: five studies from two archives make two jobs. The rows of a job share
    // their server, so the first one supplies the address.
    for (const TArrStudyInfo& rows : std::as_const(remote)) {
        const TStudyInfo& first = rows.first();
        auto job = std::make_shared<TDCMNetThrdClass>();
        job->ProcessType = TDCMNetThrdClass::Move;
        job->IP = first.ServerIP;
        job->Port = first.ServerPort;
        job->ServerAlias = first.Server;
        job->SetRemoteAET(first.ServerAET);
        job->SetLocalAET(GetCallingAETitle());
        // In a DICOM move the archive itself sends the images to this title, so they do not pass
        // through this computer.
        job->DestinationAET = target->AETitle;
        job->DestinationAlias = node;
        job->SetStudyInfoArray(rows);
        TDcmNetThreadHandler::Instance().Add(job);
    }
    // True means that the jobs are queued, not that the images have arrived.
    return true;
}
