#pragma once

#include <QDate>
#include <QLineEdit>

/// A field for a date, which is typed in the local form or chosen from a calendar. A wrong text is marked
/// when the field is left. A click into the field selects its text, the next one sets the caret.
class TDateField : public QLineEdit {
    Q_OBJECT
public:
    explicit TDateField(QWidget* parent = nullptr);

    QDate Date() const;  ///< invalid for an empty text, and for one that is no date
    void SetDate(const QDate& date);
    /// Shows the present day when the field was set to today, which can be days ago. A typed date stays.
    void FollowToday();
    bool IsWrong() const { return !text().trimmed().isEmpty() && !Date().isValid(); }
    /// Lets a year typed with two digits be a coming one: "30" is 2030, not 1930. Not for dates of birth.
    void AllowComingDays() { m_allowsComing = true; }
    /// The text that asks for a date; empty when the field has one, or is disabled.
    QString WhatIsMissing() const;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void ShowCalendar();
    void Settle();

    bool m_allowsComing = false, m_selectsAtClick = false;
    bool m_isToday = false;  ///< the program has set the date, and it was that day's
};
