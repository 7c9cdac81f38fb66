#include "ui/controls/TextEdit.h"

#include <QKeyEvent>
#include <QMimeData>

void TTextEdit::insertFromMimeData(const QMimeData* source) {
    if (!source || !source->hasText()) return;
    document()->setModified(false);  // begins a step of "Undo", see event()
    QPlainTextEdit::insertFromMimeData(source);
}

// Each typed blank begins a new step of "Undo". Qt adds typing to the present step only while the document
// counts as changed.
bool TTextEdit::event(QEvent* event) {
    QString typed;
    if (event->type() == QEvent::KeyPress) typed = static_cast<QKeyEvent*>(event)->text();
    if (event->type() == QEvent::InputMethod) typed = static_cast<QInputMethodEvent*>(event)->commitString();
    if (typed.contains(' ')) document()->setModified(false);
    return QPlainTextEdit::event(event);
}
