/*
 * Runs the dialog that asks for an annotation's text; SetText fills the field before ShowModal,
 * and Text reads it afterwards.
 */
#include "imageview/AnnotationQuery.h"

#include "ui_AnnotationQuery.h"

TAnnotationQueryForm::TAnnotationQueryForm(QWidget* owner)
    : TNyCustomForm(owner), ui(std::make_unique<Ui::AnnotationQueryForm>()) {
    ui->setupUi(this);
    connect(ui->btnAccept, &QPushButton::clicked, this, &QDialog::accept);
    connect(ui->btnCancel, &QPushButton::clicked, this, &QDialog::reject);
    UpdateLanguage();
}

// Defined here because unique_ptr needs the complete Ui class to delete it.
TAnnotationQueryForm::~TAnnotationQueryForm() = default;

void TAnnotationQueryForm::SetText(const QString& text) {
    ui->edText->setText(text);
}

QString TAnnotationQueryForm::Text() const {
    return ui->edText->text().trimmed();
}

int TAnnotationQueryForm::ShowModal() {
    ui->edText->setFocus();
    // Typing replaces the old text at once.
    ui->edText->selectAll();
    return TNyCustomForm::ShowModal();
}
