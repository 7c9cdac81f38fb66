#include "printing/report/ReportPresetsForm.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "ui/DialogParts.h"
#include "ui/controls/TextEdit.h"

TReportPresetsForm::TReportPresetsForm(const QString& caption, const QString& name, const QString& text,
                                       bool isNew, QWidget* AOwner)
    : TNyCustomForm(AOwner), Edit1(new QLineEdit(name)), RichEdit1(new TTextEdit(text)) {
    RichEdit1->setTabChangesFocus(true);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addLayout(MakeField("lbNodeName", "Node name", Edit1));
    content->addLayout(MakeField("lbText", "Text", RichEdit1), 1);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("btnAccept", "Accept"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    setMinimumSize(500, 400);
    resize(650, 420);
    UpdateLanguage();
    setWindowTitle(caption);
    if (isNew) {
        Edit1->selectAll();
        Edit1->setFocus();
    } else {
        RichEdit1->moveCursor(QTextCursor::End);
        RichEdit1->setFocus();
    }
}

QString TReportPresetsForm::NodeName() const {
    return Edit1->text().trimmed();
}

QString TReportPresetsForm::Text() const {
    return RichEdit1->toPlainText();
}
