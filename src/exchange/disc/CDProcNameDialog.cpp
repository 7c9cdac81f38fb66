/*
 * Lets the user type a folder name, corrects it at each edit, and enables the accepting button
 * while the trimmed name passes OutsideNames::isPlainName().
 */
#include "exchange/disc/CDProcNameDialog.h"

#include <QLineEdit>
#include <QRegularExpression>
#include <QVBoxLayout>

#include "platform/OutsideNames.h"
#include "ui/DialogParts.h"

TCDProcNameDialog::TCDProcNameDialog(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Project");
    m_name = new QLineEdit;
    m_name->setObjectName("Edit1");
    // textEdited comes from the user's input alone. With textChanged the setText() in the slot
    // would call the slot again.
    connect(m_name, &QLineEdit::textEdited, this, &TCDProcNameDialog::Edit1Change);
    auto* content = new QVBoxLayout;
    content->addLayout(MakeField("Label1", "Give the project a name:", m_name));
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("Button1", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    m_accept = buttons->AddMainButton("Button2", "Accept");
    m_accept->setEnabled(false);
    connect(m_accept, &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    setFixedWidth(440);
    UpdateLanguage();
}

QString TCDProcNameDialog::Name() const {
    return m_name->text().trimmed();
}

// Characters that file systems refuse become "_" as they are typed.
void TCDProcNameDialog::Edit1Change() {
    static const QRegularExpression refused(R"(["*/:<>?\\|])");
    // setText() moves the cursor to the end. One character replaces one character, so the old
    // position still fits.
    const int cursor = m_name->cursorPosition();
    m_name->setText(m_name->text().replace(refused, "_"));
    m_name->setCursorPosition(cursor);
    m_accept->setEnabled(OutsideNames::isPlainName(Name()));
}
