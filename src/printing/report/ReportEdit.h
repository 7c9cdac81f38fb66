#pragma once

#include "ui/controls/TextEdit.h"

/// One of the report's texts.
class ReportEdit : public TTextEdit {
public:
    using TTextEdit::TTextEdit;

    /// Inserts a text module at the caret, or in place of the selected text. Blanks keep it apart from the
    /// words beside it. A locked text stays as it is.
    void InsertModule(QString module);

protected:
    bool event(QEvent* event) override;
    void dropEvent(QDropEvent* event) override;
};
