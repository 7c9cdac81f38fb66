#pragma once

#include <QDate>
#include <QHash>
#include <QString>
#include <QTime>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "database/SharedStudy.h"

/// The rows of the study database in memory. Members are named like the columns. An absent text is empty, an
/// absent date or time invalid; created_time is "yyyy-mm-dd hh:mm:ss.zzz". TStudy, TSeries and TImage add
/// what is derived from a row, and pointers to each other. The cache owns all of them; these pointers own
/// nothing.

struct TStudy;
struct TSeries;
struct TImage;

/// A study's row, with its patient's ID and name.
struct StudyRow {
    QString study_iuid, patient_id, patient_name;
    QString study_id, accession_number, study_description, ref_physician_name, patient_sex;
    QDate study_date, patient_birthdate;
    QTime study_time;
    QString created_time;
    bool read = false, locked = false;
    qint64 newest_series = 0;  ///< highest rowid among its series, by which a new one is noticed

    bool operator==(const StudyRow&) const = default;
};

struct TStudy {
    /// The row is replaced, never changed, since workers compare it with the file. Never null.
    std::shared_ptr<const StudyRow> Row;
    QHash<QString, TSeries*> Series;   ///< by series instance UID; filled when the study is first needed
    QString Modalities;                ///< each modality once, joined by "\"
    QString InstitutionNames;          ///< each name once, joined by ", "
    std::optional<int> NumberOfFiles;  ///< counted when it is first asked for
    /// The study's row as lists show it, made when it is first asked for and dropped by
    /// TSQLiteORMCache::Touch.
    std::optional<SharedStudy> Listed;
    /// Changes with every change of the study, its series or images.
    quint64 Revision = 0;
};

struct ImageRow {
    QString sop_iuid, sop_cuid, series_iuid;
    QString instance_number, acquisition_number, image_type, number_of_frames;
    QString image_orientation_patient, image_position_patient, slice_location;
    QString echo_time, repetition_time, echo_number;
    QString diffusion_bvalue, diffusion_gradient_orientation, temporal_position_identifier, trigger_time;
    QDate acquisition_date, instance_creation_date;
    QTime acquisition_time, instance_creation_time;
    QString created_time;

    bool operator==(const ImageRow&) const = default;
};

struct TImage : ImageRow {
    TSeries* Series = nullptr;
    /// Numbers of the frames at which a multi-frame file is cut into sub-sequences. Empty until the file has
    /// been read; until then it counts as one sub-sequence.
    std::vector<int> SequenceStarts;

    /// At least 1, whatever the column holds.
    int FrameCount() const;
    bool IsMultiFrame() const { return FrameCount() > 1; }
};

struct SeriesRow {
    QString series_iuid, study_iuid;
    QString series_number, modality, series_description, institution_name, perf_physician_name, protocol_name;
    QString patient_position, body_part, laterality;
    QDate series_date;
    QTime series_time;
    QString created_time;

    bool operator==(const SeriesRow&) const = default;
};

struct TSeries : SeriesRow {
    TStudy* Study = nullptr;
    QHash<QString, TImage*> Images;  ///< by SOP instance UID
    int NumberOfFiles = 0;
    QString NewestImage;  ///< rowid and time of the last image that was read
    /// The sub-sequences for each image order that was asked for: lists of SOP instance UIDs or frame
    /// references. Which image belongs to which sub-sequence is the same in every order.
    std::map<TSortDCMImage, QList<QStringList>> MultiSequences;
    bool MultiSequenceUpdateNeeded = true;  ///< MultiSequences may lack images or name deleted ones

    bool ContainsMultiFrame() const;
    void ClearMultiSequences() { MultiSequences.clear(); }
};

/// The study as a row of the study list, dates as people read them, without its series. NumberOfFiles is
/// empty until the files have been counted.
TStudyInfo makeStudyRow(const TStudy& study);

class TSQLiteORMCache {
public:
    QHash<QString, std::shared_ptr<TStudy>> KVListStudy;
    QHash<QString, std::shared_ptr<TSeries>> KVListSeries;
    QHash<QString, std::shared_ptr<TImage>> KVListImage;

    void ClearKVLists();
    /// The rows of all studies, for comparison with the file. Any thread may read them.
    std::vector<std::shared_ptr<const StudyRow>> StudyRows() const;
    /// Call after any change of the study, its series or images. Null does nothing.
    void Touch(TStudy* study);
    /// Remove a record from the cache and from its parent, with all records below it. Unknown UIDs do
    /// nothing.
    void RemoveStudy(const QString& studyUid);
    void RemoveSeries(const QString& seriesUid);
    void RemoveImage(const QString& sopUid);

private:
    quint64 m_revision = 0;
};
