#pragma once

#include "ui/controls/TextEdit.h"

/// One of the report's texts.
class ReportEdit : public TTextEdit {
public:
    using TTextEdit::TTextEdit;

    /// In place of what is selected, or at the caret. It becomes words or sentences of its own: a blank parts
    /// it from those beside it where none stands yet. A locked text stays as it is.
    void InsertModule(QString module);

protected:
    bool event(QEvent* event) override;
    void dropEvent(QDropEvent* event) override;
};
