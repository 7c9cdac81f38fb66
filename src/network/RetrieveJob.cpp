/*
 * Fills a new retrieve job from the configuration: the two titles, the retrieve options and the
 * given rows. The title that asks falls back to the title that receives, which falls back to a
 * fixed name, so neither is ever empty.
 */
#include "network/RetrieveJob.h"

#include "core/Config.h"

QString GetCallingAETitle() {
    const QString own = TConfig::GetInstance()->GetInfo()->GetCustomSettings()->AlternativeCalledAET;
    // An installation that sets no separate title asks and receives under the same one.
    return own.isEmpty() ? GetServerAETitle() : own;
}

QString GetServerAETitle() {
    const QString title = TConfig::GetInstance()->GetInfo()->GetServerSettings()->AETitle;
    return title.isEmpty() ? "Quorin" : title;
}

TDcmNetThreadHandler::Job MakeRetrieveJob(const TArrStudyInfo& studies) {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    const TAdditionalSettings& settings = *info.GetAdditionalSettings();
    const auto job = std::make_shared<TDCMNetThrdClass>();
    job->ProcessType = TDCMNetThrdClass::Retrieve;
    job->SetStudyInfoArray(studies);
    job->SetLocalAET(GetCallingAETitle());
    job->DestinationAET = GetServerAETitle();
    job->SeriesLevelMove = settings.SeriesLevelMove;
    job->NoFindBeforeMove = settings.NoFindBeforeMove;
    job->AlwaysReload = info.GetCustomSettings()->AlwaysReload;
    return job;
}
