#pragma once

#include <QDialog>
#include <QLabel>
#include <QList>
#include <QPushButton>
#include <QString>
#include <QWidget>

class QFrame;
class QLayout;
class QTabWidget;
class QToolButton;

/// What dialogs are made of, so that all look alike. Sizes and colours are in Windows.qss; its first lines
/// name the properties that give a widget its look.

/// The last row of a dialog: all buttons as wide as the widest, at the right. Add them from left to right:
/// first the one that cancels, last the one that does the dialog's work.
class TButtonRow : public QWidget {
    Q_OBJECT
public:
    explicit TButtonRow(QWidget* parent = nullptr) : QWidget(parent) {}

    QPushButton* AddButton(const QString& name, const QString& caption);
    /// The same, orange and pressed by Enter: one in a window at most, and never one that deletes.
    QPushButton* AddMainButton(const QString& name, const QString& caption);
    /// Something else for the left end of the row. It has its own width, or all that is left when it expands.
    void AddAtLeft(QWidget* widget);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    QSize ButtonSize() const;
    int ButtonsWidth() const;
    void Arrange();
    QList<QPushButton*> m_buttons;
    QWidget* m_left = nullptr;
};

/// Lays a dialog out: the content with its margins, a line, the buttons.
void LayOutDialog(QDialog* dialog, QLayout* content, TButtonRow* buttons);

/// The same with pages instead of one content. Give each page's layout the margins of a dialog: MakePage
/// does.
void LayOutDialog(QDialog* dialog, QTabWidget* pages, TButtonRow* buttons);
/// A page of a QTabWidget; `name` is that of its tab in the language file.
QWidget* MakePage(const QString& name, QLayout* content);

/// A field below its label, which names it for the screen reader and takes its access key. `name` is the
/// label's.
QLayout* MakeField(const QString& name, const QString& caption, QWidget* field);
/// The same with a check box that switches the field on.
QLayout* MakeOptionalField(class QCheckBox* box, QWidget* field);

/// The kinds stand in the first lines of Windows.qss: "field", "note", "heading", "title", "danger", ...
QLabel* MakeLabel(const char* kind, const QString& text = {}, const QString& name = {});
/// A small button with an icon alone, beside a field. Its hint names it.
QToolButton* MakeSmallButton(const QString& name, const char* icon, const QString& hint);
/// A line of one pixel between two areas.
QFrame* MakeLine(Qt::Orientation orientation = Qt::Horizontal);

/// Says below a form what is wrong in one of its fields, and marks the field; an empty text takes both back.
/// `line` is a label of the kind "danger".
void ShowFieldError(QWidget* field, QLabel* line, const QString& text);

/// Sets a property that Windows.qss looks at, and lets the widget show it: Mark(edit, "wrong", true).
void Mark(QWidget* widget, const char* property, const QVariant& value);
