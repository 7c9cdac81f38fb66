/*
 * Declares a modal dialog around one text field; the class of its form is only named here, so
 * users need not include it.
 */
#pragma once

#include "ui/NyForm.h"

#include <memory>

namespace Ui {
class AnnotationQueryForm;
}

/// Asks for the text of an annotation.
class TAnnotationQueryForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TAnnotationQueryForm(QWidget* owner = nullptr);
    ~TAnnotationQueryForm() override;

    void SetText(const QString& text);
    QString Text() const;
    int ShowModal() override;

private:
    std::unique_ptr<Ui::AnnotationQueryForm> ui;
};
