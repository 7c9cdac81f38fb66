/*
 * Builds the small dialog that asks for the administration password. OK leads to accept, which has
 * the model check the typed text against the digest, and the dialog closes as accepted only when
 * they match. Cancel goes straight to reject.
 */
#include "serveradmin/steward/PasswordDlg.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/steward/CaptionTable.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"

CPasswordDlg::CPasswordDlg(const CCaptionTable& captions, const std::string& digest, QWidget* AOwner)
    : TNyCustomForm(AOwner), m_captions(captions), m_digest(digest), m_password(new QLineEdit) {
    setObjectName("PasswordDlg");
    setWindowTitle(captions.GetCaption(9101));
    m_password->setObjectName("password");
    m_password->setEchoMode(QLineEdit::Password);
    m_password->setMinimumWidth(320);
    auto* content = new QVBoxLayout;
    content->addLayout(MakeField({}, captions.GetCaption(9102), m_password));
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", captions.GetCaption(9104)), &QPushButton::clicked, this,
            &QDialog::reject);
    connect(buttons->AddMainButton("btnOK", captions.GetCaption(9103)), &QPushButton::clicked, this,
            &CPasswordDlg::accept);
    LayOutDialog(this, content, buttons);
}

// Replaces the base method, so OK cannot close the dialog unchecked. After a wrong password the
// window stays open and the field gets the focus again, so the user can try as often as needed.
void CPasswordDlg::accept() {
    if (DcmConfiguration::CheckPassword(m_digest, m_password->text().toStdString()))
        return TNyCustomForm::accept();
    ShowMessage(this, {.text = m_captions.GetCaption(9105), .type = QMessageBox::Critical});
    m_password->setFocus();
}
