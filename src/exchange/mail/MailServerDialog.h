#pragma once

#include "ui/NyForm.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class QTabWidget;

/// Mailbox and outgoing server of the mail settings. What was typed counts from "Accept" on.
class TMailServerDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TMailServerDialog(QWidget* AOwner = nullptr);

    // The page to begin with
    void SelectPOP3Settings();
    void SelectOwnAddress();  ///< the page with it, and its field
    void SelectSMTPSettings();

protected:
    void showEvent(QShowEvent* event) override;

private:
    QWidget* MakePop3Page();
    QWidget* MakeSmtpPage();
    void LoadSettings();
    void cboAuthTypeChange();
    void AcceptClick();

    QTabWidget* m_pages;
    QLineEdit *edPOPServer, *edPOPPort, *edPOP3Account, *edPOPPassword, *edPOP3Mail;
    QCheckBox* chUseSSLTLSPOP3;
    QLineEdit *edSMTPServer, *edSMTPPort, *edSMTPAccount, *edSMTPPassword;
    QComboBox* cboAuthType;
    QCheckBox* chUseSSLTLSSMTP;
};
