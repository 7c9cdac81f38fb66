#pragma once

#include <QPrinter>
#include <memory>

#include "printing/PrintMaterial.h"
#include "printing/PrintPages.h"
#include "ui/NyForm.h"

class PageView;
class PrinterCombo;
class PrintJob;
class QCheckBox;
class QComboBox;
class QFrame;
class QLabel;
class QProgressBar;
class QRadioButton;
class QSlider;
class QToolButton;
struct PrintTarget;

/// Shows the pages as they will come out, lets the user arrange them, and prints them on paper or film.
/// Everything that is done here changes copies: the viewer stays as it was.
///
///     TPrintPreviewForm form(&window);
///     form.SetMaterial(material);
///     form.ShowModal();
class TPrintPreviewForm : public TNyForm {
    Q_OBJECT
public:
    explicit TPrintPreviewForm(QWidget* AOwner = nullptr);
    ~TPrintPreviewForm() override;

    /// Call before the window is shown.
    void SetMaterial(const PrintMaterial& material);
    /// Fills the list of printers. Call again after a change of the DICOM printers.
    void FillPrinters();

    void UpdateLanguage() override;
    void done(int result) override;

protected:
    void InitializeVariables() override;
    void UpdateCompProperties() override;
    void keyPressEvent(QKeyEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    // The window: PrintPreviewParts.cpp
    QWidget* MakeTools();
    QWidget* MakePageBar();
    QWidget* MakeOptions();
    QLayout* MakeScopes();
    QLayout* MakeLayoutRow();
    QLayout* MakePrinterPart();
    QLayout* MakeChecks();
    QFrame* MakeProcessPanel();

    // What is printed
    PrintScope Scope() const;
    void ImSelect2Click();
    void EntriesChanged();
    void DeletePressed(int entry);
    void BitBtn10Click();
    void SetTool(int tool);
    void SetScope(TPrintScalingHelper::TScope scope);

    // Pages
    void UpdateLabels();
    void GoToPage(int page);
    void UpdatePage();  ///< call when paper, layout or options have changed

    // Layout and paper
    void cbPrintLayoutChanged();
    void btnAddPrintLayoutClick();
    void btnRemovePrintLayoutClick();
    void KeepLayouts(const QString& chosen);
    QString PrintLayoutFile() const;
    void PrinterComboChange();
    void SettingsClick();
    bool IsLandscape() const;
    void SetPaper();
    void cbRealSizePrintClick();
    void ShowWarning();
    void EnableControls();  ///< as printer and images allow

    // The job
    void PrintBtnClick();
    PrintTarget Target() const;
    void JobEnded(const QString& problem);

    PrintMaterial m_material;
    PrintPages m_pages;
    /// The chosen printer, with its paper; null: a DICOM printer or none.
    std::unique_ptr<QPrinter> m_printer;
    PrintJob* m_job = nullptr;
    bool m_deletesSeries = false;
    int m_page = 0;
    int m_margin = 0;     ///< per cent of the page, or millimetres for prints in real size
    int m_measuring = 0;  ///< number of the last count of pages; results of earlier counts are dropped
    QStringList Messages;

    PageView* m_view;
    QWidget* m_tools;
    QWidget* m_options;
    QRadioButton* ImSelect[4];
    QComboBox *cbPrintLayout, *FormatBox, *QualBox;
    PrinterCombo* PrinterBox;
    QToolButton *btnAddPrintLayout, *btnRemovePrintLayout, *SettingsBtn;
    QCheckBox *ShowOverlay, *ShowStudyInf, *cbBackgrnd, *cbPrintJobCompr, *cbRealSizePrint;
    QLabel *imWarningSign, *PageNbLabel, *m_progressText;
    QSlider* PageTrack;
    QPushButton *PrintBtn, *btnCancel;
    QLabel* lbNoPrinter;
    QFrame* ProcessPanel;
    QProgressBar* m_progress;
};
