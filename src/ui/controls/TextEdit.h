#pragma once

#include <QPlainTextEdit>

/// The text field of all windows: plain text of any length. Ignores pasted and dropped data without a text,
/// at which QPlainTextEdit itself crashes (Qt 6.4). "Undo" takes back word by word, not all that was typed
/// since the last click.
class TTextEdit : public QPlainTextEdit {
    Q_OBJECT
public:
    using QPlainTextEdit::QPlainTextEdit;

protected:
    bool event(QEvent* event) override;
    void insertFromMimeData(const QMimeData* source) override;
};
