#pragma once

#include "ui/NyForm.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class QTabWidget;

/// Edits mailbox and outgoing server in the mail settings. Nothing is stored before "Accept".
class TMailServerDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TMailServerDialog(QWidget* AOwner = nullptr);

    // Choose the page that is shown first
    void SelectPOP3Settings();
    void SelectOwnAddress();  ///< with the focus in the field of the user's address
    void SelectSMTPSettings();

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
