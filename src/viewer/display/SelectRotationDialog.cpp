/*
 * Takes a signed angle from a spin box and hands it out as a clockwise turn without a sign.
 */
#include "viewer/display/SelectRotationDialog.h"

#include <QHBoxLayout>
#include <QSpinBox>

#include "ui/DialogParts.h"

TSelectRotationDialog::TSelectRotationDialog(QWidget* AOwner) : TNyCustomForm(AOwner), m_angle(new QSpinBox) {
    setWindowTitle("Enter rotation angle");
    // One full turn either way. Degrees() relies on the lower limit, as it adds 360 only once.
    m_angle->setRange(-360, 360);
    m_angle->setSuffix("°");
    auto* content = new QHBoxLayout;
    content->setSpacing(12);
    content->addLayout(MakeField("Label1", "Enter the rotation angle in degrees:", m_angle));
    content->addWidget(MakeLabel("note", "clockwise; with a minus, the other way", "lbDirection"), 0,
                       Qt::AlignBottom);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("Button1", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("Button2", "Accept"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    m_angle->setFocus();
    m_angle->selectAll();  // so that typing replaces the number
    UpdateLanguage();
}

// A negative input is raised by a full turn: -90 gives 270 and -360 gives 0. Zero and positive
// values pass unchanged, so 360 stays 360.
int TSelectRotationDialog::Degrees() const {
    const int typed = m_angle->value();
    return typed < 0 ? typed + 360 : typed;
}
