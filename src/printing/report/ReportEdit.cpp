#include "printing/report/ReportEdit.h"

#include <QDropEvent>
#include <QMimeData>

#include "ui/controls/FoldPanel.h"

void ReportEdit::InsertModule(QString module) {
    const auto ends = [](QChar c) { return c.isLetterOrNumber() || QStringLiteral(".,;:!?)%").contains(c); };
    const auto begins = [](QChar c) { return c.isLetterOrNumber() || c == '('; };
    if (isReadOnly()) return;
    TakeCursor();
    if (module.isEmpty()) return;
    const QTextCursor caret = textCursor();
    const auto letter = [&](int position) { return document()->characterAt(position); };
    if (ends(letter(caret.selectionStart() - 1)) && begins(module.front())) module.prepend(' ');
    if (ends(module.back()) && begins(letter(caret.selectionEnd()))) module.append(' ');
    document()->setModified(false);  // otherwise "Undo" would also take back what was typed before
    insertPlainText(module);
}

void ReportEdit::TakeCursor() {
    for (QWidget* part = this; part && !isVisible(); part = part->parentWidget())
        if (auto* panel = qobject_cast<TFoldPanel*>(part)) panel->Expand();
    setFocus();
}

// A typed key can reach the text while it is folded away, since the viewer passes keys on to the report.
bool ReportEdit::event(QEvent* event) {
    const bool isTyped = event->type() == QEvent::KeyPress || event->type() == QEvent::InputMethod;
    if (isTyped && !isVisible()) TakeCursor();
    return TTextEdit::event(event);
}

// Inserts a dropped module at the caret, wherever the mouse is.
void ReportEdit::dropEvent(QDropEvent* event) {
    if (isReadOnly()) return;
    InsertModule(event->mimeData()->text());
    event->acceptProposedAction();
    // The base class gets a drop without a text, which only ends its own drag state.
    QMimeData nothing;
    QDropEvent end(event->position(), event->possibleActions(), &nothing, event->buttons(),
                   event->modifiers());
    TTextEdit::dropEvent(&end);
}
