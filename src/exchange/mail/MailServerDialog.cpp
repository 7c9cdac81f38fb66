#include "exchange/mail/MailServerDialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QTabWidget>

#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/InputFilters.h"

namespace {

constexpr int portWidth = 72, spacing = 12;

QLineEdit* makeEdit(const char* name, QLineEdit::EchoMode mode = QLineEdit::Normal) {
    auto* edit = new QLineEdit;
    edit->setObjectName(name);
    edit->setEchoMode(mode);
    return edit;
}

QCheckBox* makeBox(const char* name) {
    auto* box = new QCheckBox("Use SSL/TLS");
    box->setObjectName(name);
    return box;
}

QLayout* side(QLayout* left, QLayout* right) {
    auto* row = new QHBoxLayout;
    row->setSpacing(spacing);
    row->addLayout(left, 1);
    row->addLayout(right, right->itemAt(1)->widget()->maximumWidth() == portWidth ? 0 : 1);
    return row;
}

}  // namespace

TMailServerDialog::TMailServerDialog(QWidget* AOwner) : TNyCustomForm(AOwner), m_pages(new QTabWidget) {
    setWindowTitle("Mail server");
    m_pages->addTab(MakePop3Page(), "POP3 settings");
    m_pages->addTab(MakeSmtpPage(), "SMTP settings");
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("Button1", "Accept"), &QPushButton::clicked, this,
            &TMailServerDialog::AcceptClick);
    LayOutDialog(this, m_pages, buttons);
    resize(440, sizeHint().height());
    UpdateLanguage();
    LoadSettings();
}

QWidget* TMailServerDialog::MakePop3Page() {
    edPOPServer = makeEdit("edPOPServer");
    edPOPPort = makeEdit("edPOPPort");
    edPOPPort->setFixedWidth(portWidth);
    FilterInput(edPOPPort, TInputKind::Port);
    edPOP3Account = makeEdit("edPOP3Account");
    edPOPPassword = makeEdit("edPOPPassword", QLineEdit::Password);
    edPOP3Mail = makeEdit("edPOP3Mail");
    chUseSSLTLSPOP3 = makeBox("chUseSSLTLSPOP3");

    auto* content = new QVBoxLayout;
    content->setSpacing(spacing);
    content->addLayout(side(MakeField("lbPOPServer", "&Incoming Mail Server (POP)", edPOPServer),
                            MakeField("lbPOPPort", "&Port", edPOPPort)));
    content->addLayout(side(MakeField("lbPOP3Account", "&Account", edPOP3Account),
                            MakeField("lbPOPPassword", "Pass&word", edPOPPassword)));
    content->addLayout(MakeField("lbPOP3Mail", "&Your email", edPOP3Mail));
    content->addWidget(chUseSSLTLSPOP3);
    content->addStretch();
    return MakePage("tsPop3", content);
}

QWidget* TMailServerDialog::MakeSmtpPage() {
    edSMTPServer = makeEdit("edSMTPServer");
    edSMTPPort = makeEdit("edSMTPPort");
    edSMTPPort->setFixedWidth(portWidth);
    FilterInput(edSMTPPort, TInputKind::Port);
    cboAuthType = new QComboBox;
    cboAuthType->setObjectName("cboAuthType");
    for (const char* type : {"None", "Simple Login"}) cboAuthType->addItem(type, QString(type));
    connect(cboAuthType, &QComboBox::currentIndexChanged, this, &TMailServerDialog::cboAuthTypeChange);
    edSMTPAccount = makeEdit("edSMTPAccount");
    edSMTPPassword = makeEdit("edSMTPPassword", QLineEdit::Password);
    chUseSSLTLSSMTP = makeBox("chUseSSLTLSSMTP");

    auto* content = new QVBoxLayout;
    content->setSpacing(spacing);
    content->addLayout(side(MakeField("lbSMTPServer", "&Outgoing Mail Server (SMTP)", edSMTPServer),
                            MakeField("lbSMTPPort", "Po&rt", edSMTPPort)));
    content->addLayout(MakeField("lbAuthType", "&Type:", cboAuthType));
    content->addLayout(side(MakeField("lbSMTPAccount", "&Account", edSMTPAccount),
                            MakeField("lbSMTPPassword", "Pass&word", edSMTPPassword)));
    content->addWidget(chUseSSLTLSSMTP);
    content->addStretch();
    return MakePage("tsSmtp", content);
}

void TMailServerDialog::SelectPOP3Settings() {
    m_pages->setCurrentIndex(0);
    edPOPServer->setFocus();
}

void TMailServerDialog::SelectOwnAddress() {
    SelectPOP3Settings();
    edPOP3Mail->setFocus();
    edPOP3Mail->selectAll();
}

void TMailServerDialog::SelectSMTPSettings() {
    m_pages->setCurrentIndex(1);
    edSMTPServer->setFocus();
}

void TMailServerDialog::LoadSettings() {
    const TMailSettings& settings = *GetInfo()->GetMailSettings();
    edPOPServer->setText(settings.POP3.ServerName);
    edPOPPort->setText(settings.POP3.ServerPort);
    edPOP3Account->setText(settings.POP3.Account);
    edPOPPassword->setText(settings.POP3.Password);
    edPOP3Mail->setText(settings.POP3.EMail);
    chUseSSLTLSPOP3->setChecked(settings.POP3.UseSSLTLS);
    edSMTPServer->setText(settings.SMTP.ServerName);
    edSMTPPort->setText(settings.SMTP.ServerPort);
    // Older settings files have other words for a login.
    cboAuthType->setCurrentIndex(settings.SMTP.LoginType == "None" ? 0 : 1);
    cboAuthTypeChange();
    edSMTPAccount->setText(settings.SMTP.Account);
    edSMTPPassword->setText(settings.SMTP.Password);
    chUseSSLTLSSMTP->setChecked(settings.SMTP.UseSSLTLS);
}

void TMailServerDialog::cboAuthTypeChange() {
    const TSMTPSettings& settings = GetInfo()->GetMailSettings()->SMTP;
    const bool logsIn = cboAuthType->currentIndex() == 1;
    for (QLineEdit* edit : {edSMTPAccount, edSMTPPassword}) edit->setEnabled(logsIn);
    edSMTPAccount->setText(logsIn ? settings.Account : QString());
    edSMTPPassword->setText(logsIn ? settings.Password : QString());
}

void TMailServerDialog::AcceptClick() {
    TMailSettings& settings = *GetInfo()->GetMailSettings();
    settings.POP3 = {.Account = edPOP3Account->text(),
                     .EMail = edPOP3Mail->text(),
                     .Password = edPOPPassword->text(),
                     .ServerName = edPOPServer->text(),
                     .ServerPort = edPOPPort->text(),
                     .UseSSLTLS = chUseSSLTLSPOP3->isChecked()};
    settings.SMTP = {.Account = edSMTPAccount->text(),
                     .LoginType = cboAuthType->currentData().toString(),
                     .Password = edSMTPPassword->text(),
                     .ServerName = edSMTPServer->text(),
                     .ServerPort = edSMTPPort->text(),
                     .UseSSLTLS = chUseSSLTLSSMTP->isChecked()};
    TConfig::GetInstance()->WriteIni();
    accept();
}
