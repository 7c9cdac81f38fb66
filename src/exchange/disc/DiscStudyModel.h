#pragma once

#include <QAbstractTableModel>

#include "database/StudyInfo.h"

/// The studies that go onto a disc, with the number and size of their files. These are counted in the
/// background.
class DiscStudyModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { Name, Id, StudyDate, Images, Size, StudyUid, ColumnCount };

    explicit DiscStudyModel(QObject* parent = nullptr) : QAbstractTableModel(parent) {}

    void SetStudies(const TArrStudyInfo& studies);
    const TArrStudyInfo& Studies() const { return m_studies; }
    qint64 TotalSize() const;  ///< in bytes, of what is counted so far
    /// Whether one patient ID is used for people of different names.
    bool PatientDataIsInconsistent() const;
    void SetHeaders(const QStringList& headers);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return ColumnCount; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

signals:
    void Counted();

private:
    struct Files {
        int count = 0;
        qint64 size = 0;
    };
    static Files CountFiles(const QStringList& folders);

    TArrStudyInfo m_studies;
    QList<Files> m_files;  ///< for each study; empty while its files are counted
    QStringList m_headers;
    int m_list = 0;  ///< counts the lists of studies, so that late results for an older list are dropped
};
