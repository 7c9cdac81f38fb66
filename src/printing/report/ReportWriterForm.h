#pragma once

#include <array>
#include <memory>

#include "printing/PrintMaterial.h"
#include "printing/hosts.h"
#include "printing/report/ReportFile.h"
#include "ui/NyForm.h"

class QBoxLayout;
class QCheckBox;
class QLabel;
class QPushButton;
class QSpinBox;
class QSplitter;
class QToolButton;
class ReportEdit;
class ReportNames;
class TextModules;
class TFoldPanel;

/// The window in which the physician writes the report of a study. It begins with the study in the diagnostic
/// window, and stays with it when the reader goes on to others.
class TReportWriterForm : public TNyForm {
    Q_OBJECT
public:
    explicit TReportWriterForm(IReportedStudy& host, QWidget* AOwner = nullptr);
    ~TReportWriterForm() override;

    /// Begins the report of the study on the screen, or comes to the front with it. An unfinished report of
    /// another study is saved before. It stays open when that fails, or when the physician wants to finish
    /// it.
    void ShowReport();
    /// Takes over names, numbers and dates that were corrected while the report is written. Does nothing for
    /// another study.
    void StudyChanged(const TStudyInfo& study);
    QString StudyUid() const { return FStudyInfo.StudyInstanceUID; }
    /// Whether there is a text that has not been saved.
    bool IsBeingWritten() const;
    /// Call before the study leaves the screen. Asks about a text that has not been saved; false when the
    /// physician goes on writing. `reason`: why the question comes, when the physician has not caused it.
    bool MayEnd(const QString& reason = {});
    /// The page for printing, as HTML. A stored text has the time at which it was stored. Throws Error.
    QString Page() const;
    /// The text field that was used last. Null while the window is hidden, or when the report cannot be
    /// changed.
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
    QWidget* MakeHeader();
    QWidget* MakeTexts();
    QLayout* MakeStatus();

    void UpdateDisplayedPatientData();
    void ArrangeTitle();
    void OrderKeys();
    void SwitchToModules();
    void RestoreSplitters();
    bool MakesWayFor(const TStudyInfo& study);
    void WaitForStoring();
    bool FindBaseObject();
    void AssignNewDCMObjectTimer();
    void LoadReport();
    void SetText(const ReportText& text);
    ReportText Text() const;
    bool IsStored() const;
    void ContentChanged();
    void KeepDraft();
    bool TakeDraft();
    void SetEditable(bool editable);
    void ShowState();

    void btnSaveCloseClick();
    void btnApproveClick();
    ReportFile::Order Order() const;
    void Store(bool approve);
    void Failed(const QString& reason, bool approve);
    void Stored(const QString& path, const ReportText& written, bool approve);
    void btnClipboardClick();
    void btnPrintClick();
    void ApplyFontSize(int size);

    IReportedStudy& m_host;
    TStudyInfo FStudyInfo;
    QString m_reason;         ///< reason given with the question that is open
    QString m_base;           ///< an object of the study, or the report that is written on; empty: none yet
    bool m_writesOn = false;  ///< m_base is a report that is changed
    ReportText m_stored;      ///< the text as it was saved last
    /// What the report's file held when it was last read. Another content at the next saving means that
    /// somebody else has changed the report.
    ReportText m_began;
    bool m_isDraft = false;  ///< the text comes from a session that ended before it was saved
    bool m_wasShown = false, m_isEditable = true, m_isStoring = false;

    QLabel *lbPatientName, *m_studyDate, *m_facts, *m_state;
    std::array<ReportEdit*, 3> m_texts{};  ///< memTec, memObservation, memConclusion
    ReportEdit* m_lastText;                ///< the text that had the focus last
    std::array<TFoldPanel*, 3> m_panels{};
    QBoxLayout* m_title;
    QLayout* m_status;
    QSplitter *m_body, *m_rows;
    ReportNames* m_names;
    TextModules* m_modules;
    QSpinBox* seFontSize;
    QCheckBox *chkComplete, *chkVerified;
    QPushButton *btnApprove, *btnSaveClose;
    QToolButton* btnPrint;
    QTimer *tmAssignNewDCMObject, *m_keepSoon;
};
