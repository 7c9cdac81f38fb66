#pragma once

#include <array>
#include <functional>
#include <memory>

#include "core/Tags.h"
#include "ui/NyForm.h"

class HeaderListModel;
class HeaderTreeModel;
class QComboBox;
class QTabWidget;
class QTableView;
class QTreeView;
class TdcmHdrObj;

/// A new value of an element of a file's header.
struct HeaderChange {
    QString file;
    TTagArray tag;
    QString name, value;
};

/// Writes changes into files that are stored objects, and updates everything else that has their values. The
/// owner of the window provides it.
class HeaderChanger {
public:
    virtual ~HeaderChanger() = default;
    /// Whether all files of the study get the value.
    virtual bool ReachesStudy(const HeaderChange& change) const = 0;
    /// The user has said no when `isDone` is false and `reason` is empty.
    using Then = std::function<void(bool isDone, const QString& reason)>;
    /// Changes all files or none. `then` may be called after the window has gone.
    virtual void Change(const HeaderChange& change, Then then) = 0;
};

/// Shows the header of a DICOM file as a list, as a tree and as six values that the user chooses. An
/// administrator can change plain values in the file.
class TDcmHeaderDumpForm : public TNyForm {
    Q_OBJECT
public:
    /// Without a changer the window changes the file itself.
    explicit TDcmHeaderDumpForm(QWidget* AOwner = nullptr, HeaderChanger* changer = nullptr);
    ~TDcmHeaderDumpForm() override;

    /// Shows the header of a DICOM file.
    void ShowFile(const QString& fileName);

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
    bool IsConfirmed(const HeaderChange& change, const QString& before);
    void Changed(int row, const HeaderChange& change, bool isDone, const QString& reason);

    HeaderChanger* m_changer;
    QString FFilename;
    std::unique_ptr<TdcmHdrObj> FHeader;
    QTabWidget* m_pages;
    HeaderListModel* m_list;
    HeaderTreeModel* m_tree;
    QTableView* DumpGrid;
    QTreeView* m_treeView;
    std::array<QComboBox*, 6> m_tags{};  ///< cbTag1 to cbTag6
    std::array<QWidget*, 6> m_values{};  ///< memEd1, memEd2, edSummary1 to edSummary4
};
