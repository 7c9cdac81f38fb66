/*
 * Finds how the studies in the database differ from rows that the caller already holds, and
 * returns the differences as StudyChange. Both entry points turn a query row into a StudyRow and
 * compare it by value: an equal study is left out, a missing one comes back with a null row.
 * Series are read afterwards, and just for studies that are new or changed, because modalities and
 * institutions have to be collected from several rows.
 */
#include "database/StudyReading.h"

#include <algorithm>

#include "database/DatabaseFile.h"

namespace {

constexpr size_t fewStudies = 50;  // up to here a query for each is quicker than one over all series

// The subselect makes a new series visible: its rowid changes newest_series, so the row compares
// unequal although no column of the study itself has changed. The LEFT JOIN keeps studies without
// a patient row.
const std::string allStudies =
    "SELECT study_iuid, patient_id, patient_name, study_id, study_date, study_time, accession_number, "
    "study_description, ref_physician_name, patient_birthdate, patient_sex, study.created_time, read, "
    "locked, "
    "(SELECT MAX(rowid) FROM series WHERE series.study_iuid = study.study_iuid) "
    "FROM study LEFT JOIN patient USING (local_patient_id)";
const std::string oneStudy = allStudies + " WHERE study_iuid = ?";

// Reads by position, so the order here must stay that of the columns in allStudies.
StudyRow rowOf(Query& query) {
    StudyRow row;
    query >> row.study_iuid >> row.patient_id >> row.patient_name >> row.study_id >> row.study_date >>
        row.study_time >> row.accession_number >> row.study_description >> row.ref_physician_name >>
        row.patient_birthdate >> row.patient_sex >> row.created_time >> row.read >> row.locked >>
        row.newest_series;
    return row;
}

// The different values of a study's series.
class SeriesValues {
public:
    // Takes the next three columns, so the caller must have read any column in front of them, as
    // the query over all series does with study_iuid.
    void Add(Query& row) {
        QString modality, institution;
        qint64 seriesNumber = 0;
        row >> modality >> seriesNumber >> institution;
        if (!modality.isEmpty() && !m_modalities.contains(modality)) m_modalities.append(modality);
        if (!institution.isEmpty()) m_institutions.append({seriesNumber, institution});
    }

    // Institutions follow the series number, not the order of reading: series 3 with B, 1 with A
    // and 2 with B give "A, B". The stable sort leaves equal numbers in the order they were read.
    void Store(StudyChange& study) {
        m_modalities.sort();
        study.modalities = m_modalities.join('\\');
        std::stable_sort(m_institutions.begin(), m_institutions.end(),
                         [](const auto& a, const auto& b) { return a.first < b.first; });
        QStringList names;
        for (const auto& [number, name] : std::as_const(m_institutions))
            if (!names.contains(name)) names.append(name);
        study.institutions = names.join(", ");
    }

private:
    QStringList m_modalities;
    QList<std::pair<qint64, QString>> m_institutions;  // each with the number of its series
};

void readSeriesOf(DatabaseFile& file, StudyChange& study) {
    Query rows(file,
               "SELECT modality, CAST(series_number AS int), institution_name FROM series "
               "WHERE study_iuid = ?");
    rows << study.row->study_iuid;
    SeriesValues values;
    while (rows.next()) values.Add(rows);
    values.Store(study);
}

void readSeriesOf(DatabaseFile& file, std::vector<StudyChange>& studies) {
    if (studies.size() <= fewStudies) {
        for (StudyChange& study : studies) readSeriesOf(file, study);
        return;
    }
    QHash<QString, SeriesValues> values;
    values.reserve(qsizetype(studies.size()));
    Query rows(file, "SELECT study_iuid, modality, CAST(series_number AS int), institution_name FROM series");
    QString study;
    while (rows.next()) {
        rows >> study;
        values[study].Add(rows);
    }
    // A study without series has no entry yet; operator[] makes an empty one, and both texts
    // become empty.
    for (StudyChange& change : studies) values[change.row->study_iuid].Store(change);
}

}  // namespace

std::optional<StudyChange> readStudy(DatabaseFile& file, const QString& studyUid,
                                     const std::shared_ptr<const StudyRow>& known) {
    Query query(file, oneStudy.c_str());
    query << studyUid;
    if (!query.next()) return known ? std::optional(StudyChange{known, nullptr, {}, {}}) : std::nullopt;
    StudyRow row = rowOf(query);
    if (known && *known == row) return {};
    StudyChange change{known, std::make_shared<const StudyRow>(std::move(row)), {}, {}};
    readSeriesOf(file, change);
    return change;
}

std::vector<StudyChange> readChanges(DatabaseFile& file,
                                     const std::vector<std::shared_ptr<const StudyRow>>& known) {
    QHash<QString, std::shared_ptr<const StudyRow>> before;
    before.reserve(qsizetype(known.size()));
    for (const auto& row : known) before.insert(row->study_iuid, row);
    std::vector<StudyChange> present;
    {
        Query query(file, allStudies.c_str());
        while (query.next()) {
            StudyRow row = rowOf(query);
            // take() removes the row that was found, so what is left in `before` after the loop
            // are the studies that have gone. An unknown study gives null here and is reported as
            // new.
            const std::shared_ptr<const StudyRow> same = before.take(row.study_iuid);
            if (same && *same == row) continue;
            present.push_back({same, std::make_shared<const StudyRow>(std::move(row)), {}, {}});
        }
    }
    readSeriesOf(file, present);
    std::vector<StudyChange> changes;
    changes.reserve(size_t(before.size()) + present.size());
    for (const auto& gone : std::as_const(before)) changes.push_back({gone, nullptr, {}, {}});
    std::move(present.begin(), present.end(), std::back_inserter(changes));
    return changes;
}
