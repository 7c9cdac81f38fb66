#include <QAbstractButton>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QTabBar>
#include <QTabWidget>
#include <QToolButton>
#include <QVariant>

#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "ui/controls/FoldPanel.h"
#include "ui/language/Language.h"
#include "ui/language/LanguageEntry.h"
#include "ui/language/TextRecorder.h"
#include "ui/language/Texts.h"

namespace {

// Remembers the English text of an object, which is what it showed before the first translation. A text that
// code has set since then counts as English again.
class TextMemory {
public:
    TextMemory(QObject* object, const QByteArray& what)
        : m_object(object), m_englishName(what), m_shownName(what + '+') {}

    QString English(const QString& present) const {
        return IsOurs(present) ? m_object->property(m_englishName).toString() : present;
    }

    // The text to show now, or nothing when `present` is right.
    std::optional<QString> Choose(const QString& present, const std::optional<QString>& translated) {
        if (!translated && !IsOurs(present)) return {};
        const QString english = English(present);
        const QString text = translated.value_or(english);
        m_object->setProperty(m_englishName, english);
        m_object->setProperty(m_shownName, text);
        return text == present ? std::nullopt : std::optional(text);
    }

private:
    bool IsOurs(const QString& present) const {
        const QVariant shown = m_object->property(m_shownName);
        return shown.isValid() && shown.toString() == present;
    }

    QObject* m_object;
    QByteArray m_englishName, m_shownName;
};

// One form's section of a language file.
struct Section {
    const IniFile* ini;
    QString form;

