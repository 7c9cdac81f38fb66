/*
 * Fills the table of studies chosen for a disc and works out how much room they take. A new list
 * replaces the old one at once, while a worker walks the folders on disk, so the rows appear first
 * and their number and size columns stay blank until the result arrives. Rows and results are
 * matched by position alone: the folders are collected in the order of the studies, and the counts
 * come back in that order. The total size is summed from these counts and is therefore zero until
 * they are in.
 */
#include "exchange/disc/DiscStudyModel.h"

#include <QDirIterator>
#include <QHash>
#include <algorithm>

#include "core/Background.h"
#include "core/Texts.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "dicom/PersonNames.h"

namespace {

/// The folders with the files of a study, or only of its ticked series when it is ticked in part.
QStringList foldersOf(const TStudyInfo& study) {
    const ImageBox& box = Archive::Instance().Box();
    // Only a partly ticked study is narrowed down to its series. If none of these is ticked, the
    // list stays empty and the study counts as 0 files.
    if (study.Checked != TriStateCheck::Mix) return {box.studyFolder(study.StudyInstanceUID)};
    QStringList folders;
    for (const TSeriesInfo& series : study.Series)
        if (series.Checked) folders << box.seriesFolder(study.StudyInstanceUID, series.SerInstUID);
    return folders;
}

}  // namespace

void DiscStudyModel::SetStudies(const TArrStudyInfo& studies) {
    beginResetModel();
    m_studies = studies;
    m_files.clear();
    endResetModel();
    // The folders are looked up here, before the worker starts, so that the worker needs neither
    // the model nor the archive, only its own copy of the paths.
    QList<QStringList> folders;
    for (const TStudyInfo& study : studies) folders << foldersOf(study);
    RunInBackground(
        this,
        [folders] {
            QList<Files> files;
            for (const QStringList& study : folders) files << CountFiles(study);
            return files;
        },
        [this, list = ++m_list](const auto& files) {
            // Each call of SetStudies raises m_list and its result carries that number. If list 2
            // is set while list 1 is still being counted, the result of 1 meets m_list == 2 and is
            // dropped; otherwise its counts would stand beside the wrong studies.
            if (list != m_list) return;
            m_files = files.ValueOr();
            // Without this test an empty result would ask for row -1. Counted is sent all the
            // same, so that a listener learns that the counting has ended.
            if (!m_files.isEmpty()) emit dataChanged(index(0, Images), index(int(m_files.size()) - 1, Size));
            emit Counted();
        });
}

DiscStudyModel::Files DiscStudyModel::CountFiles(const QStringList& folders) {
    Files files;
    for (const QString& folder : folders) {
        if (folder.isEmpty()) continue;
        QDirIterator entries(folder, {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
        while (entries.hasNext()) {
            entries.next();
            ++files.count;
            files.size += entries.fileInfo().size();
        }
    }
    return files;
}

qint64 DiscStudyModel::TotalSize() const {
    qint64 size = 0;
    for (const Files& files : m_files) size += files.size;
    return size;
}

bool DiscStudyModel::PatientDataIsInconsistent() const {
    QHash<QString, PatientIdentity> patients;
    // The first study with an ID sets the identity that later studies with this ID are compared
    // with. IDs are compared trimmed and in capitals, so " ab1" and "AB1" are one patient, and
    // studies without an ID all share the empty key.
    return std::any_of(m_studies.begin(), m_studies.end(), [&](const TStudyInfo& study) {
        const PatientIdentity patient{study.PatientName, study.PatientID, {}};
        const QString id = patient.id.trimmed().toUpper();
        if (!patients.contains(id)) patients[id] = patient;
        return !AreOneOnDisc(patients[id], patient);
    });
}

void DiscStudyModel::SetHeaders(const QStringList& headers) {
    m_headers = headers;
    emit headerDataChanged(Qt::Horizontal, 0, ColumnCount - 1);
}

int DiscStudyModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_studies.size());
}

QVariant DiscStudyModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const bool isNumber = index.column() == Images || index.column() == Size;
    if (role == Qt::TextAlignmentRole)
        return int(Qt::AlignVCenter | (isNumber ? Qt::AlignRight : Qt::AlignLeft));
    if (role != Qt::DisplayRole) return {};
    const TStudyInfo& study = m_studies[index.row()];
    // While the files are being counted m_files is empty, so the cell stays blank instead of
    // showing a misleading 0.
    const bool isCounted = index.row() < m_files.size();
    switch (index.column()) {
        case Name:
            return ShownName(study.PatientName);
        case Id:
            return study.PatientID;
        case StudyDate:
            return study.StudyDate;
        case Images:
            return isCounted ? QVariant(m_files[index.row()].count) : QVariant();
        case Size:
            return isCounted ? QVariant(FormatByteSize(m_files[index.row()].size)) : QVariant();
        default:
            return study.StudyInstanceUID;
    }
}

QVariant DiscStudyModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::DisplayRole) return m_headers.value(section);
    if (role == Qt::TextAlignmentRole)
        return int(Qt::AlignVCenter |
                   (section == Images || section == Size ? Qt::AlignRight : Qt::AlignLeft));
    return {};
}
