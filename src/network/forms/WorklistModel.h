/*
 * Presents worklist orders as a flat table with a column for each enum value. SetRows replaces the
 * rows and sort rearranges them, so Rows() follows the order on the screen, and a row number noted
 * before either call may stand for another order afterwards.
 */
#pragma once

#include <QAbstractTableModel>
#include <QSet>

#include "database/StudyInfo.h"

/// The orders that a worklist search has found.
class WorklistModel : public QAbstractTableModel {
    Q_OBJECT
public:
    // The order counts: CanSortBy admits the columns up to Accession, the striped background ends
    // at PatientID, and columnCount takes Time as the last.
    enum Column {
        Modality,
        PatientID,
        PatientName,
        BirthDate,
        Sex,
        StudyDate,
        Accession,
        StudyUID,
        Description,
        Time
    };

    using QAbstractTableModel::QAbstractTableModel;

    void SetRows(const TArrStudyInfo& rows);
    const TArrStudyInfo& Rows() const { return m_rows; }
    void SetHeaders(const QStringList& headers);
    /// Orders that were taken before are shown in grey.
    void SetAccepted(const QSet<QString>& studies) { m_accepted = studies; }

    static bool CanSortBy(int column);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return Time + 1; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    void sort(int column, Qt::SortOrder order) override;

private:
    QString Text(const TStudyInfo& row, int column) const;

    TArrStudyInfo m_rows;
    QStringList m_headers;
    QSet<QString> m_accepted;
};
