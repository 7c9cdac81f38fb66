#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>

// Fields that Steward's pages and dialogs share. The wheel scrolls the page. It changes a number or list
// under the mouse only when somebody has clicked it.

class CNumberEdit : public QSpinBox {
    Q_OBJECT
public:
    explicit CNumberEdit(QWidget* parent = nullptr);

protected:
    void wheelEvent(QWheelEvent* event) override;
};

class CListBox : public QComboBox {
    Q_OBJECT
public:
    explicit CListBox(QWidget* parent = nullptr);

protected:
    void wheelEvent(QWheelEvent* event) override;
};

/// Lets a field take up to 16 characters of ASCII, without "\" and control characters. Anything else is
/// refused with a beep.
void AcceptAETitle(QLineEdit* edit);
/// Lets a field take only the name or address of a computer.
void AcceptHost(QLineEdit* edit);
