#include "ui/controls/TextEdit.h"

#include <QMimeData>

void TTextEdit::insertFromMimeData(const QMimeData* source) {
    if (source && source->hasText()) QPlainTextEdit::insertFromMimeData(source);
}
