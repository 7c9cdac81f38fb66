/*
 * Takes a date as typed text or from a popup calendar and rewrites it in the local form once
 * editing ends. Each change of the text clears the "wrong" mark and the memory that the date was
 * set as today; Settle and SetDate therefore set their flags after setText. A second flag,
 * m_selectsAtClick, lets the first click select the whole text.
 */
#include "ui/controls/DateField.h"

#include <QAction>
#include <QCalendarWidget>
#include <QFrame>
#include <QKeyEvent>
#include <QVBoxLayout>

#include "core/Dates.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/language/Language.h"

TDateField::TDateField(QWidget* parent) : QLineEdit(parent) {
    const QAction* calendar = addAction(NyIcon("chevron-down"), QLineEdit::TrailingPosition);
    connect(calendar, &QAction::triggered, this, &TDateField::ShowCalendar);
    connect(this, &QLineEdit::editingFinished, this, &TDateField::Settle);
    connect(this, &QLineEdit::textChanged, this, [this] {
        m_isToday = false;
        Mark(this, "wrong", false);
    });
    setMinimumWidth(QFontMetrics(font()).horizontalAdvance("00/00/0000") + 48);
}

QDate TDateField::Date() const {
    constexpr int comingYears = 20;
    const QDate today = QDate::currentDate();
    const QDate latest = m_allowsComing ? today.addYears(comingYears) : today;
    // Text that is no date becomes an invalid QDate, which the other methods test for.
    return FormatSettings().TypedDate(text(), latest).value_or(QDate());
}

void TDateField::SetDate(const QDate& date) {
    setText(FormatSettings().DateToStr(date));
    // Must follow setText, whose textChanged signal resets the flag.
    m_isToday = date == QDate::currentDate();
}

void TDateField::FollowToday() {
    if (m_isToday) SetDate(QDate::currentDate());
}

QString TDateField::WhatIsMissing() const {
    if (!isEnabled() || Date().isValid()) return {};
    const QDate example(QDate::currentDate().year(), 12, 31);  // "31" shows whether the day is first
    // The template brings its own colon, so the one in a name such as "From:" is removed.
    return TNyLocalize::Localize("DateMissing", "%1: please enter a date, such as %2.")
        .arg(accessibleName().remove(':'), FormatSettings().DateToStr(example));
}

void TDateField::Settle() {
    // Text already in the local form does not change here, so no textChanged comes and a field set
    // to today still follows the day.
    if (const QDate date = Date(); date.isValid()) setText(FormatSettings().DateToStr(date));
    Mark(this, "wrong", IsWrong());
    m_selectsAtClick = true;  // so that typing replaces the date
}

void TDateField::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_F4 || (event->key() == Qt::Key_Down && event->modifiers() & Qt::AltModifier))
        return ShowCalendar();
    QLineEdit::keyPressEvent(event);
}

void TDateField::focusInEvent(QFocusEvent* event) {
    QLineEdit::focusInEvent(event);
    // When a window sets the focus because of a wrong date, the text is selected, so that typing replaces it.
    const bool isLed = event->reason() == Qt::OtherFocusReason;
    if (isLed) selectAll();
    // After Tab the flag stays false, because QLineEdit has selected the text itself, and a click
    // can set the caret at once.
    m_selectsAtClick = isLed || event->reason() == Qt::MouseFocusReason;
}

void TDateField::mouseReleaseEvent(QMouseEvent* event) {
    QLineEdit::mouseReleaseEvent(event);
    // The flag holds for one click only. A part selected by dragging is kept.
    if (std::exchange(m_selectsAtClick, false) && !hasSelectedText()) selectAll();
}

void TDateField::ShowCalendar() {
    auto* popup = new QFrame(this, Qt::Popup);
    // The popup owns the calendar through its layout, so closing it deletes both.
    popup->setAttribute(Qt::WA_DeleteOnClose);
    auto* calendar = new QCalendarWidget;
    const QDate date = Date();
    calendar->setSelectedDate(date.isValid() ? date : QDate::currentDate());
    auto* layout = new QVBoxLayout(popup);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(calendar);
    const auto choose = [this, popup](const QDate& chosen) {
        SetDate(chosen);
        // SetDate has set the flag if today was chosen, but a date picked by the user must not
        // move on with the days.
        m_isToday = false;
        popup->close();
    };
    connect(calendar, &QCalendarWidget::clicked, this, choose);
    // Enter in the calendar sends activated, not clicked.
    connect(calendar, &QCalendarWidget::activated, this, choose);
    popup->move(mapToGlobal(QPoint(0, height())));
    popup->show();
    calendar->setFocus();
}
