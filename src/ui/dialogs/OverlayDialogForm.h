#pragma once

#include "ui/NyForm.h"

class QComboBox;
class QSpinBox;

/// Asks for a text that becomes part of a picture, and its size. Texts that are used again and again are kept
/// in a list.
class TOverlayDialogForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TOverlayDialogForm(QWidget* AOwner = nullptr);

    QString Text() const;
    int FontSize() const;  ///< in percent of the picture's width

    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    void PlusBtn1Click();
    void MinusBtn1Click();

    QComboBox* cbAnnotation;
    QSpinBox* seFontSize;
};
