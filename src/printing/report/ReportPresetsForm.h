#pragma once

#include "ui/NyForm.h"

class TTextEdit;
class QLineEdit;

/// Asks for name and text of a text module.
class TReportPresetsForm : public TNyCustomForm {
    Q_OBJECT
public:
    TReportPresetsForm(const QString& caption, const QString& name, const QString& text, bool isNew,
                       QWidget* AOwner = nullptr);

    QString NodeName() const;
    QString Text() const;

private:
    QLineEdit* m_name;
    TTextEdit* m_text;
};
