#pragma once

#include "ui/NyForm.h"

class QTextEdit;

/// Shows the content of a finished disc, to read and to print. The page is white in every style.
class TMediumContentForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TMediumContentForm(QWidget* AOwner = nullptr);

    void PassCDContent(const QStringList& List, bool WithWeb);

private:
    void Button1Click();

    QTextEdit* m_content;
};
