#pragma once

#include <QAbstractTableModel>
#include <QStringList>
#include <QTime>
#include <memory>

class TDCMNetClass;
class TDCMNetThrdClass;

/// Finished network requests and jobs, a row for each.
class JobHistoryModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { colFinished, colProcessType, colPatient, colNode, colProcessed, colStatus, Columns };
    enum class Status { Success, Errors, Aborted };

    using QAbstractTableModel::QAbstractTableModel;

    void SetTexts(const QStringList& headers, const QStringList& states);
    void Add(const TDCMNetClass& request);
    void Add(const TDCMNetThrdClass& job);
    void Clear();
    /// What failed, where and why; empty after a success.
    QString Details(const QModelIndex& index) const;
    /// A new job that repeats the failed or stopped one of this row. Null for other rows, and for jobs whose
    /// window reports the failure itself.
    std::shared_ptr<TDCMNetThrdClass> Again(const QModelIndex& index) const;
    bool CanRepeat(const QModelIndex& index) const {
        return index.isValid() && m_rows[index.row()].order != nullptr;
    }

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    struct Row {
        QTime finished = QTime::currentTime();
        QString kind, patient, node, processed;
        Status status = Status::Success;
        QString reason, details;
        std::shared_ptr<TDCMNetThrdClass> order;
    };
    void Append(const Row& row);

    QList<Row> m_rows;
    QStringList m_headers, m_states;
};
