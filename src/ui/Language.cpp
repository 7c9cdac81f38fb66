/*
 * Translates the windows' texts from a language file, and can return to English or go on to
 * another language while the program runs. ReadLanguageIni replaces LanguageIni, changes Qt's
 * translator and then visits the existing windows. LocalizeComponents walks a window's tree: each
 * text is read from its object, passed to TextMemory with the file's entry, and written only when
 * it must change. Keys are built from object names, as in section "Main", key "Main.Sort.Hint".
 * Localize and LocalizeLines read LanguageIni at the call, so texts fetched earlier do not follow
 * a change.
 */
#include "ui/Language.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QFileInfo>
#include <QGroupBox>
#include <QLabel>
#include <QLibraryInfo>
#include <QListWidget>
#include <QLocale>
#include <QMenu>
#include <QTabWidget>
#include <QTranslator>
#include <QVariant>
#include <optional>

#include "core/IniFile.h"
#include "core/Logger.h"
#include "ui/CommandTable.h"
#include "ui/FoldPanel.h"
#include "ui/NyForm.h"
#include "ui/Texts.h"

// Null when no language file is loaded; lookups then give the default texts.
std::unique_ptr<IniFile> LanguageIni;

namespace {

/// What a file may hold in place of a text, to say that it has none.
const QString kNoEntry = QStringLiteral("{A7879CB1-A161-489D-BDE4-78FC26FFBE8D}");

// With kNoEntry as the default, a missing key and a key that holds this mark both give nothing.
std::optional<QString> entry(const IniFile* ini, const QString& section, const QString& key) {
    const QString text = ini ? ini->ReadString(section, key, kNoEntry) : kNoEntry;
    return text == kNoEntry ? std::nullopt : std::optional(text);
}

std::optional<QString> expandedEntry(const IniFile* ini, const QString& section, const QString& key) {
    auto text = entry(ini, section, key);
    if (text) ExpandLineBreakMarks(*text);
    return text;
}

/// Chooses between the file's text and the English one, which is what the object showed before the first
/// translation. A text that code has set since then counts as English again.
class TextMemory {
public:
    // Two dynamic properties of the object keep the memory, such as "hint" and "hint+". They
    // outlive this helper, so `what` must be the same at each call and differ between the texts of
    // one object.
    TextMemory(QObject* object, const char* what)
        : m_object(object), m_english(what), m_shown(QByteArray(what) + '+') {}

