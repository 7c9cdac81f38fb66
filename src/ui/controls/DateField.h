#pragma once

#include <QDate>
#include <QLineEdit>

/// A date that may be left out: typed as people write it here, or chosen from a calendar. What is no date is
/// marked when the field is left.
class TDateField : public QLineEdit {
    Q_OBJECT
public:
    explicit TDateField(QWidget* parent = nullptr);

    QDate Date() const;  ///< invalid for an empty text, and for one that is no date
    void SetDate(const QDate& date);
    bool IsWrong() const { return !text().trimmed().isEmpty() && !Date().isValid(); }

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void ShowCalendar();
    void Settle();
};
