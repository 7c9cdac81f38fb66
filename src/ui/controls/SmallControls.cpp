/*
 * Small variations of Qt's input widgets and buttons. The number field does the most: its
 * validator judges typed text, its key handler deals with the sign and the decimal separator, and
 * leaving the field turns unfinished text into a number. The text field and the combo box work out
 * anew whether they are marked whenever their text changes. The other classes mainly set how a
 * widget is drawn and how it takes the focus.
 */
#include "ui/controls/SmallControls.h"

#include <QAbstractItemView>
#include <QKeyEvent>
#include <QLocale>
#include <QMenu>
#include <QStyleOptionButton>
#include <QStylePainter>
#include <QValidator>

#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/Styles.h"

// Refuses what can never become a number of the range; the lower limit waits for the end of the typing.
class NumberValidator : public QValidator {
public:
    // The field is also the parent, so it deletes the validator and m_edit stays valid. TNumEdit
    // names this class as a friend, which is how it can read the limits.
    explicit NumberValidator(TNumEdit* edit) : QValidator(edit), m_edit(edit) {}

    State validate(QString& text, int&) const override {
        const QString separator = m_edit->locale().decimalPoint();
        if (text.isEmpty() || text == "-" || text == separator) return Intermediate;
        if (!m_edit->FAllowDec && text.contains(separator)) return Invalid;
        if (!m_edit->FAllowNeg && text.startsWith('-')) return Invalid;
        bool isNumber = false;
        const double value = m_edit->locale().toDouble(text, &isNumber);
        if (!isNumber) return Invalid;
        if (!m_edit->HasRange()) return Acceptable;
        // Zero is added to the range, because typing passes through smaller numbers. With 10 to
        // 50, "5" is Intermediate as it may become "50", while "60" and "-5" are refused at once.
        if (value > qMax(0.0, m_edit->FMaxValue) || value < qMin(0.0, m_edit->FMinValue)) return Invalid;
        return value < m_edit->FMinValue || value > m_edit->FMaxValue ? Intermediate : Acceptable;
    }

private:
    const TNumEdit* m_edit;
};

TNumEdit::TNumEdit(QWidget* parent) : QLineEdit("0", parent) {
    QLocale plain = locale();
    // Without group separators a "," or "." has one meaning, and eValue() can read back what
    // SetValue() writes.
    plain.setNumberOptions(QLocale::OmitGroupSeparator | QLocale::RejectGroupSeparator);
    setLocale(plain);
    setValidator(new NumberValidator(this));
}

double TNumEdit::eValue() const {
    return locale().toDouble(text());
}

// setText() goes past the validator, so the value is not limited to the range here. Without
// decimals 2.6 becomes "3".
void TNumEdit::SetValue(double Value) {
    setText(FAllowDec ? locale().toString(Value, 'g', QLocale::FloatingPointShortest)
                      : QString::number(qRound(Value)));
}

void TNumEdit::SetRange(double MinValue, double MaxValue) {
    FMinValue = MinValue;
    FMaxValue = MaxValue;
    // Text that is no number counts as 0, so an empty field with the range 10 to 50 becomes 10.
    if (HasRange() && eValue() != qBound(FMinValue, eValue(), FMaxValue))
        SetValue(qBound(FMinValue, eValue(), FMaxValue));
}

void TNumEdit::keyPressEvent(QKeyEvent* event) {
    const QString key = event->text();
    // The sign is turned here, since a "-" inserted at the cursor would mostly give no number.
    // "12" with the cursor at 1 becomes "-12" with the cursor at 2, so it stays at the same digit.
    if (key == "-") {
        if (!FAllowNeg || isReadOnly()) return;
        const bool negative = text().startsWith('-');
        const int cursor = cursorPosition();
        const QString turned = negative ? text().mid(1) : '-' + text();
        QString checked = turned;
        int position = 0;
        // setText() would accept any text, so the result is checked first. In the range 0 to 50
        // the key has no effect on "12".
        if (validator()->validate(checked, position) == QValidator::Invalid) return;
        setText(turned);
        setCursorPosition(qMax(0, cursor + (negative ? -1 : 1)));
        // setText() sends textChanged but not textEdited, which receivers expect for a change by
        // the user.
        emit textEdited(turned);
    } else if (key == "." || key == ",") {
        const QString separator = locale().decimalPoint();
        // insert() asks the validator, unlike setText(). A second separator is dropped.
        if (FAllowDec && !isReadOnly() && !text().contains(separator)) insert(separator);
    } else {
        QLineEdit::keyPressEvent(event);
    }
}

