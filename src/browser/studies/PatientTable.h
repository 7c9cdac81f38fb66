#pragma once

#include <QAbstractTableModel>
#include <vector>

#include "browser/studies/SteadyTree.h"
#include "browser/studies/StudySort.h"
#include "database/SharedStudy.h"

struct TPatientTableSettings;

/// The patients of the study list, one row each.
class PatientTableModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { Name, ID, BirthDate, ColumnCount };

    using QAbstractTableModel::QAbstractTableModel;

    /// Whether two studies are in one patient's row: they have the same ID and name, whatever the case of
    /// their letters.
    static bool HaveOneRow(const TStudyInfo& a, const TStudyInfo& b);
    void SetStudies(const SharedStudies& studies);
    void SetCaptions(const QStringList& captions);
    TStudyInfo At(int row) const;  ///< a study record with the patient's values only
    /// Adds the patient of a study that has arrived, unless the patient is listed already.
    void AddPatientOf(const SharedStudy& study);
    void RemovePatientOf(const TStudyInfo& study);
    int RowOf(const TStudyInfo& study) const;  ///< -1: no row has this name and ID

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return ColumnCount; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    void sort(int column, Qt::SortOrder order) override;

private:
    struct Patient {
        SharedStudy study;  ///< the study from which the patient's row is filled
        SortKey key;
    };
    SortKey KeyOf(const TStudyInfo& study, StudySortKeys& keys) const;
    bool GoesBefore(const SortKey& a, const SortKey& b) const;
    void Arrange();

    std::vector<Patient> FPatientList;
    QStringList m_captions;
    int m_column = -1;
    bool m_descending = false;
};

/// The patient list beside the studies: a click shows one patient's studies of the last search, a double
/// click searches for him.
class PatientTable : public SteadyTree {
    Q_OBJECT
public:
    explicit PatientTable(PatientTableModel* model, QWidget* parent = nullptr);

    /// Shows the result of the same search again. The chosen patient and the scroll position stay.
    void RefreshStudies(const SharedStudies& studies);
    void ApplySettings();
    /// The width at which all captions can be read.
    int NeededWidth() const;
    void RestoreColumns(const TPatientTableSettings& settings);
    void KeepColumns(TPatientTableSettings& settings) const;

signals:
    void PatientChosen(const TStudyInfo& patient);
    /// All patients are wanted again: Escape, a click beside the rows, or the chosen patient has gone.
    void AllChosen();
    void SearchWanted(const TStudyInfo& patient);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void rowsAboutToBeRemoved(const QModelIndex& parent, int first, int last) override;

private:
    void Choose(const QModelIndex& row);
    void RowsMoved(int first, int by);

    PatientTableModel* m_model;
};
