#pragma once

#include "database/StudyInfo.h"
#include "exchange/mail/MailRun.h"
#include "ui/NyForm.h"

class TTextEdit;
class QComboBox;
class QLabel;
class QLineEdit;
class QProgressBar;
class QPushButton;
class QRadioButton;
class QSpinBox;
class TAddrManagerForm;

/// Asks for recipients, text and form of a mail, and sends studies with it.
///
///     form.SetStudies(ticked);
///     form.ShowModal();
class TSendMailForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TSendMailForm(QWidget* AOwner = nullptr);
    ~TSendMailForm() override;

    /// Sets the studies: ticked rows of the study list, from any source. The window names their patients.
    void SetStudies(const TArrStudyInfo& studies);
    TAddrManagerForm* AddrManagerForm();  ///< made on first use

    void UpdateLanguage() override;
    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    QLayout* MakeLetter();
    QLayout* MakeOptions();
    QWidget* MakeStatus();
    void UpdateAttachmentInfo();
    void FillAddressCombo();
    bool CheckRecipients();
    bool CheckSender();
    bool ConfirmUnprotected();

    void SendButtonClick();
    void MailOptionsClick();
    void SetupMailServerClick();
    void AddressBookClick();
    void ShowProgress(MailRun::Step step, int percent);
    void ShowStatus(const QString& text, const QString& reason = {});
    void MailingEnded(const MailResult& result, const QString& problem);
    void EndMailing();

    QComboBox* m_recipients;
    QLineEdit* m_subject;
    TTextEdit* m_text;
    QRadioButton *m_dicom, *m_pictures, *m_systemClient, *m_ownClient;
    QLabel* m_whose;  ///< names the patients whose images are sent
    QLabel *m_encryption, *m_compression, *m_pseudonyms;
    QSpinBox* m_sizeLimit;
    QLabel *lStatus, *m_reason;
    QProgressBar* SendProgress;
    QPushButton *m_send, *m_cancel;
    QStringList Messages;

    TAddrManagerForm* FAddrManagerForm = nullptr;
    TArrStudyInfo m_studies;
    std::shared_ptr<Pseudonyms> FAnonDataList;  ///< kept as long as the window is open
    MailRun* m_run = nullptr;
};
