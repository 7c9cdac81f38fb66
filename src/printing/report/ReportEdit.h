#pragma once

#include "ui/controls/TextEdit.h"

/// One of the report's texts.
class ReportEdit : public TTextEdit {
public:
    using TTextEdit::TTextEdit;

    /// Inserts a text module at the caret, or in place of the selected text. Blanks keep it apart from the
    /// words beside it. The cursor is in the text afterwards. A locked text stays as it is.
    void InsertModule(QString module);
    /// Brings the cursor into the text, which unfolds when it is folded away.
    void TakeCursor();

protected:
    bool event(QEvent* event) override;
    void dropEvent(QDropEvent* event) override;
};
