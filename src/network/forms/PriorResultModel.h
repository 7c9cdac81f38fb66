#pragma once

#include <QAbstractTableModel>

#include "database/StudyInfo.h"
#include "network/priors/PriorConfig.h"

/// The found studies below two headings: those that matter, then the others.
class PriorResultModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { Modality, Information, Date, Accession, Status };
    struct Texts {
        QStringList columns;        ///< captions, in the order of Column
        QString relevant, further;  ///< headings
        QString local, remote;      ///< where a study is
        QString subsequent;         ///< hint for a study that followed the one on the screen
        /// Hints about values that differ. The index is the sum of name (1), sex (2) and birth date (4), or 0
        /// when only the ID differs.
        QStringList differences;
    };

    using QAbstractTableModel::QAbstractTableModel;

    void SetTexts(const Texts& texts);
    void SetStudies(const TArrStudyInfo& relevant, const TArrStudyInfo& further, const TPriorConfig& config);

    bool IsHeading(int row) const { return m_rows[row].isHeading; }
    const TStudyInfo& Study(int row) const { return m_rows[row].study; }
    int RowOf(const QString& studyUid) const;  ///< -1 when it is not listed

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return Status + 1; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

private:
    struct Row {
        TStudyInfo study{};
        int flags = 0;
        bool isHeading = false, isRelevant = false, isQuiet = false;
    };
    QString Text(const Row& row, int column) const;
    QString Hint(const Row& row) const;
    void Add(const TArrStudyInfo& studies, bool areRelevant, const TPriorConfig& config);

    QList<Row> m_rows;
    Texts m_texts;
};
