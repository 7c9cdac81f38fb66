#include "printing/report/ReportEdit.h"

#include <QDropEvent>
#include <QMimeData>

#include "ui/controls/FoldPanel.h"

void ReportEdit::InsertModule(QString module) {
    const auto ends = [](QChar c) { return c.isLetterOrNumber() || QStringLiteral(".,;:!?)%").contains(c); };
    const auto begins = [](QChar c) { return c.isLetterOrNumber() || c == '('; };
    if (module.isEmpty() || isReadOnly()) return;
    const QTextCursor caret = textCursor();
    const auto letter = [&](int position) { return document()->characterAt(position); };
    if (ends(letter(caret.selectionStart() - 1)) && begins(module.front())) module.prepend(' ');
    if (ends(module.back()) && begins(letter(caret.selectionEnd()))) module.append(' ');
    document()->setModified(false);  // otherwise "Undo" would also take back what was typed before
    insertPlainText(module);
}

// Unfolds the text when a typed key reaches it while it is folded away. The viewer passes such keys on to the
// report.
bool ReportEdit::event(QEvent* event) {
    const bool isTyped = event->type() == QEvent::KeyPress || event->type() == QEvent::InputMethod;
    for (QWidget* part = this; isTyped && part && !isVisible(); part = part->parentWidget())
        if (auto* panel = qobject_cast<TFoldPanel*>(part)) panel->Expand();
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
    setFocus();
}
