/*
 * Updates an editable language file by a three-way comparison of the copy, the shipped file it
 * came from (".original") and the file shipped now. RenewLanguageCopy sends a readable copy to
 * renew(), and replaces a missing or damaged one. The original is written after the copy, so an
 * interrupted run can be made up for by the next one.
 */
#include "ui/language/LanguageCopy.h"

#include <QFile>

#include "core/Files.h"
#include "core/IniFile.h"
#include "core/Logger.h"
#include "platform/Folders.h"

namespace {

QString shippedFile(const QString& language) {
    return Folders::languages() + language + ".ini";
}

QString languageOf(const IniFile& texts) {
    return texts.ReadString("General", "Language");
}

QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

void takeShipped(const QString& copy, const QString& original, const QString& language) {
    const QByteArray texts = contentOf(shippedFile(language));
    // Should the second write fail, the next run finds the copy equal to the shipped file and only
    // has to write the original.
    WriteFile(copy, texts);
    WriteFile(original, texts);
}

// Copies the texts that somebody has edited from `edited` into `shipped`.
void bringOver(const IniFile& edited, const IniFile& original, IniFile& shipped) {
    // With "Close" in the original, an unedited "Close" yields to a newly shipped "Close window",
    // while an edited "Shut" is kept.
    for (const QString& section : edited.ReadSections())
        for (const auto& [key, text] : edited.ReadSectionValues(section))
            if (!original.ValueExists(section, key) || original.ReadString(section, key) != text)
                shipped.WriteString(section, key, text);
}

void renew(const QString& copy, const IniFile& texts) {
    const QString language = languageOf(texts), originalPath = copy + ".original";
    const QByteArray shippedTexts = contentOf(shippedFile(language));
    if (shippedTexts.isEmpty()) return;  // the suite has no such language
    const bool isShipped = contentOf(copy) == shippedTexts;
    // The copy already rests on the present shipped file, so its differences are edits and stay.
    if (contentOf(originalPath) == shippedTexts) return;
    const IniFile original(originalPath);
    if (isShipped) return WriteFile(originalPath, shippedTexts);
    // An original in another language cannot tell which texts were edited.
    if (languageOf(original) != language) {
        WriteFile(copy + ".old", contentOf(copy));
        takeShipped(copy, originalPath, language);
        return TLogger::getInstance()->Log(
            LOG_WARNING, "Language",
            copy + " gave way to the texts of this version. What was edited in it stands in " + copy +
                ".old");
    }
    IniFile renewed(shippedFile(language));
    bringOver(texts, original, renewed);
    // If saving fails, the old original stays, and the next run can still find the edits.
    if (renewed.SaveAs(copy)) WriteFile(originalPath, shippedTexts);
}

}  // namespace

bool RenewLanguageCopy(const QString& copy, const QString& chosenLanguage) {
    try {
        const IniFile texts(copy);
        if (texts.FileState() == IniFile::Loaded && texts.SectionExists("General")) {
            renew(copy, texts);
            return true;
        }
        const bool wasThere = QFile::exists(copy);
        const QString language = QFile::exists(shippedFile(chosenLanguage)) ? chosenLanguage : "English";
        // A damaged copy is overwritten only once it has been kept under another name. A missing
        // one is simply created, which counts as success.
        if (!wasThere || !KeepUnreadableFile(copy).isEmpty()) takeShipped(copy, copy + ".original", language);
        return !wasThere;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Language", e, copy);
        // An error is only logged; the result is false just for a copy that was there but could
        // not be used.
        return true;
    }
}
