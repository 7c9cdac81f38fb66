#include "ui/DialogParts.h"

#include <QCheckBox>
#include <QEvent>
#include <QFrame>
#include <QStyle>
#include <QTabWidget>
#include <QToolButton>
#include <QVBoxLayout>
#include <QVariant>

#include "ui/Icons.h"
#include "ui/language/Texts.h"

namespace {
constexpr int spacing = 8;
constexpr int margin = 16;
constexpr int minimumButtonWidth = 112;
}  // namespace

QPushButton* TButtonRow::AddButton(const QString& name, const QString& caption) {
    auto* button = new QPushButton(caption, this);
    button->setObjectName(name);
    button->setAutoDefault(false);
    m_buttons << button;
    updateGeometry();
    return button;
}

QPushButton* TButtonRow::AddMainButton(const QString& name, const QString& caption) {
    QPushButton* button = AddButton(name, caption);
    button->setProperty("main", true);
    button->setDefault(true);
    return button;
}

void TButtonRow::AddAtLeft(QWidget* widget) {
    m_left = widget;
    m_left->setParent(this);
    updateGeometry();
}

QSize TButtonRow::ButtonSize() const {
    QSize size(minimumButtonWidth, 0);
    for (const QPushButton* button : m_buttons)
        if (!button->isHidden()) size = size.expandedTo(button->sizeHint());
    return size;
}

int TButtonRow::ButtonsWidth() const {
    const auto isShown = [](const QPushButton* button) { return !button->isHidden(); };
    const int shown = int(std::count_if(m_buttons.begin(), m_buttons.end(), isShown));
    return shown * ButtonSize().width() + qMax(0, shown - 1) * spacing;
}

QSize TButtonRow::sizeHint() const {
    const QSize left = m_left ? m_left->sizeHint() + QSize(2 * spacing, 0) : QSize(0, 0);
    return {left.width() + ButtonsWidth(), qMax(left.height(), ButtonSize().height())};
}

void TButtonRow::Arrange() {
    const QSize size = ButtonSize();
    int x = width() - ButtonsWidth();
    if (m_left) {
        const bool grows = m_left->sizePolicy().horizontalPolicy() & QSizePolicy::ExpandFlag;
        m_left->setGeometry(0, 0, grows ? x - 2 * spacing : m_left->sizeHint().width(), height());
    }
    for (QPushButton* button : std::as_const(m_buttons)) {
        if (button->isHidden()) continue;
        button->setGeometry(x, (height() - size.height()) / 2, size.width(), size.height());
        x += size.width() + spacing;
    }
}

bool TButtonRow::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) {
        updateGeometry();
        Arrange();
    }
    return QWidget::event(event);
}

void TButtonRow::resizeEvent(QResizeEvent*) {
    Arrange();
}

namespace {

template <class AddContent>
void layOut(QDialog* dialog, TButtonRow* buttons, AddContent addContent) {
    auto* whole = new QVBoxLayout(dialog);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    addContent(*whole);
    whole->addWidget(MakeLine());
    auto* row = new QHBoxLayout;
    row->setContentsMargins(margin, 12, margin, 12);
    row->addWidget(buttons);
    whole->addLayout(row);
}

}  // namespace

void LayOutDialog(QDialog* dialog, QLayout* content, TButtonRow* buttons) {
    content->setContentsMargins(margin, margin, margin, margin);
    layOut(dialog, buttons, [content](QVBoxLayout& whole) { whole.addLayout(content, 1); });
}

void LayOutDialog(QDialog* dialog, QTabWidget* pages, TButtonRow* buttons) {
    layOut(dialog, buttons, [pages](QVBoxLayout& whole) { whole.addWidget(pages, 1); });
}

QWidget* MakePage(const QString& name, QLayout* content) {
    auto* page = new QWidget;
    page->setObjectName(name);
    content->setContentsMargins(margin, margin, margin, margin);
    page->setLayout(content);
    return page;
}

QLayout* MakeField(const QString& name, const QString& caption, QWidget* field) {
    QLabel* label = MakeLabel("field", caption, name);
    label->setBuddy(field);
    field->setAccessibleName(WithoutAccessKey(caption));
    auto* both = new QVBoxLayout;
    both->setSpacing(2);
    both->addWidget(label);
    both->addWidget(field);
    return both;
}

QLayout* MakeOptionalField(QCheckBox* box, QWidget* field) {
    field->setAccessibleName(WithoutAccessKey(box->text()));
    field->setEnabled(box->isChecked());
    QObject::connect(box, &QCheckBox::toggled, field, &QWidget::setEnabled);
    // Who presses Space instead goes on to the field with Tab.
    QObject::connect(box, &QCheckBox::clicked, field, [=](bool isOn) {
        if (isOn && box->underMouse()) field->setFocus();
    });
    auto* both = new QVBoxLayout;
    both->setSpacing(2);
    both->addWidget(box);
    both->addWidget(field);
    return both;
}

QLabel* MakeLabel(const char* kind, const QString& text, const QString& name) {
    auto* label = new QLabel(text);
    label->setObjectName(name);
    label->setTextFormat(Qt::PlainText);
    label->setProperty("kind", kind);
    return label;
}

QToolButton* MakeSmallButton(const QString& name, const char* icon, const QString& hint) {
    auto* button = new QToolButton;
    button->setObjectName(name);
    button->setProperty("small", true);
    button->setIcon(NyIcon(icon));
    button->setToolTip(hint);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

QFrame* MakeLine(Qt::Orientation orientation) {
    auto* line = new QFrame;
    line->setProperty("line", true);
    if (orientation == Qt::Horizontal)
        line->setFixedHeight(1);
    else
        line->setFixedWidth(1);
    return line;
}

void ShowFieldError(QWidget* field, QLabel* line, const QString& text) {
    line->setText(text);
    Mark(field, "wrong", !text.isEmpty());
    if (!text.isEmpty()) field->setFocus();
}

void Mark(QWidget* widget, const char* property, const QVariant& value) {
    if (widget->property(property) == value) return;
    widget->setProperty(property, value);
    widget->style()->unpolish(widget);
    widget->style()->polish(widget);
    widget->update();
}
