/*
 * Fills the table in two layers: SetDefaults puts in the built-in texts, and Load then overwrites
 * those whose numbers occur in the language file. A number that the file lacks keeps its English
 * text, and a file that cannot be used costs only the translation. The constructor runs both
 * steps, so the table can be used as soon as it exists.
 */
#include "serveradmin/steward/CaptionTable.h"

#include <QFileInfo>
#include <QRegularExpression>

#include "core/IniFile.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/TextUtilities.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {

const QString kSection = QStringLiteral("[Steward]");

void complain(const QString& text) {
    ShowMessage(nullptr, {.text = text, .caption = "Language error", .type = QMessageBox::Critical});
}

}  // namespace

CCaptionTable::CCaptionTable() {
    SetDefaults();
    const auto language = LanguageFile();
    // Without a language file, or with one that has no name, custom.ini in the configuration
    // folder is taken.
    const QString path = language && !language->FileName().isEmpty()
                             ? language->FileName()
                             : QString::fromStdString(GetConfigurationPath()) + "custom.ini";
    // Reported here, because Load passes over a missing file in silence.
    if (!QFileInfo::exists(path))
        complain(QStringLiteral("Can't find language file '%1'!\nThe default english captions will be used.")
                     .arg(QFileInfo(path).fileName()));
    Load(path);
}

void CCaptionTable::SetDefaults() {
    m_captions.clear();
    for (const auto& [id, text] : BuiltInCaptions()) m_captions[id] = QString::fromLatin1(text);
}

void CCaptionTable::Load(const QString& path) {
    const IniFile file(path);
    if (file.FileState() == IniFile::Missing) return;
    if (file.FileState() == IniFile::Unreadable) {
        complain(QStringLiteral("Error exception while reading the language file '%1'!\n"
                                "Default english captions will be used.")
                     .arg(path));
        return;
    }
    const QStringList lines = file.ToText().split(QRegularExpression("\r?\n"));
    // Ends on the line of the section's name itself. The last loop therefore steps forward before
    // it reads.
    qsizetype line = 0;
    while (line < lines.size() && !lines[line].contains(kSection)) ++line;
    if (line == lines.size()) {
        complain(QStringLiteral("Error while reading the language file '%1'!\nCan not find the section "
                                "'%2'.\nDefault english captions will be used.")
                     .arg(path, kSection));
        return;
    }
    // A "[" anywhere ends the section, also within a text.
    while (++line < lines.size() && !lines[line].contains('[')) ReadLine(lines[line]);
}

void CCaptionTable::ReadLine(const QString& line) {
    // The first point and the first "=" count: "Steward.102=Not saved. Why?" gives the number 102
    // and the text "Not saved. Why?". Later ones belong to the text.
    const qsizetype equals = line.indexOf('='), point = line.indexOf('.');
    if (!line.contains("Steward.") || equals < 0) return;
    QString text = line.mid(equals + 1).trimmed();
    text.remove('\t');
    SetCaption(TextToInteger(line.mid(point + 1, equals - point - 1).toUtf8().constData()), text);
}

QString CCaptionTable::GetCaption(int id) const {
    const auto found = m_captions.find(id);
    return found == m_captions.end() ? QStringLiteral("???") : found->second;
}

void CCaptionTable::SetCaption(int id, QString text) {
    // Japanese character sets show the backslash as a yen sign, so a translated file may hold
    // either one before the "n".
    text.replace(QStringLiteral("\u00A5n"), QStringLiteral("\n"));
    text.replace(QStringLiteral("\\n"), QStringLiteral("\n"));
    m_captions[id] = text;
}
