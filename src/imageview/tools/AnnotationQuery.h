#pragma once

#include "ui/NyForm.h"

class QLineEdit;

/// Asks for the text of an annotation.
class TAnnotationQueryForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TAnnotationQueryForm(QWidget* owner = nullptr);

    void SetText(const QString& text);
    QString Text() const;  ///< without blanks at its ends

    int ShowModal() override;

private:
    QLineEdit* edText;
};
