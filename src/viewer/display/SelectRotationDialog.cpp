#include "viewer/display/SelectRotationDialog.h"

#include <QSpinBox>
#include <QVBoxLayout>

#include "ui/DialogParts.h"

TSelectRotationDialog::TSelectRotationDialog(QWidget* AOwner)
    : TNyCustomForm(AOwner), SpinEdit1(new QSpinBox) {
    setWindowTitle("Enter rotation angle");
    SpinEdit1->setRange(-360, 360);
    auto* content = new QVBoxLayout;
    content->addLayout(MakeField("Label1", "Enter the rotation angle in degrees:", SpinEdit1));
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("Button1", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("Button2", "Accept"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    SpinEdit1->setFocus();
    SpinEdit1->selectAll();  // one types and presses Enter
    UpdateLanguage();
}

int TSelectRotationDialog::Degrees() const {
    const int typed = SpinEdit1->value();
    return typed < 0 ? typed + 360 : typed;
}
