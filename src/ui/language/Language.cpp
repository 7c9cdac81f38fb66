#include "ui/language/Language.h"

#include <QApplication>
#include <QFileInfo>
#include <QLibraryInfo>
#include <QLocale>
#include <QPointer>
#include <QTranslator>
#include <mutex>

#include "core/IniFile.h"
#include "core/Logger.h"
#include "platform/Folders.h"
#include "ui/NyForm.h"
#include "ui/language/LanguageEntry.h"
#include "ui/language/TextRecorder.h"

namespace {

// A lock in place of std::atomic<std::shared_ptr>: GCC 12 does not order its reads against changes.
std::mutex loading;
std::shared_ptr<const IniFile> loaded;

void setLoaded(std::shared_ptr<const IniFile> texts) {
    const std::lock_guard lock(loading);
    loaded.swap(texts);
}

// Translates Qt's own texts: file dialogs, the edit menu of fields.
void translateQt(const QString& language) {
    static QTranslator* translator = nullptr;
    if (translator) QCoreApplication::removeTranslator(translator);
    delete translator;
    translator = nullptr;

    const auto locales =
        QLocale::matchingLocales(QLocale::AnyLanguage, QLocale::AnyScript, QLocale::AnyTerritory);
    for (const QLocale& locale : locales) {
        if (locale.nativeLanguageName().compare(language, Qt::CaseInsensitive) != 0) continue;
        translator = new QTranslator(qApp);
        if (translator->load(locale, "qtbase", "_", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
            QCoreApplication::installTranslator(translator);
        return;
    }
}

// Adds texts that the installation's copy of a language file lacks, from the file that was shipped. The copy
// is kept for years, while new windows bring new texts.
void fillGaps(IniFile& texts) {
    const IniFile shipped(Folders::languages() + texts.ReadString("General", "Language") + ".ini");
    for (const QString& section : shipped.ReadSections())
        for (const auto& [key, text] : shipped.ReadSectionValues(section))
            if (!texts.ValueExists(section, key)) texts.WriteString(section, key, text);
}

}  // namespace

std::shared_ptr<const IniFile> LanguageFile() {
    const std::lock_guard lock(loading);
    return loaded;
}

void ForgetLanguage() {
    setLoaded({});
    translateQt({});
}

std::optional<QString> LanguageEntry(const IniFile* ini, const QString& section, const QString& key) {
    // An entry with this value counts as missing, so a file can say that it has no text.
    static const QString noText = QStringLiteral("{A7879CB1-A161-489D-BDE4-78FC26FFBE8D}");
    const QString text = ini ? ini->ReadString(section, key, noText) : noText;
    return text == noText ? std::nullopt : std::optional(text);
}

QString TNyLocalize::Localize(const QString& Key, const QString& Default) {
    return Localize("Localize", Key, Default);
}

QString TNyLocalize::Localize(const QString& Form, const QString& Key, const QString& Default) {
    TextRecorder::Note(Form, Key, Default);
    auto text = LanguageEntry(LanguageFile().get(), Form, Key);
    if (!text) return Default;
    ExpandLineBreakMarks(*text);
    return *text;
}

QStringList LocalizeLines(const QString& Form, const QString& Name, const QStringList& defaults) {
    QStringList lines = defaults;
    for (int i = 0; i < lines.size(); ++i) {
        const QString key = QStringLiteral("%1.%2.lines[%3]").arg(Form, Name).arg(i);
        TextRecorder::Note(Form, key, lines[i]);
        lines[i] = LanguageEntry(LanguageFile().get(), Form, key).value_or(lines[i]);
    }
    return lines;
}

void ExpandLineBreakMarks(QString& Text) {
    Text.replace(QLatin1String("*|*"), QLatin1String("\n"));
}

std::unique_ptr<IniFile> OpenLanguageIni(const QString& FileName) {
    return QFileInfo(FileName).isFile() ? std::make_unique<IniFile>(FileName) : nullptr;
}

bool ReadLanguageIni(const QString& FileName) {
    std::shared_ptr<IniFile> texts = OpenLanguageIni(FileName);
    if (texts && texts->FileState() != IniFile::Loaded) texts.reset();
    if (!texts)
        TLogger::getInstance()->LogError(
            QStringLiteral("%1 could not be loaded.").arg(QFileInfo(FileName).fileName()));
    if (texts) fillGaps(*texts);
    setLoaded(texts);
    // This comes before the windows get their texts, since Qt notifies each of them, and some then take Qt's
    // own texts.
    translateQt(texts ? texts->ReadString("General", "Language") : QString());

    // The pointers are guarded, since a form may delete its widgets and make them anew.
    QList<QPointer<QWidget>> windows;
    for (QWidget* widget : QApplication::allWidgets())
        if (qobject_cast<TNyCustomForm*>(widget) || (widget->isWindow() && !widget->parentWidget()))
            windows << widget;
    for (const QPointer<QWidget>& window : std::as_const(windows)) {
        if (auto* form = qobject_cast<TNyCustomForm*>(window.data()))
            form->UpdateLanguage();
        else if (window && !window->objectName().isEmpty())
            LocalizeComponents({window}, texts.get());
    }
    return texts != nullptr;
}
