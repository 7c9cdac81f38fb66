#pragma once

#include <QList>
#include <QString>
#include <QStringList>
#include <memory>

#include "core/IniFile.h"

class QWidget;

/// The loaded language file; null: every text stays English. It never changes: another language is another
/// object. Any thread.
std::shared_ptr<const IniFile> LanguageFile();
/// Forgets the language file, so that later texts are English.
void ForgetLanguage();

/// Translates texts that code builds. Any thread, as workers write on pictures, too.
class TNyLocalize {
public:
    /// The text of `Key` in section "Localize", `Default` when the file or the key is missing.
    static QString Localize(const QString& Key, const QString& Default);
    /// The text of a key in a form's own section: Localize("MailSettingsForm",
    /// "MailSettingsForm.Localize.Lines[2]", "Light (lossless)").
    static QString Localize(const QString& Form, const QString& Key, const QString& Default);
};

/// The file, or null when it does not exist.
std::unique_ptr<IniFile> OpenLanguageIni(const QString& FileName);

/// Loads the language file and gives its texts to every open window. False, and English texts, when it cannot
/// be read.
bool ReadLanguageIni(const QString& FileName);

/// Translates each window, the widgets that it holds and the commands of its table, by their objectNames.
/// What the file does not name gets its English text back. Child windows have sections of their own and are
/// left out. Widgets that show data instead of a fixed text have no objectName, or "translated" = false.
void LocalizeComponents(const QList<QWidget*>& Components, const IniFile* Ini);

/// Translates a list of texts that a form's code uses. The file has them under `<Form>.<Name>.lines[<i>]`;
/// missing ones stay English, as in `defaults`.
QStringList LocalizeLines(const QString& Form, const QString& Name, const QStringList& defaults);

/// Replaces "*|*" by a line break.
void ExpandLineBreakMarks(QString& Text);
