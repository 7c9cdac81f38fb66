#pragma once

#include <QSet>

#include "database/StudyInfo.h"
#include "network/BackgroundRequest.h"
#include "network/forms/WorklistModalities.h"
#include "ui/NyForm.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QTreeView;
class TDateField;
class WorklistModel;

/// Searches the hospital's worklist and lets the user choose one order.
///
///     TWorklistBrowserForm* worklist = TWorklistBrowserForm::GetInstance();
///     worklist->CenterInRect(GetAbsoluteClientRect());
///     if (worklist->ShowModal() == QDialog::Accepted) Take(worklist->SelectedWorklistStudy());
class TWorklistBrowserForm : public TNyCustomForm {
    Q_OBJECT
public:
    /// The one dialog, made on first use. It keeps modality and dates between uses, but not the patient.
    static TWorklistBrowserForm* GetInstance();
    explicit TWorklistBrowserForm(QWidget* AOwner = nullptr);

    /// The order accepted last; empty after Cancel.
    const TStudyInfo& SelectedWorklistStudy() const { return m_selected; }
    const TArrStudyInfo& WorklistResults() const;
    void ShowResults(const TArrStudyInfo& rows);

    void UpdateLanguage() override;
    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QLayout* MakeMask();
    QLayout* MakeModalityField();
    void MakeList();
    void PlaceColumns();
    void KeepColumns();
    void FillModalities();
    void btnSearchClick();
    void SearchEnded(const TDCMNetClass& client, const TArrStudyInfo& rows);
    TWorklistItem MakeFilter() const;
    void btnOKClick();
    void btnTodayClick();
    void btnClearClick();
    void btnAddModalityClick();
    void btnRemoveModalityClick();
    void SortBy(int column);
    void ShowSorting();
    void Tell(const QString& text);

    QLineEdit *edPatientName, *edPatientID, *edAccessionNo;
    QComboBox* cbModality;
    QCheckBox *chkFrom, *chkTo;
    TDateField *m_dtFrom, *m_dtTo;
    QTreeView* vstWorklist;
    QLabel* m_note;  ///< text shown in place of rows
    QPushButton *btnToday, *btnOK;
    WorklistModel* m_model;
    WorklistModalities m_modalities;
    int m_sortColumn = -1;
    Qt::SortOrder m_sortOrder = Qt::AscendingOrder;
    QStringList Localize;
    TStudyInfo m_selected;
    QSet<QString> m_accepted;
    BackgroundRequest m_search;
};
