#pragma once

#include <QPlainTextEdit>

/// The text field of all windows: plain text of any length. What is pasted or dropped without a text in it
/// changes nothing; QPlainTextEdit itself ends the program then (Qt 6.4). "Undo" takes back word by word, not
/// all that was typed since the last click.
class TTextEdit : public QPlainTextEdit {
    Q_OBJECT
public:
    using QPlainTextEdit::QPlainTextEdit;

protected:
    bool event(QEvent* event) override;
    void insertFromMimeData(const QMimeData* source) override;
};
