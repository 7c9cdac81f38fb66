/*
 * Feeds a table view with the found orders, one to a row, and turns their fields into display
 * text. Text is the one source for cells, tooltips and sort keys, so a change to a column's text
 * can change its sorting as well. Sorting rearranges m_rows itself, so a row number in the view is
 * also the place in Rows().
 */
#include "network/forms/WorklistModel.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "core/Config.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "ui/Colors.h"
#include "ui/Styles.h"
#include "ui/language/Texts.h"

void WorklistModel::SetRows(const TArrStudyInfo& rows) {
    beginResetModel();
    m_rows = rows;
    endResetModel();
}

void WorklistModel::SetHeaders(const QStringList& headers) {
    m_headers = headers;
    emit headerDataChanged(Qt::Horizontal, 0, columnCount() - 1);
}

bool WorklistModel::CanSortBy(int column) {
    return column <= Accession;
}

int WorklistModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_rows.size());
}

QString WorklistModel::Text(const TStudyInfo& row, int column) const {
    switch (column) {
        case Modality:
            return row.Modalities;
        case PatientID:
            return row.PatientID;
        case PatientName:
            return PNToDisplayName(row.PatientName);
        case BirthDate:
            return row.PatientBD;
        case Sex:
            return row.PatientSex;
        case StudyDate:
            return row.StudyDate;
        case Accession:
            return row.AccessionNumber;
        case StudyUID:
            return row.StudyInstanceUID;
        case Description:
            return row.StudyDescription;
        // Time ends up here, and so would a column added to the enum without its own case.
        default:
            return FormatDicomTime(row.StudyTime, "HH:mm:ss");
    }
}

QVariant WorklistModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const TStudyInfo& row = m_rows[index.row()];
    switch (role) {
        case Qt::DisplayRole:
            return Text(row, index.column());
        case Qt::ToolTipRole:
            return ToolTipText(Text(row, index.column()));
        case Qt::ForegroundRole:
            if (m_accepted.contains(row.StudyInstanceUID)) return StyleColors::Current().Disabled;
            return {};
        case Qt::BackgroundRole: {
            // Just the first two columns, Modality and PatientID, get the striped background.
            if (index.column() > PatientID) return {};
            const TColorSettings* colors = TConfig::GetInstance()->GetInfo()->GetColorSettings();
            return ToQColor(index.row() % 2 == 0 ? colors->NetworkColorLight : colors->NetworkColor);
        }
        default:
            return {};
    }
}

QVariant WorklistModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
    return m_headers.value(section);
}

void WorklistModel::sort(int column, Qt::SortOrder order) {
    if (!CanSortBy(column)) return;
    const auto key = [&](const TStudyInfo& row) {
        const QString text = Text(row, column);
        // Dates compare in DICOM form, year first, since the order of local date texts need not be
        // that of time. Other texts compare without regard to letter case.
        return column == BirthDate || column == StudyDate ? LocalDateToDicomDate(text) : text.toCaseFolded();
    };
    emit layoutAboutToBeChanged({}, VerticalSortHint);
    std::vector<int> places(size_t(m_rows.size()));  // where each row was
    std::iota(places.begin(), places.end(), 0);
    // Rows with equal keys keep their order, so sorting by name and then by date leaves the names
    // sorted within a date.
    std::stable_sort(places.begin(), places.end(), [&](int a, int b) {
        return order == Qt::AscendingOrder ? key(m_rows[a]) < key(m_rows[b])
                                           : key(m_rows[b]) < key(m_rows[a]);
    });
    TArrStudyInfo sorted;
    std::vector<int> rowOf(places.size());
    // places leads from new row to old, rowOf from old to new. Rows C, A, B sorted upwards give
    // places 1, 2, 0 and rowOf 2, 0, 1, so a mark on C moves from row 0 to row 2.
    for (const int place : places) {
        rowOf[size_t(place)] = int(sorted.size());
        sorted << m_rows[place];
    }
    m_rows = sorted;
    // The selection stays with its entry, since OK takes over that patient.
    for (const QModelIndex& marked : persistentIndexList())
        changePersistentIndex(marked, index(rowOf[size_t(marked.row())], marked.column()));
    emit layoutChanged({}, VerticalSortHint);
}