    // The text for `name` and `what` ("Caption", "Hint"); none when the file has none.
    std::optional<QString> Text(const QString& name, const QString& what, const QString& english) const {
        const QString key = form + '.' + name + '.' + what;
        TextRecorder::Note(form, key, english);
        auto text = LanguageEntry(ini, form, key);
        if (text && !what.startsWith("items")) ExpandLineBreakMarks(*text);
        return text;
    }
};

QTabWidget* tabsOfPage(QWidget* page) {
    QWidget* stack = page->parentWidget();
    auto* tabs = stack ? qobject_cast<QTabWidget*>(stack->parentWidget()) : nullptr;
    return tabs && tabs->indexOf(page) >= 0 ? tabs : nullptr;
}

// The caption that a widget shows, if it is of a kind that has one.
std::optional<QString> captionOf(QWidget* widget) {
    if (auto* label = qobject_cast<QLabel*>(widget)) return label->text();
    if (auto* button = qobject_cast<QAbstractButton*>(widget)) return button->text();
    if (auto* box = qobject_cast<QGroupBox*>(widget)) return box->title();
    if (auto* menu = qobject_cast<QMenu*>(widget)) return menu->title();
    if (auto* panel = qobject_cast<TFoldPanel*>(widget)) return panel->Caption();
    if (auto* tabs = tabsOfPage(widget)) return tabs->tabText(tabs->indexOf(widget));
    return {};
}

// The text for a widget. Removes "&" for a label without a field, which would show it.
QString fitting(QWidget* widget, const QString& text) {
    auto* label = qobject_cast<QLabel*>(widget);
    return label && !label->buddy() ? QString(text).remove('&') : text;
}

// Whether a label names the field, for screen readers, too.
bool hasCaption(const QWidget* field) {
    const auto labels = field->parentWidget()
                            ? field->parentWidget()->findChildren<QLabel*>(Qt::FindDirectChildrenOnly)
                            : QList<QLabel*>();
    return std::any_of(labels.begin(), labels.end(),
                       [field](const QLabel* label) { return label->buddy() == field; });
}

void setCaption(QWidget* widget, const QString& text) {
    if (auto* label = qobject_cast<QLabel*>(widget)) {
        QWidget* field = label->buddy();
        if (field && !field->accessibleName().isEmpty()) field->setAccessibleName(WithoutAccessKey(text));
        return label->setText(text);
    }
    if (auto* button = qobject_cast<QAbstractButton*>(widget))
        button->setText(text);
    else if (auto* box = qobject_cast<QGroupBox*>(widget))
        box->setTitle(text);
    else if (auto* menu = qobject_cast<QMenu*>(widget))
        menu->setTitle(text);
    else if (auto* panel = qobject_cast<TFoldPanel*>(widget))
        panel->SetCaption(text);
    else if (auto* tabs = tabsOfPage(widget)) {
        const int tab = tabs->indexOf(widget);
        const auto hintOf = [](const QString& caption) { return ToolTipText(WithoutAccessKey(caption)); };
        if (tabs->tabToolTip(tab) == hintOf(tabs->tabText(tab))) tabs->setTabToolTip(tab, hintOf(text));
        tabs->setTabText(tab, text);
    }
}

// Translates a list's entries one by one, so that their number and the chosen one stay.
template <class Get, class Set>
void localizeItems(QObject* list, const Section& section, int count, Get get, Set set) {
    for (int i = 0; i < count; ++i) {
        const QString what = QStringLiteral("items[%1]").arg(i), present = get(i);
        TextMemory memory(list, what.toLatin1());
        const auto translated = section.Text(list->objectName(), what, memory.English(present));
        if (const auto text = memory.Choose(present, translated)) set(i, *text);
    }
}

// Translates the screen reader's name of a control that shows neither caption nor hint.
void localizeName(QWidget* widget, const Section& section) {
    const QString present = widget->accessibleName();
    const bool isOfQt = qobject_cast<QTabBar*>(widget->parentWidget());
    if (present.isEmpty() || present == widget->toolTip() || isOfQt || hasCaption(widget)) return;
    TextMemory memory(widget, "name");
    const auto translated = section.Text(widget->objectName(), "Name", memory.English(present));
    if (const auto text = memory.Choose(present, translated)) widget->setAccessibleName(*text);
}

void localizeWidget(QWidget* widget, const Section& section) {
    const QString name = widget->objectName();
    if (const auto present = captionOf(widget)) {
        TextMemory memory(widget, "caption");
        auto translated = section.Text(name, "Caption", memory.English(*present));
        if (translated) translated = fitting(widget, *translated);
        if (const auto text = memory.Choose(*present, translated)) setCaption(widget, *text);
    }
    const QString hint = widget->toolTip();
    TextMemory memory(widget, "hint");
    auto translated = section.Text(name, "Hint", memory.English(hint));
    if (translated) translated = ToolTipText(*translated);
    if (const auto text = memory.Choose(hint, translated)) {
        if (widget->accessibleName() == hint) widget->setAccessibleName(*text);
        widget->setToolTip(*text);
    }
    localizeName(widget, section);

    if (auto* combo = qobject_cast<QComboBox*>(widget)) {
        const QSignalBlocker quiet(combo);
        localizeItems(
            combo, section, combo->count(), [combo](int i) { return combo->itemText(i); },
            [combo](int i, const QString& text) { combo->setItemText(i, text); });
    } else if (auto* list = qobject_cast<QListWidget*>(widget)) {
        localizeItems(
            list, section, list->count(), [list](int i) { return list->item(i)->text(); },
            [list](int i, const QString& text) { list->item(i)->setText(text); });
    }
}

// Translates commands. The file has caption and hint under the name of the menu entry, and the short caption
// under the name of the tool button.
void localizeCommands(CommandTable& table, const Section& section) {
    for (QAction* action : table.All()) {
        const QStringList names = table.Names(action);
        const auto localize = [&](const char* what, const QString& name, const char* key,
                                  const QString& present,
                                  void (CommandTable::*set)(QAction*, const QString&)) {
            TextMemory memory(action, what);
            const auto translated = section.Text(name, key, memory.English(present));
            if (const auto text = memory.Choose(present, translated)) (table.*set)(action, *text);
        };
        localize("caption", names.value(0), "Caption", CommandTable::Caption(action),
                 &CommandTable::SetCaption);
        localize("hint", names.value(0), "Hint", table.Hint(action), &CommandTable::SetHint);
        const QString button = names.size() > 1 ? names[1] : names.value(0) + "Button";
        localize("short", button, "Caption", table.ShortCaption(action), &CommandTable::SetShortCaption);
    }
}

bool isTranslated(const QWidget* widget) {
    const QString name = widget->objectName();
    return !name.isEmpty() && !name.startsWith("qt_") && widget->property("translated") != QVariant(false);
}

bool holdsData(const QWidget* widget) {
    return !widget->objectName().isEmpty() &&
           (qobject_cast<const QAbstractScrollArea*>(widget) || qobject_cast<const QComboBox*>(widget) ||
            qobject_cast<const QLineEdit*>(widget));
}

// Translates all widgets in a form, except those in windows inside it, which have sections of their own.
void localizeTree(QObject* parent, const Section& section) {
    for (QObject* child : parent->children()) {
        if (auto* table = qobject_cast<CommandTable*>(child)) localizeCommands(*table, section);
        auto* widget = qobject_cast<QWidget*>(child);
        if (!widget || qobject_cast<TNyCustomForm*>(widget)) continue;
        if (widget->isWindow() && !qobject_cast<QMenu*>(widget)) continue;
        // The texts of a tool button are those of its command.
        auto* tool = qobject_cast<QToolButton*>(widget);
        if (isTranslated(widget)) {
            if (!(tool && tool->defaultAction())) localizeWidget(widget, section);
        } else if (holdsData(widget)) {
            // The widget shows data, but its name for the screen reader is a text.
            localizeName(widget, section);
        }
        localizeTree(widget, section);
    }
}

}  // namespace

void LocalizeComponents(const QList<QWidget*>& Components, const IniFile* Ini) {
    for (QWidget* form : Components) {
        if (!form) continue;
        const QString name = form->objectName(), key = name + ".Caption", present = form->windowTitle();
        TextMemory memory(form, "title");
        TextRecorder::Note(name, key, memory.English(present));
        if (const auto title = memory.Choose(present, LanguageEntry(Ini, name, key)))
            form->setWindowTitle(*title);
        localizeTree(form, {Ini, name});
    }
}