void TNumEdit::focusOutEvent(QFocusEvent* event) {
    // Comes before the base class, which sends editingFinished, so that receivers find a finished
    // number. With 10 to 50 a "5" becomes 10; without a range a lone "-" becomes 0.
    if (!hasAcceptableInput()) SetValue(HasRange() ? qBound(FMinValue, eValue(), FMaxValue) : eValue());
    QLineEdit::focusOutEvent(event);
}

TEdit::TEdit(QWidget* parent) : QLineEdit(parent) {
    connect(this, &QLineEdit::textChanged, this, &TEdit::ShowBorder);
}

void TEdit::SetDrawCustomBorder(bool Value) {
    FDrawCustomBorder = Value;
    ShowBorder();
}

// Enter and Leave change underMouse() but not the text, so textChanged alone would miss them.
bool TEdit::event(QEvent* event) {
    const bool done = QLineEdit::event(event);
    if (event->type() == QEvent::Enter || event->type() == QEvent::Leave) ShowBorder();
    return done;
}

void TEdit::ShowBorder() {
    Mark(this, "marked", FDrawCustomBorder && (!text().isEmpty() || underMouse()));
}

TComboBox::TComboBox(QWidget* parent) : QComboBox(parent) {
    // Enter in an editable box must not add the typed text to the list.
    setInsertPolicy(NoInsert);
    connect(this, &QComboBox::currentTextChanged, this, &TComboBox::ShowBorder);
    connect(this, &QComboBox::editTextChanged, this, &TComboBox::ShowBorder);
}

int TComboBox::WidestItem() const {
    int widest = 0;
    for (int i = 0; i < count(); ++i) widest = qMax(widest, fontMetrics().horizontalAdvance(itemText(i)));
    return widest;
}

// Measures the items present now, so it must be called again after the list or the font has
// changed. A widest text of 100 gives 140, or 120 with that as MaxWidth.
void TComboBox::AdjustWidthToItems(int MaxWidth) {
    constexpr int arrowAndMargins = 40;
    const int width = WidestItem() + arrowAndMargins;
    setFixedWidth(MaxWidth >= 0 ? qMin(width, MaxWidth) : width);
}

void TComboBox::AdjustDropDownWidth() {
    constexpr int margins = 24;
    view()->setMinimumWidth(WidestItem() + margins);
}

void TComboBox::SetDrawCustomBorder(bool Value) {
    FDrawCustomBorder = Value;
    ShowBorder();
}

void TComboBox::ShowBorder() {
    Mark(this, "marked", FDrawCustomBorder && currentText().isEmpty());
}

TChip::TChip(const QString& text, QWidget* parent) : QCheckBox(text, parent) {
    setProperty("chip", true);
}

void TChip::paintEvent(QPaintEvent*) {
    QStyleOptionButton option;
    initStyleOption(&option);
    option.text.clear();  // the text is drawn below, since a check box has it at its left edge
    QStylePainter painter(this);
    painter.drawControl(QStyle::CE_CheckBox, option);
    const StyleColors& colors = StyleColors::Current();
    // Being disabled goes before being checked, so a checked chip that is disabled is still drawn
    // as disabled.
    painter.setPen(!isEnabled() ? colors.Disabled : isChecked() ? colors.Text : colors.Muted);
    painter.drawText(rect(), Qt::AlignCenter | Qt::TextShowMnemonic, text());
}

TTrackBar::TTrackBar(Qt::Orientation orientation, QWidget* parent) : QSlider(orientation, parent) {
    setFocusPolicy(Qt::NoFocus);
}

TNyMaterialSpeedButton::TNyMaterialSpeedButton(QWidget* parent) : QToolButton(parent) {
    setProperty("small", true);
    setFocusPolicy(Qt::TabFocus);
}

void TNyMaterialSpeedButton::SetIcon(const QString& AIconString, int AFontSize) {
    // The name is kept for IconString(), since a QIcon cannot give it back.
    FIconString = AIconString;
    setIcon(NyIcon(AIconString));
    setIconSize({AFontSize, AFontSize});
}

void SetCornerMenu(QToolButton* button, QMenu* menu) {
    button->setMenu(menu);
    button->setPopupMode(QToolButton::MenuButtonPopup);
    // The button does not notice by itself that the mouse has left it while the menu was open.
    QObject::connect(menu, &QMenu::aboutToHide, button, [button] {
        // If the mouse is still over the button, its highlight is right and stays.
        if (button->rect().contains(button->mapFromGlobal(QCursor::pos()))) return;
        button->setAttribute(Qt::WA_UnderMouse, false);
        button->update();
    });
}
