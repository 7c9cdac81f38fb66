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

/// The parts of dialogs, so that all look alike. Sizes and colours are in Windows.qss; its first lines name
/// the properties that give a widget its look.

/// The last row of a dialog: all buttons as wide as the widest, at the right. Add them from left to right:
/// first the one that cancels, last the one that does the dialog's work.
class TButtonRow : public QWidget {
    Q_OBJECT
public:
    explicit TButtonRow(QWidget* parent = nullptr) : QWidget(parent) {}

    QPushButton* AddButton(const QString& name, const QString& caption);
    /// Adds the orange button that Enter presses. A window has at most one, which never deletes anything.
    QPushButton* AddMainButton(const QString& name, const QString& caption);
    /// Adds a widget at the left end of the row. It has its own width, or takes the free space when it
    /// expands.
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

/// Lays a dialog out with pages instead of one content. Make the pages with MakePage, which gives them the
/// margins of a dialog.
void LayOutDialog(QDialog* dialog, QTabWidget* pages, TButtonRow* buttons);
/// A page of a QTabWidget; `name` is that of its tab in the language file.
QWidget* MakePage(const QString& name, QLayout* content);

/// A field below its label, which names it for the screen reader and takes its access key. `name` is the
/// label's.
QLayout* MakeField(const QString& name, const QString& caption, QWidget* field);
/// A field below a check box that enables it. A click on the box leads into the field.
QLayout* MakeOptionalField(class QCheckBox* box, QWidget* field);

/// The first lines of Windows.qss list the kinds: "field", "note", "heading", "title", "danger", ...
QLabel* MakeLabel(const char* kind, const QString& text = {}, const QString& name = {});
/// A small button with an icon alone, beside a field. Its hint names it.
QToolButton* MakeSmallButton(const QString& name, const char* icon, const QString& hint);
/// A line of one pixel between two areas.
QFrame* MakeLine(Qt::Orientation orientation = Qt::Horizontal);

/// Says below a form what is wrong in one of its fields, and marks the field. An empty text removes both.
/// `line` is a label of the kind "danger".
void ShowFieldError(QWidget* field, QLabel* line, const QString& text);

/// Sets a property that Windows.qss uses, and updates the widget's look: Mark(edit, "wrong", true).
void Mark(QWidget* widget, const char* property, const QVariant& value);
