/*
 * Runs a modal password prompt whose title, field label and error line come from one translated
 * list. A caller picks the purpose through a caption setter, then calls ShowModal() and reads
 * Password(). UserAccessIsGranted() builds on the same steps for the administrator: it repeats
 * ShowModal() and remembers success in a variable shared by all instances.
 */
#include "ui/dialogs/EnterPwdDialog.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"

namespace {
bool accessGranted = false;  // holds until the program ends
}

TEnterPwdDialog::TEnterPwdDialog(QWidget* AOwner) : TNyCustomForm(AOwner), edPassword(new QLineEdit) {
    edPassword->setObjectName("edPassword");
    edPassword->setEchoMode(QLineEdit::Password);
    edPassword->setMinimumWidth(320);
    m_prompt = MakeLabel("field");
    m_prompt->setBuddy(edPassword);
    m_wrong = MakeLabel("danger");
    auto* content = new QVBoxLayout;
    content->setSpacing(4);
    content->addWidget(m_prompt);
    content->addWidget(edPassword);
    content->addWidget(m_wrong);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("Button2", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("Button1", "OK"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
    m_wrong->hide();
}

void TEnterPwdDialog::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    // The order must match the enum Line, whose values index this list.
    Localize = LocalizeLines(objectName(), "Localize",
                             {"ZIP archive password", "File encryption",
                              "Please enter password:", "Wrong password!", "Administration Login"});
    // Applies the title chosen last again, so a change of language keeps the dialog's purpose.
    SetCaptions(m_caption);
}

void TEnterPwdDialog::SetCaptions(Line caption) {
    m_caption = caption;
    setWindowTitle(Localize[caption]);
    m_prompt->setText(Localize[Prompt]);
    m_wrong->setText(Localize[Wrong]);
    edPassword->setAccessibleName(Localize[Prompt]);
}

void TEnterPwdDialog::SetAdminPasswordCaption() {
    SetCaptions(AdminCaption);
}

void TEnterPwdDialog::SetEncryptionCaption() {
    SetCaptions(EncryptionCaption);
}

void TEnterPwdDialog::SetZIPPasswordCaption() {
    SetCaptions(ZipCaption);
}

QString TEnterPwdDialog::Password() const {
    return edPassword->text();
}

int TEnterPwdDialog::ShowModal() {
    m_wrong->setVisible(ShowPasswordIsWrong);
    Mark(edPassword, "wrong", ShowPasswordIsWrong);
    edPassword->clear();
    edPassword->setFocus();
    const int result = TNyCustomForm::ShowModal();
    // Cleared only after the dialog has closed, so that the mark lasts for one showing.
    ShowPasswordIsWrong = false;
    if (result != Accepted) edPassword->clear();
    return result;
}

bool TEnterPwdDialog::UserAccessIsGranted(const TNyCustomForm* Sender) {
    const QString password = GetInfo()->GetCustomSettings()->AdminPassword;
    if (password.isEmpty() || accessGranted) return true;
    SetAdminPasswordCaption();
    // Comes before centring, which depends on the size.
    adjustSize();
    if (Sender) CenterInRect(Sender->GetAbsoluteClientRect());
    while (ShowModal() == Accepted) {
        accessGranted = Password() == password;
        // Done for a right and a wrong entry alike, so that Password() does not return the
        // administrator's password afterwards.
        edPassword->clear();
        if (accessGranted) return true;
        SetShowPasswordIsWrong();
    }
    return false;
}
