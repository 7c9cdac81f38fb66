#pragma once

#include <vector>

#include "network/JobRun.h"

/// Sends files, or the ticked studies and series of the local database, to the job's node.
class SendRun : public JobRun {
public:
    using JobRun::JobRun;

private:
    /// Files that are sent over one association.
    struct Parcel {
        const TStudyInfo* row = nullptr;
        QString seriesUid;
        QStringList files;
        bool isOneUnit = false;  ///< false: each file is a unit
        QString name = {};       ///< name of the one unit in the log
    };

    QString Title() const override { return "Sending images to " + m_job.RemoteAET().trimmed() + " started"; }
    void Work() override;

    void PlanStudy(const TStudyInfo& row);
    void PlanTickedSeries(const TStudyInfo& row);
    /// The files of a study or series; without any the job fails.
    QStringList ImagesOf(const TStudyInfo& row, const QString& folder);
    void SendFiles(const Parcel& parcel);
    void UnitFailed(const Parcel& parcel, const QString& problem, const QStringList& files);
    void FileEnded(const Parcel& parcel, const QString& path, const QString& problem);

    std::vector<Parcel> m_parcels;
};