    /// The text to show now, or nothing when `present` is right.
    std::optional<QString> Choose(const QString& present, const std::optional<QString>& translated) {
        // A label shows "Send" and the file has "Senden": there is no record yet, so "Send" is
        // kept as English and "Senden" returned. Later, without a translation, the present
        // "Senden" equals the record and "Send" comes back. Had code set "Stop" in between, "Stop"
        // would be the English text.
        const QVariant shown = m_object->property(m_shown);
        const bool ours = shown.isValid() && shown.toString() == present;
        const QString english = ours ? m_object->property(m_english).toString() : present;
        // The text is the code's own and has no translation: it stays, and nothing is recorded.
        if (!translated && !ours) return {};
        const QString text = translated.value_or(english);
        m_object->setProperty(m_english, english);
        m_object->setProperty(m_shown, text);
        return text == present ? std::nullopt : std::optional(text);
    }

private:
    QObject* m_object;
    QByteArray m_english, m_shown;
};

// A QTabWidget keeps its pages in an inner stack, so it is the page's grandparent.
QTabWidget* tabsOfPage(QWidget* page) {
    QWidget* stack = page->parentWidget();
    auto* tabs = stack ? qobject_cast<QTabWidget*>(stack->parentWidget()) : nullptr;
    return tabs && tabs->indexOf(page) >= 0 ? tabs : nullptr;
}

/// The caption that a widget shows, if it is of a kind that has one.
std::optional<QString> captionOf(QWidget* widget) {
    // The order matters for a widget of two kinds: a group box used as a tab page gives its own
    // title, not the tab's text. setCaption must test in the same order, or it would write to
    // another place than was read here.
    if (auto* label = qobject_cast<QLabel*>(widget)) return label->text();
    if (auto* button = qobject_cast<QAbstractButton*>(widget)) return button->text();
    if (auto* box = qobject_cast<QGroupBox*>(widget)) return box->title();
    if (auto* menu = qobject_cast<QMenu*>(widget)) return menu->title();
    if (auto* panel = qobject_cast<TFoldPanel*>(widget)) return panel->Caption();
    if (auto* tabs = tabsOfPage(widget)) return tabs->tabText(tabs->indexOf(widget));
    return {};
}

/// Without a field to go to, a label shows the mark of the access key.
QString fitting(QWidget* widget, const QString& text) {
    auto* label = qobject_cast<QLabel*>(widget);
    return label && !label->buddy() ? QString(text).remove('&') : text;
}

void setCaption(QWidget* widget, const QString& text) {
    if (auto* label = qobject_cast<QLabel*>(widget))
        label->setText(text);
    else if (auto* button = qobject_cast<QAbstractButton*>(widget))
        button->setText(text);
    else if (auto* box = qobject_cast<QGroupBox*>(widget))
        box->setTitle(text);
    else if (auto* menu = qobject_cast<QMenu*>(widget))
        menu->setTitle(text);
    else if (auto* panel = qobject_cast<TFoldPanel*>(widget))
        panel->SetCaption(text);
    else if (auto* tabs = tabsOfPage(widget))
        tabs->setTabText(tabs->indexOf(widget), text);
}

/// A list's entries, read and replaced one by one; their number and the chosen one stay.
template <class Count, class Get, class Set>
void localizeItems(QObject* list, const IniFile* ini, const QString& section, const QString& prefix,
                   Count count, Get get, Set set) {
    // The memory goes by position. An entry that code has replaced since then no longer equals its
    // record and counts as English.
    for (int i = 0; i < count(); ++i) {
        const QString key = QStringLiteral("items[%1]").arg(i);
        TextMemory memory(list, key.toLatin1());
        if (const auto text = memory.Choose(get(i), entry(ini, section, prefix + '.' + key))) set(i, *text);
    }
}

void localizeWidget(QWidget* widget, const IniFile* ini, const QString& form) {
    const QString prefix = form + '.' + widget->objectName();
    if (const auto present = captionOf(widget)) {
        auto translated = expandedEntry(ini, form, prefix + ".Caption");
        // Must come before Choose, which records the text and compares it with the label's at the
        // next call. A text altered only on writing would then look like one set by code. The same
        // holds for the hint and ToolTipText.
        if (translated) translated = fitting(widget, *translated);
        if (const auto text = TextMemory(widget, "caption").Choose(*present, translated))
            setCaption(widget, *text);
    }
    auto hint = expandedEntry(ini, form, prefix + ".Hint");
    if (hint) hint = ToolTipText(*hint);
    if (const auto text = TextMemory(widget, "hint").Choose(widget->toolTip(), hint))
        widget->setToolTip(*text);

    if (auto* combo = qobject_cast<QComboBox*>(widget)) {
        // Renaming the chosen entry can emit currentTextChanged; handlers must not take a
        // translation for a choice.
        const QSignalBlocker quiet(combo);
        localizeItems(
            combo, ini, form, prefix, [combo] { return combo->count(); },
            [combo](int i) { return combo->itemText(i); },
            [combo](int i, const QString& text) { combo->setItemText(i, text); });
    } else if (auto* list = qobject_cast<QListWidget*>(widget)) {
        localizeItems(
            list, ini, form, prefix, [list] { return list->count(); },
            [list](int i) { return list->item(i)->text(); },
            [list](int i, const QString& text) { list->item(i)->setText(text); });
    }
}

void localizeCommands(CommandTable& table, const IniFile* ini, const QString& form) {
    // The first name of an action leads to its caption and hint, the second to its short caption,
    // and to the hint when the first has none.
    for (QAction* action : table.All()) {
        const QStringList names = table.Names(action);
        const auto text = [&](int name, const char* what) {
            return name < names.size() ? expandedEntry(ini, form, form + '.' + names[name] + what)
                                       : std::nullopt;
        };
        if (const auto caption =
                TextMemory(action, "caption").Choose(CommandTable::Caption(action), text(0, ".Caption")))
            table.SetCaption(action, *caption);
        const auto hint = text(0, ".Hint");
        if (const auto shown =
                TextMemory(action, "hint").Choose(table.Hint(action), hint ? hint : text(1, ".Hint")))
            table.SetHint(action, *shown);
        if (const auto shown =
                TextMemory(action, "short").Choose(table.ShortCaption(action), text(1, ".Caption")))
            table.SetShortCaption(action, *shown);
    }
}

/// Everything that the form holds, but not what windows inside it hold: those have sections of their own.
void localizeTree(QObject* parent, const IniFile* ini, const QString& form) {
    for (QObject* child : parent->children()) {
        if (auto* table = qobject_cast<CommandTable*>(child)) localizeCommands(*table, ini, form);
        auto* widget = qobject_cast<QWidget*>(child);
        // A nested form is left out with all it holds; ReadLanguageIni reaches it through
        // allWidgets().
        if (!widget || qobject_cast<TNyCustomForm*>(widget)) continue;
        // Menus are windows to Qt, yet their texts belong to this form.
        if (widget->isWindow() && !qobject_cast<QMenu*>(widget)) continue;
        const QString name = widget->objectName();
        // Without a name there is no key, and Qt gives names with "qt_" to its own inner widgets.
        // Only the widget itself is passed over; its children are still visited.
        if (!name.isEmpty() && !name.startsWith("qt_")) localizeWidget(widget, ini, form);
        localizeTree(widget, ini, form);
    }
}

/// Qt's own texts: file dialogs, the edit menu of fields.
void translateQt(const QString& language) {
    static QTranslator* translator = nullptr;
    // Removed before the search, so that the former language does not stay when no locale matches.
    if (translator) QCoreApplication::removeTranslator(translator);
    delete translator;
    translator = nullptr;

    const auto locales =
        QLocale::matchingLocales(QLocale::AnyLanguage, QLocale::AnyScript, QLocale::AnyTerritory);
    for (const QLocale& locale : locales) {
        // The language is given by its own name: "Deutsch" finds a German locale. The first match
        // decides, even when its translation cannot be loaded.
        if (locale.nativeLanguageName().compare(language, Qt::CaseInsensitive) != 0) continue;
        translator = new QTranslator(qApp);
        if (translator->load(locale, "qtbase", "_", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
            QCoreApplication::installTranslator(translator);
        return;
    }
}

}  // namespace

QString TNyLocalize::Localize(const QString& Key, const QString& Default) {
    return expandedEntry(LanguageIni.get(), "Localize", Key).value_or(Default);
}

QString TNyLocalize::Localize(const QString& Form, const QString& Key, const QString& Default) {
    return expandedEntry(LanguageIni.get(), Form, Key).value_or(Default);
}

std::unique_ptr<IniFile> OpenLanguageIni(const QString& FileName) {
    return QFileInfo(FileName).isFile() ? std::make_unique<IniFile>(FileName) : nullptr;
}

bool ReadLanguageIni(const QString& FileName) {
    // The former language is given up at once: when the new file fails, LanguageIni is null and
    // the windows are still visited below without translations.
    LanguageIni = OpenLanguageIni(FileName);
    if (LanguageIni && LanguageIni->FileState() != IniFile::Loaded) LanguageIni.reset();
    if (!LanguageIni)
        TLogger::getInstance()->LogError(
            QStringLiteral("%1 could not be loaded.").arg(QFileInfo(FileName).fileName()));
    // Before the windows: it sends each of them a notice, which they may answer with Qt's texts.
    translateQt(LanguageIni ? LanguageIni->ReadString("General", "Language") : QString());

    for (QWidget* widget : QApplication::allWidgets()) {
        // Forms update themselves, also those inside other windows. Of the rest, only windows with
        // a name and no parent are taken, as the name is their section.
        if (auto* form = qobject_cast<TNyCustomForm*>(widget))
            form->UpdateLanguage();
        else if (widget->isWindow() && !widget->parentWidget() && !widget->objectName().isEmpty())
            LocalizeComponents({widget}, LanguageIni.get());
    }
    return LanguageIni != nullptr;
}

void LocalizeComponents(const QList<QWidget*>& Components, const IniFile* Ini) {
    // Ini may be null: TextMemory then brings back the English texts it has recorded.
    for (QWidget* form : Components) {
        if (!form) continue;
        const QString name = form->objectName();
        if (const auto title =
                TextMemory(form, "title").Choose(form->windowTitle(), entry(Ini, name, name + ".Caption")))
            form->setWindowTitle(*title);
        localizeTree(form, Ini, name);
    }
}

QStringList LocalizeLines(const QString& Form, const QString& Name, const QStringList& defaults) {
    QStringList lines = defaults;
    // Keys run from "Main.Steps.lines[0]" on. The defaults set the number of lines; more in the
    // file are not read. Nothing is remembered, so the caller passes the English lines each time.
    for (int i = 0; i < lines.size(); ++i)
        lines[i] = entry(LanguageIni.get(), Form, QStringLiteral("%1.%2.lines[%3]").arg(Form, Name).arg(i))
                       .value_or(lines[i]);
    return lines;
}

void ExpandLineBreakMarks(QString& Text) {
    // "One*|*Two" becomes two lines.
    Text.replace(QLatin1String("*|*"), QLatin1String("\n"));
}
