#pragma once

#include <array>
#include <memory>

#include "printing/PrintMaterial.h"
#include "printing/hosts.h"
#include "printing/report/ReportFile.h"
#include "ui/NyForm.h"

class TTextEdit;
class MacroTree;
class QBoxLayout;
class QCheckBox;
class QComboBox;
class QLabel;
class QPushButton;
class QSpinBox;
class QSplitter;
class QToolButton;
class QTreeView;
class TFoldPanel;

/// Here the physician writes the report of the study that the diagnostic window showed when it was opened. It
/// stays with this study when the reader goes on to others.
class TReportWriterForm : public TNyForm {
    Q_OBJECT
public:
    explicit TReportWriterForm(IReportedStudy& host, QWidget* AOwner = nullptr);
    ~TReportWriterForm() override;

    /// Begins the report of the study on the screen, or comes to the front with it. One of another study that
    /// is still being written is saved before; when that cannot be, or the physician wants to finish it, it
    /// stays.
    void ShowReport();
    /// Devices correct names, numbers and dates also while the report is written: it shows and prints those
    /// that hold now. Another study changes nothing.
    void StudyChanged(const TStudyInfo& study);
    /// There is a text that has not been saved.
    bool IsBeingWritten() const;
    /// Before the study leaves the screen: asks about a text that has not been saved. False: the physician
    /// goes on writing. `reason`: why he is asked, when it was not his doing.
    bool MayEnd(const QString& reason = {});
    /// The text that was worked on last; null while none is open, or none can be changed.
    QWidget* TextField() const;

    void UpdateLanguage() override;

signals:
    void StoringEnded();

protected:
    void InitializeVariables() override;
    void RestoreFormSizePos() override;
    void RestoreWindowState() override;
    void SaveWindowState() override;
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct PickList {
        QComboBox* box;
        QToolButton *add, *remove;
    };
    QWidget* MakeHeader();
    QWidget* MakeTexts();
    QWidget* MakeModules();
    QLayout* MakeNames();
    QLayout* MakeStatus();
    PickList MakePickList(const char* section);

    void UpdateDisplayedPatientData();
    void ArrangeTitle();
    void OrderKeys();
    void RestoreSplitters();
    bool MakesWayFor(const TStudyInfo& study);
    void WaitForStoring();
    QString ShownObject() const;
    bool FindBaseObject();
    void AssignNewDCMObjectTimer();
    void LoadReport();
    void SetText(const ReportText& text);
    ReportText Text() const;
    ReportText NewText() const;
    void KeepNames() const;
    void ContentChanged();
    void KeepDraft();
    bool TakeDraft();
    void SetEditable(bool editable);
    void ShowState();

    void LoadContentOfBoxes();
    void ComboBoxAddClick(const PickList& list);
    void ComboBoxRemoveClick(const PickList& list);

    bool NamesAreGiven();
    void btnSaveCloseClick();
    void btnApproveClick();
    void Store(bool approve);
    void Failed(const QString& reason, bool approve);
    void Stored(const QString& path, const ReportText& written, bool approve);
    void btnClipboardClick();
    void btnPrintClick();
    void ApplyFontSize(int size);

    void ShowModuleMenu(const QPoint& position);
    void KeepModules();
    void NewMacroAddClick();
    void est1Click();
    void Addtextdata1Click();
    void test21Click();
    void InsertModule();

    IReportedStudy& m_host;
    TStudyInfo FStudyInfo;
    QString m_reason;         ///< of the question that is open
    QString m_base;           ///< an object of the study, or the report that is written on; empty: none yet
    bool m_writesOn = false;  ///< m_base is a report that is changed
    ReportText m_stored;      ///< what needs no saving
    ReportText m_began;       ///< the same as the file gives it back
    bool m_isDraft = false;   ///< the text comes from a session that ended before it was saved
    bool m_wasShown = false, m_isEditable = true, m_isStoring = false, XMLTreeChanged = false;

    QLabel *lbPatientName, *m_studyDate, *m_facts, *m_state, *m_missing;
    std::array<TTextEdit*, 3> m_texts{};  ///< memTec, memObservation, memConclusion
    TTextEdit* m_lastText;                ///< that had the focus
    std::array<TFoldPanel*, 3> m_panels{};
    QBoxLayout* m_title;
    QSplitter *m_body, *m_rows;
    std::array<PickList, 3> m_names{};  ///< observer, verifier, institution
    QSpinBox* seFontSize;
    QCheckBox *chkComplete, *chkVerified;
    QPushButton *btnApprove, *btnSaveClose;
    QToolButton* btnPrint;
    TFoldPanel* m_modules;
    QTreeView* m_moduleView;
    MacroTree* m_macros;
    QTimer *tmAssignNewDCMObject, *m_keepSoon;
};
