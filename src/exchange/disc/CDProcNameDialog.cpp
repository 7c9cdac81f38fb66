#include "exchange/disc/CDProcNameDialog.h"

#include <QLineEdit>
#include <QRegularExpression>
#include <QVBoxLayout>

#include "platform/OutsideNames.h"
#include "ui/DialogParts.h"

TCDProcNameDialog::TCDProcNameDialog(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Project");
    Edit1 = new QLineEdit;
    Edit1->setObjectName("Edit1");
    connect(Edit1, &QLineEdit::textEdited, this, &TCDProcNameDialog::Edit1Change);
    auto* content = new QVBoxLayout;
    content->addLayout(MakeField("Label1", "Give the project a name:", Edit1));
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("Button1", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    Button2 = buttons->AddMainButton("Button2", "Accept");
    Button2->setEnabled(false);
    connect(Button2, &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    setFixedWidth(440);
    UpdateLanguage();
}

QString TCDProcNameDialog::Name() const {
    return Edit1->text().trimmed();
}

// What no file system takes becomes "_" as it is typed.
void TCDProcNameDialog::Edit1Change() {
    static const QRegularExpression refused(R"(["*/:<>?\\|])");
    const int cursor = Edit1->cursorPosition();
    Edit1->setText(Edit1->text().replace(refused, "_"));
    Edit1->setCursorPosition(cursor);
    Button2->setEnabled(OutsideNames::isPlainName(Name()));
}
