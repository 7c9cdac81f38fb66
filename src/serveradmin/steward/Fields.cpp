/*
 * Makes number fields and lists ignore the wheel until they have the focus, and ties text fields
 * to a pattern that each entry must fit.
 */
#include "serveradmin/steward/Fields.h"

#include <QApplication>
#include <QRegularExpressionValidator>
#include <QWheelEvent>

#include "ui/InputFilters.h"

namespace {

void accept(QLineEdit* edit, const char* pattern) {
    edit->setValidator(new QRegularExpressionValidator(QRegularExpression(pattern), edit));
    PasteWhatFits(edit);
    QObject::connect(edit, &QLineEdit::inputRejected, edit, &QApplication::beep);
}

}  // namespace

CNumberEdit::CNumberEdit(QWidget* parent) : QSpinBox(parent) {
    // Replaces the default WheelFocus, with which the wheel alone would give the field the focus
    // that wheelEvent asks for.
    setFocusPolicy(Qt::StrongFocus);
}

void CNumberEdit::wheelEvent(QWheelEvent* event) {
    if (hasFocus())
        QSpinBox::wheelEvent(event);
    else
        event->ignore();
}

CListBox::CListBox(QWidget* parent) : QComboBox(parent) {
    setFocusPolicy(Qt::StrongFocus);
}

void CListBox::wheelEvent(QWheelEvent* event) {
    if (hasFocus())
        QComboBox::wheelEvent(event);
    else
        event->ignore();
}

void AcceptAETitle(QLineEdit* edit) {
    // Two ranges, from the space to "[" and from "]" to "~", leave out only the backslash between
    // them.
    accept(edit, "[ -\\[\\]-~]{0,16}");
}

void AcceptHost(QLineEdit* edit) {
    accept(edit, "[A-Za-z0-9._-]{0,260}");
}
