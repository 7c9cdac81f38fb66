#include "ui/controls/DateField.h"

#include <QAction>
#include <QCalendarWidget>
#include <QFrame>
#include <QKeyEvent>
#include <QRegularExpression>
#include <QVBoxLayout>

#include "core/Dates.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"

TDateField::TDateField(QWidget* parent) : QLineEdit(parent) {
    const QAction* calendar = addAction(NyIcon("chevron-down"), QLineEdit::TrailingPosition);
    connect(calendar, &QAction::triggered, this, &TDateField::ShowCalendar);
    connect(this, &QLineEdit::editingFinished, this, &TDateField::Settle);
    connect(this, &QLineEdit::textChanged, this, [this] { Mark(this, "wrong", false); });
    setMinimumWidth(QFontMetrics(font()).horizontalAdvance("00/00/0000") + 48);
}

QDate TDateField::Date() const {
    QString typed = text().trimmed();
    // "03111968" in the order of this place.
    static const QRegularExpression digits("^\\d{6}(\\d\\d)?$");
    if (digits.match(typed).hasMatch()) {
        const bool yearFirst = FormatSettings().ShortDateFormat().startsWith('y');
        const qsizetype first = yearFirst ? typed.size() - 4 : 2;
        typed.insert(first + 2, '/').insert(first, '/');
    }
    QDate date;
    return TryParseDateText(typed, date) ? date : QDate();
}

void TDateField::SetDate(const QDate& date) {
    setText(FormatSettings().DateToStr(date));
}

void TDateField::Settle() {
    if (const QDate date = Date(); date.isValid()) SetDate(date);
    Mark(this, "wrong", IsWrong());
}

void TDateField::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_F4 || (event->key() == Qt::Key_Down && event->modifiers() & Qt::AltModifier))
        return ShowCalendar();
    QLineEdit::keyPressEvent(event);
}

void TDateField::ShowCalendar() {
    auto* popup = new QFrame(this, Qt::Popup);
    popup->setAttribute(Qt::WA_DeleteOnClose);
    auto* calendar = new QCalendarWidget;
    const QDate date = Date();
    calendar->setSelectedDate(date.isValid() ? date : QDate::currentDate());
    auto* layout = new QVBoxLayout(popup);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(calendar);
    const auto choose = [this, popup](const QDate& chosen) {
        SetDate(chosen);
        popup->close();
    };
    connect(calendar, &QCalendarWidget::clicked, this, choose);
    connect(calendar, &QCalendarWidget::activated, this, choose);
    popup->move(mapToGlobal(QPoint(0, height())));
    popup->show();
    calendar->setFocus();
}
