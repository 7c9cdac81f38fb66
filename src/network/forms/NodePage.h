#pragma once

#include <QWidget>

#include "network/forms/NodeModel.h"

class NodeGrid;
class QComboBox;
class QGridLayout;
class QLabel;
class QLineEdit;
class QPushButton;

/// A list of nodes or printers with the fields in which an entry is typed.
class NodePage : public QWidget {
    Q_OBJECT
public:
    /// One of the three fields with a list of values, which differ between nodes and printers.
    struct Choice {
        const char* name;
        const char* label;
        const char* caption;
        QStringList values;
        QString preset;
        bool isEditable;
        int place;  ///< column of the field, counted from the left
    };

    /// `prefix` begins the names of the fields: "edDicom".
    NodePage(const QString& gridName, const QString& prefix, const std::array<Choice, 3>& choices);

    void SetRows(const QList<NodeRow>& rows);
    const QList<NodeRow>& Rows() const { return m_model->Rows(); }
    /// Sets the captions of the columns and the line that an empty list shows. The columns of the three
    /// choices get the labels of their fields.
    void SetTexts(const QStringList& headers, const QString& whenEmpty);
    void ClearFields();
    void FocusName();
    /// Takes over an entry that was typed but not yet added or changed. False when it is not valid; the page
    /// then shows the reason.
    bool TakePendingEntry();
    void EchoEnded();

signals:
    void Edited();  ///< the list has changed, or the entry being typed would change it
    void EchoRequested(const NodeRow& row);
    void EchoCancelled();

private:
    void MakeFields(const QString& prefix, const std::array<Choice, 3>& choices);
    QGridLayout* LayOutFields();
    QLineEdit* MakeEdit(const QString& name);
    void btnAddClick();
    void btnChangeClick();
    void btnDeleteClick();
    void DicomChange();
    void SelectRow();
    void Take(const NodeRow& row);
    NodeRow Entry() const;
    int SelectedIndex() const;
    QString Problem(const NodeRow& entry, int selected) const;
    bool NameIsTaken(const QString& name, int exceptRow) const;

    std::array<Choice, 3> m_choices;
    NodeModel* m_model;
    NodeGrid* m_grid;
    std::array<QLineEdit*, 4> m_edits;
    std::array<QComboBox*, 3> m_boxes;
    std::array<QLabel*, 3> m_boxLabels;
    QLabel* m_problem;  ///< why the entry cannot be added
    QPushButton *btnAdd, *btnChange, *btnDelete, *btnClear;
};
