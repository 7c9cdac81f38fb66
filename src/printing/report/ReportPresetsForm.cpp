#include "printing/report/ReportPresetsForm.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "ui/DialogParts.h"
#include "ui/controls/TextEdit.h"

TReportPresetsForm::TReportPresetsForm(const QString& caption, const QString& name, const QString& text,
                                       bool isNew, QWidget* AOwner)
    : TNyCustomForm(AOwner), m_name(new QLineEdit(name)), m_text(new TTextEdit(text)) {
    m_text->setTabChangesFocus(true);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addLayout(MakeField("lbNodeName", "Node name", m_name));
    content->addLayout(MakeField("lbText", "Text", m_text), 1);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("btnAccept", "Accept"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    setMinimumSize(500, 400);
    resize(650, 420);
    UpdateLanguage();
    setWindowTitle(caption);
    if (isNew) {
        m_name->selectAll();
        m_name->setFocus();
    } else {
        m_text->moveCursor(QTextCursor::End);
        m_text->setFocus();
    }
}

QString TReportPresetsForm::NodeName() const {
    return m_name->text().trimmed();
}

QString TReportPresetsForm::Text() const {
    return m_text->toPlainText();
}
