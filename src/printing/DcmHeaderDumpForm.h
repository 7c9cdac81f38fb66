#pragma once

#include <array>
#include <memory>

#include "ui/NyForm.h"

class HeaderListModel;
class HeaderTreeModel;
class QComboBox;
class QTabWidget;
class QTableView;
class QTreeView;
class TdcmHdrObj;

/// The header of one DICOM file as a list, as a tree and in six values of one's choice. An administrator can
/// change plain values in the file.
class TDcmHeaderDumpForm : public TNyForm {
    Q_OBJECT
public:
    explicit TDcmHeaderDumpForm(QWidget* AOwner = nullptr);
    ~TDcmHeaderDumpForm() override;

    /// A report's page stands for the report.
    void ShowFile(const QString& fileName);
    bool HasChangedFile() const { return m_hasChangedFile; }

    void UpdateLanguage() override;

protected:
    void InitializeVariables() override;
    void done(int result) override;
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QWidget* MakeList();
    QWidget* MakeTree();
    QWidget* MakeSummary();
    void FitColumns();
    void FillSummary();
    void ShowSummaryValue(int box);
    void btnSaveClick();
    void btnXMLClick();
    void ShowMenu(const QPoint& position);
    Q_INVOKABLE void Edit1Click();
    /// The reason when the file stays as it is.
    QString ChangeValue(int row, const QString& value) const;

    QString FFilename;
    std::unique_ptr<TdcmHdrObj> FHeader;
    QTabWidget* m_pages;
    HeaderListModel* m_list;
    HeaderTreeModel* m_tree;
    QTableView* DumpGrid;
    QTreeView* TreeView1;
    std::array<QComboBox*, 6> m_tags{};  ///< cbTag1 to cbTag6
    std::array<QWidget*, 6> m_values{};  ///< memEd1, memEd2, edSummary1 to edSummary4
    bool m_hasChangedFile = false;
};
