/*
 * Keeps the browser's messages and words in two lists that start in English and are replaced by
 * the language file's lines. BrowserText looks a text up by the number of its enum value, so list
 * order and enum order have to agree.
 */
#include "browser/BrowserTexts.h"

#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// A new line goes in at the same place as its BrowserMessage value; placed elsewhere, it shifts
// the texts after it.
const QStringList englishMessages{
    "Do you really want to delete the selected data from the local database?",
    "%d of these studies are locked. They are deleted, too.",
    "No Network archive is selected.",
    "The DICOM format of the study %s is not fully supported. Try to import anyway?",
    "Unknown Transfer Syntax. The study can not be imported.",
    "A job is still running that must not be interrupted. Please wait until it is finished or cancel it "
    "first.",
    "Data are still being sent. Do you want to stop this and close the program?",
    "The following studies are in use and are left out:",
    "The following data could not be deleted completely:",
    "Not everything could be retrieved:",
    "The local storage server is not running. Images cannot be received.",
    "Sending to %s failed. See the job list for details.",
    "No matching study was found in the local database.",
    "Some images are missing.",
    "No receiving node is configured",
    "No DICOM files were found.",
    "%d files were copied, %d could not be copied.",
    "Move %s into %s"};

// The blanks keep the positions: Loading is 1 and NotUnlocked is 5.
const QStringList englishWords{{}, "Loading...", {}, {}, {}, "The encrypted files could not be unlocked."};

QStringList messages = englishMessages, words = englishWords;

}  // namespace

void LoadBrowserTexts() {
    messages = LocalizeLines("StudyBrowserForm", "Messages", englishMessages);
    words = LocalizeLines("StudyBrowserForm", "Localize", englishWords);
}

QString BrowserText(BrowserMessage message, const QStringList& values) {
    return FillPlaceholders(messages[int(message)], values);
}

QString UsesText(const QStringList& uses) {
    QStringList texts;
    // The name becomes a key, "imported" giving "UseImported", and is itself the fallback text.
    for (const QString& use : uses)
        texts << TNyLocalize::Localize("Use" + use.left(1).toUpper() + use.mid(1), use);
    return texts.join(", ");
}

QString BrowserText(BrowserWord word) {
    return words[int(word)];
}
