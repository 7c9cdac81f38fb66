/*
 * Builds a small dialog with one field on the stack, runs it modally and returns what the field
 * holds. Cancel gives nullopt, whereas accepting an empty field gives an empty string, so callers
 * can tell the two apart. The text is returned as typed, without trimming.
 */
#include "ui/dialogs/TextQuery.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "ui/DialogParts.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"

std::optional<QString> AskText(QWidget* owner, const TextQuery& query) {
    TNyCustomForm dialog(owner);
    dialog.setObjectName("TextQuery");
    dialog.setWindowTitle(query.caption);
    auto* edit = new QLineEdit(query.value);
    edit->setObjectName("edText");
    edit->setMinimumWidth(420);
    // The first key typed replaces the suggested value.
    edit->selectAll();
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    if (!query.note.isEmpty()) content->addWidget(MakeLabel("note", query.note));
    content->addLayout(MakeField("", query.label, edit));
    auto* buttons = new TButtonRow;
    QObject::connect(buttons->AddButton("btnCancel", TNyLocalize::Localize("TextQueryCancel", "Cancel")),
                     &QPushButton::clicked, &dialog, &QDialog::reject);
    QObject::connect(buttons->AddMainButton("btnOK", TNyLocalize::Localize("TextQueryOK", "OK")),
                     &QPushButton::clicked, &dialog, &QDialog::accept);
    LayOutDialog(&dialog, content, buttons);
    edit->setFocus();
    // The text is copied out here, before the dialog and its field are destroyed on return.
    return dialog.ShowModal() == QDialog::Accepted ? std::optional(edit->text()) : std::nullopt;
}
