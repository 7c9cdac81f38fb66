#include "browser/dialogs/FirstStartDialog.h"

#include <QComboBox>
#include <QLineEdit>
#include <QTcpServer>
#include <QVBoxLayout>

#include "browser/dialogs/AppearancePreview.h"
#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/InputFilters.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

TFirstStartDialog::TFirstStartDialog(QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint),
      edAET(new QLineEdit),
      edPort(new QLineEdit),
      cbLanguage(new QComboBox),
      m_error(MakeLabel("danger")) {
    setWindowTitle("Initial configuration");
    SetCloseOnEscape(false);
    const TServerSettings& server = *GetInfo()->GetServerSettings();
    edAET->setObjectName("edAET");
    edAET->setText(server.AETitle.isEmpty() ? "SERVER" : server.AETitle);
    edAET->setMaxLength(16);
    edAET->setMinimumWidth(260);
    FilterInput(edAET, TInputKind::DicomText);
    edPort->setObjectName("edPort");
    edPort->setText(server.ServerPort.isEmpty() ? "104" : server.ServerPort);
    FilterInput(edPort, TInputKind::Port);
    cbLanguage->setObjectName("cbLanguage");
    cbLanguage->setProperty("translated", false);
    cbLanguage->addItems(GetInfo()->LanguageFileList());
    cbLanguage->setCurrentIndex(cbLanguage->findText(GetInfo()->CurrentLanguage()));

    auto* fields = new QHBoxLayout;
    fields->setSpacing(16);
    fields->addLayout(MakeField("lbAET", "Server AE title", edAET), 3);
    fields->addLayout(MakeField("lbPort", "Server Port", edPort), 1);
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addWidget(MakeLabel("heading", "Application settings", "lbSettings"));
    content->addLayout(fields);
    content->addWidget(m_error);
    content->addLayout(MakeField("lbLanguage", "User interface language", cbLanguage));
    auto* buttons = new TButtonRow;
    QPushButton* accept = buttons->AddMainButton("btnAccept", "Accept");
    connect(accept, &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    m_error->hide();
    UpdateLanguage();
    accept->setFocus();
}

// Whether the server can work with this title and port; else the field shows what is wrong.
bool TFirstStartDialog::Check() {
    const auto complain = [this](QLineEdit* field, const QString& text) {
        m_error->show();
        ShowFieldError(field, m_error, text);
        return false;
    };
    Mark(edAET, "wrong", false);
    Mark(edPort, "wrong", false);
    if (edAET->text().trimmed().isEmpty())
        return complain(edAET, TNyLocalize::Localize("TitleMissing", "The server needs an AE title."));
    if (!edPort->hasAcceptableInput())
        return complain(edPort, TNyLocalize::Localize("PortMissing", "A port is a number from 1 to 65535."));
    QTcpServer probe;
    const bool isOwn = edPort->text() == GetInfo()->GetServerSettings()->ServerPort;
    if (!isOwn && !probe.listen(QHostAddress::AnyIPv4, edPort->text().toUShort()))
        return complain(edPort, TNyLocalize::Localize("PortNotFree", "This port cannot be used:") + " " +
                                    probe.errorString());
    return true;
}

void TFirstStartDialog::Store() {
    TServerSettings& server = *GetInfo()->GetServerSettings();
    const QString title = edAET->text().trimmed(), port = edPort->text();
    m_serverHasChanged = title != server.AETitle || port != server.ServerPort;
    server.AETitle = title;
    server.ServerPort = port;
    if (m_serverHasChanged) {
        server.UpdateAETitleAndPortOnServerConfig();
        server.ReadServerConfig();
        m_serverHasChanged = server.AETitle == title && server.ServerPort == port;
        if (!m_serverHasChanged)
            ShowMessage(this, {.text = TNyLocalize::Localize(
                                   "ServerNotSaved", "Title and port of the server could not be saved."),
                               .type = QMessageBox::Warning});
    }
    AppearancePreview language;
    language.ShowLanguage(cbLanguage->currentText());
    language.Keep();
    TConfig::GetInstance()->WriteIni();
}

void TFirstStartDialog::done(int result) {
    if (result == Accepted) {
        if (!Check()) return;
        Store();
    }
    TNyCustomForm::done(result);
}
