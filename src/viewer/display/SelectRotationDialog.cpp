#include "viewer/display/SelectRotationDialog.h"

#include <QHBoxLayout>
#include <QSpinBox>

#include "ui/DialogParts.h"

TSelectRotationDialog::TSelectRotationDialog(QWidget* AOwner)
    : TNyCustomForm(AOwner), SpinEdit1(new QSpinBox) {
    setWindowTitle("Enter rotation angle");
    SpinEdit1->setRange(-360, 360);
    SpinEdit1->setSuffix("°");
    auto* content = new QHBoxLayout;
    content->setSpacing(12);
    content->addLayout(MakeField("Label1", "Enter the rotation angle in degrees:", SpinEdit1));
    content->addWidget(MakeLabel("note", "clockwise; with a minus, the other way", "lbDirection"), 0,
                       Qt::AlignBottom);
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
