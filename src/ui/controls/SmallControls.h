#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QSlider>
#include <QToolButton>

class QMenu;

/// A field for a number in a range. "-" anywhere changes the sign; "." and "," both give the decimal
/// separator of the locale. Equal limits mean no range.
class TNumEdit : public QLineEdit {
    Q_OBJECT
public:
    explicit TNumEdit(QWidget* parent = nullptr);

    double eValue() const;  ///< 0 while the text is no number
    int iValue() const { return qRound(eValue()); }
    void SetValue(double Value);

    void SetAllowDec(bool Value) { FAllowDec = Value; }
    void SetAllowNeg(bool Value) { FAllowNeg = Value; }
    /// A value outside the range is moved into it.
    void SetRange(double MinValue, double MaxValue);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    friend class NumberValidator;
    bool HasRange() const { return FMinValue < FMaxValue; }

    bool FAllowDec = true, FAllowNeg = true;
    double FMinValue = 0, FMaxValue = 0;
};

/// A field that, with SetDrawCustomBorder, is framed in orange while it holds a text or the mouse is over it.
class TEdit : public QLineEdit {
    Q_OBJECT
public:
    explicit TEdit(QWidget* parent = nullptr);
    void SetDrawCustomBorder(bool Value);

protected:
    bool event(QEvent* event) override;

private:
    void ShowBorder();
    bool FDrawCustomBorder = false;
};

/// A list or typed text whose width follows its items. With SetDrawCustomBorder it is framed in orange while
/// empty.
class TComboBox : public QComboBox {
    Q_OBJECT
public:
    explicit TComboBox(QWidget* parent = nullptr);

    /// As wide as the widest item needs, but no wider than `MaxWidth` unless that is negative.
    void AdjustWidthToItems(int MaxWidth = -1);
    /// The opened list is at least as wide as its items.
    void AdjustDropDownWidth();
    void SetDrawCustomBorder(bool Value);

private:
    int WidestItem() const;
    void ShowBorder();
    bool FDrawCustomBorder = false;
};

/// A choice drawn as a box around its word, one of several in a row: the modalities of a search.
class TChip : public QCheckBox {
    Q_OBJECT
public:
    explicit TChip(const QString& text, QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
    bool hitButton(const QPoint& position) const override { return rect().contains(position); }
};

/// A slider that never takes the focus from the picture that it changes.
class TTrackBar : public QSlider {
    Q_OBJECT
public:
    explicit TTrackBar(Qt::Orientation orientation = Qt::Horizontal, QWidget* parent = nullptr);
};

/// A small button with one line icon.
class TNyMaterialSpeedButton : public QToolButton {
    Q_OBJECT
public:
    explicit TNyMaterialSpeedButton(QWidget* parent = nullptr);

    /// The name as in NyIcon, the size in pixels.
    void SetIcon(const QString& AIconString, int AFontSize);
    QString IconString() const { return FIconString; }

private:
    QString FIconString;
};

/// Opens a menu from the corner of a button.
void SetCornerMenu(QToolButton* button, QMenu* menu);

constexpr double SignOf(double X) {
    return X > 0 ? 1.0 : X < 0 ? -1.0 : 0.0;
}
