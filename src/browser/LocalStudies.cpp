#include "browser/LocalStudies.h"

#include "core/Config.h"
#include "core/Logger.h"
#include "database/ColumnValues.h"
#include "database/SQLiteConnection.h"
#include "dicom/PersonNames.h"

QString LocalStudies::Open() {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const TServerSettings* server = info->GetServerSettings();
    if (server->DatabaseDir.isEmpty() || server->DatabaseDir == "direct") {
        m_database.reset();
        return {};
    }
    try {
        auto database = std::make_unique<TSQLiteAdapter>();
        database->SetIBDirectory(server->ImageBoxDir);
        database->SetDBDirectory(server->DatabaseDir);
        database->Connection().AutoSplitMultiSequenceEnabled = info->GetCustomSettings()->AutoSplitSeries;
        m_database = std::move(database);
        return {};
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Database", e, server->DatabaseDir);
        m_database.reset();
        return server->DatabaseDir + "\n" + QString::fromUtf8(e.what());
    }
}

bool LocalStudies::IsEmpty() const {
    return !m_database || m_database->Connection().ORMCache().KVListStudy.isEmpty();
}

TArrStudyInfo LocalStudies::Find(const TStudyInfo& filter) const {
    QStringList found;
    if (m_database) m_database->StudyLevelFind(filter, found);
    return Rows(found);
}

bool LocalStudies::Fits(const TStudyInfo& filter, const QString& studyUid) const {
    if (!m_database || !studyUid.startsWith(filter.StudyInstanceUID)) return false;
    TStudyInfo one = filter;
    one.StudyInstanceUID = studyUid;
    QStringList found;
    m_database->StudyLevelFind(one, found);
    return found.contains(studyUid);
}

bool LocalStudies::Row(const QString& studyUid, TStudyInfo& row) const {
    if (!m_database || !m_database->GetStudyRow(studyUid, row)) return false;
    row.PatientName = PNToDisplayName(row.PatientName);
    row.PhysiciansName = PNToDisplayName(row.PhysiciansName);
    for (QString* text : {&row.PatientID, &row.StudyDescription, &row.AccessionNumber})
        text->replace('\\', ',');
    row.Local = true;
    return true;
}

TArrStudyInfo LocalStudies::Rows(const QStringList& studyUids) const {
    TArrStudyInfo rows;
    rows.reserve(studyUids.size());
    for (const QString& uid : studyUids) {
        TStudyInfo row;
        if (Row(uid, row)) rows.append(std::move(row));
    }
    return rows;
}

void LocalStudies::ApplyFlags(TStudyInfo& row) const {
    const auto study =
        m_database ? m_database->Connection().ORMCache().KVListStudy.value(row.StudyInstanceUID) : nullptr;
    row.Local = study != nullptr;
    row.Locked = study && study->locked;
    row.Read = study && study->read;
    row.PresState = study && study->Modalities.split('\\').contains("PR");
}

QList<TSeriesInfo> LocalStudies::SeriesOf(const QString& studyUid) const {
    QList<TSeriesInfo> rows;
    if (!m_database) return rows;
    QStringList uids;
    m_database->getAllSerInstUIDs(studyUid, uids, false, false);
    for (const QString& uid : std::as_const(uids)) {
        const auto series = m_database->Connection().GetSeriesBySeriesIUID(uid);
        if (!series) continue;
        TSeriesInfo row;
        row.SerInstUID = uid;
        row.StudyInstanceUID = studyUid;
        row.SerDesc = series->series_description;
        row.SeriesNumber = series->series_number;
        row.SerModality = series->modality;
        row.SerDate = DateValueToText(series->series_date);
        row.SerTime = TimeValueToText(series->series_time);
        row.BodyPart = series->body_part;
        row.InstitutionName = series->institution_name;
        row.NumberOfFiles = QString::number(series->NumberOfFiles);
        rows.append(row);
    }
    return rows;
}

QList<TImageInfo> LocalStudies::ImagesOf(const QString& studyUid, const QString& seriesUid) const {
    QList<TImageInfo> rows;
    if (!m_database) return rows;
    TSQLiteConnection& connection = m_database->Connection();
    QStringList uids;
    connection.SortImagesBySortType(seriesUid, stInstanceNo, uids, 0, true);
    for (const QString& uid : std::as_const(uids)) {
        const auto image = connection.GetImageBySopIUID(uid);
        if (!image) continue;
        TImageInfo row;
        row.SopInstUID = uid;
        row.SopClassUID = image->sop_cuid;
        row.SerInstUID = seriesUid;
        row.StudyInstUID = studyUid;
        row.ImageType = image->image_type;
        row.ImageNumber = image->instance_number;
        row.ImageDate = DateValueToText(image->instance_creation_date);
        row.ImageTime = TimeValueToText(image->instance_creation_time);
        row.SliceLocation = image->slice_location;
        row.NumberOfFrames = QString::number(image->FrameCount());
        row.ImgFilename = connection.Box().imageFile(studyUid, seriesUid, uid);
        rows.append(row);
    }
    return rows;
}
