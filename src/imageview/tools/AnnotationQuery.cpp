/*
 * Builds a small dialog with one text field, whose two buttons end it as accepted or rejected; the
 * text is read afterwards with Text().
 */
#include "imageview/tools/AnnotationQuery.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "ui/DialogParts.h"

TAnnotationQueryForm::TAnnotationQueryForm(QWidget* owner) : TNyCustomForm(owner), edText(new QLineEdit) {
    setWindowTitle(QStringLiteral("Annotation"));
    edText->setMinimumWidth(320);
    auto* content = new QVBoxLayout;
    content->addLayout(MakeField(QStringLiteral("lbPrompt"), QStringLiteral("Enter annotation:"), edText));
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton(QStringLiteral("btnCancel"), QStringLiteral("Cancel")), &QPushButton::clicked,
            this, &QDialog::reject);
    connect(buttons->AddMainButton(QStringLiteral("btnAccept"), QStringLiteral("Accept")),
            &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
}

void TAnnotationQueryForm::SetText(const QString& text) {
    edText->setText(text);
}

// A text of blanks alone comes back empty, which the tools treat like a cancelled dialog.
QString TAnnotationQueryForm::Text() const {
    return edText->text().trimmed();
}

// Selecting everything before the dialog runs lets typing replace the preset text at once.
int TAnnotationQueryForm::ShowModal() {
    edText->setFocus();
    edText->selectAll();
    return TNyCustomForm::ShowModal();
}
