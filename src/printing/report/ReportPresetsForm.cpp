/*
 * Edits name and text of a module in one dialog that ends with accept or reject. The constructor
 * does the work: it builds the fields, sets the order of the Tab key and puts the cursor where
 * typing most likely begins. NodeName and Text read the fields directly, so they need the dialog
 * to exist still.
 */
#include "printing/report/ReportPresetsForm.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "ui/DialogParts.h"
#include "ui/controls/TextEdit.h"

TReportPresetsForm::TReportPresetsForm(const QString& caption, const QString& name, const QString& text,
                                       bool isNew, QWidget* AOwner)
    : TNyCustomForm(AOwner), m_name(new QLineEdit(name)), m_text(new TTextEdit(text)) {
    // Without this Tab would write a tab into the text and never reach the button.
    m_text->setTabChangesFocus(true);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addLayout(MakeField("lbNodeName", "Node name", m_name));
    content->addLayout(MakeField("lbText", "Text", m_text), 1);
    auto* buttons = new TButtonRow;
    QPushButton *cancel = buttons->AddButton("btnCancel", "Cancel"),
                *accept = buttons->AddMainButton("btnAccept", "Accept");
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(accept, &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    setTabOrder(m_text, accept);  // Tab and Enter after the text accept it
    setTabOrder(accept, cancel);
    setMinimumSize(500, 400);
    resize(650, 420);
    UpdateLanguage();
    // Set after UpdateLanguage, so that the caller's caption has the last word.
    setWindowTitle(caption);
    if (isNew) {
        m_name->selectAll();
        m_name->setFocus();
    } else {
        m_text->moveCursor(QTextCursor::End);
        if (text == name) m_text->selectAll();  // a new module, whose text is still to be written
        m_text->setFocus();
    }
}

QString TReportPresetsForm::NodeName() const {
    // Can be empty, as nothing here insists on a name.
    return m_name->text().trimmed();
}

QString TReportPresetsForm::Text() const {
    return m_text->toPlainText();
}
