/*
 * Builds send jobs from the node settings and queues them. SendFiles cleans its list before it
 * calls MakeSendJob, so an empty list returns null without a look-up or a line in the log.
 */
#include "network/SendFiles.h"

#include "core/Config.h"

TDcmNetThreadHandler::Job MakeSendJob(const QString& NodeName) {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const TDicomSettings* settings = info->GetDicomSettings();
    // Missing settings are treated like an unknown node name.
    const TDNode* node = settings ? settings->GetDicomNode(NodeName) : nullptr;
    if (!node) {
        TLogger::getInstance()->LogError("There is no DICOM node \"" + NodeName + "\"", "SendFiles");
        return nullptr;
    }
    const auto job = std::make_shared<TDCMNetThrdClass>();
    job->ProcessType = TDCMNetThrdClass::Send;
    job->IP = node->IP;
    job->Port = node->Port;
    job->ServerAlias = node->Name;
    job->SetRemoteAET(node->AETitle);
    job->SetLocalAET(info->GetServerSettings()->AETitle);
    job->PreferredTransferSyntax = node->TransferSyntax;
    job->SendCompleteSeries = info->GetAdditionalSettings()->SendCompleteSeries;
    return job;
}

TDcmNetThreadHandler::Job SendFiles(const QStringList& Files, const QString& NodeName) {
    QStringList names;
    // Both "IM1.dcm#FRM7" and "IM1.dcm#FRM8" become "IM1.dcm", which removeDuplicates then reduces
    // to one entry.
    for (const QString& file : Files) names << file.section("#FRM", 0, 0);
    names.removeDuplicates();
    names.removeAll(QString());
    if (names.isEmpty()) return nullptr;
    const TDcmNetThreadHandler::Job job = MakeSendJob(NodeName);
    if (!job) return nullptr;
    job->SetFilenames(names);
    TDcmNetThreadHandler::Instance().Add(job);
    return job;
}
