#pragma once

#include <QStringList>

/// The browser's messages, in the order of their lines in the language file.
enum class BrowserMessage {
    DeleteQuestion,
    SomeAreLocked,
    NoArchiveSelected,
    NotFullySupported,
    UnknownSyntax,
    JobMustNotStop,
    StillSending,
    InUse,
    NotDeleted,
    NotRetrieved,
    ServerNotRunning,
    SendingFailed,
    NothingFound,
    ImagesMissing,
    NoReceivingNode,
    NoDicomFiles,
    FilesCopied,
    MoveInto,
    Count
};

/// Reads the texts from the language file. The browser calls it whenever the language changes.
void LoadBrowserTexts();

/// The text with the values in place of "%s" and "%d".
QString BrowserText(BrowserMessage message, const QStringList& values = {});

/// The purposes that Archive::UsesOf names, in the user's language.
QString UsesText(const QStringList& uses);

/// Texts of the list "Localize" in the language file.
enum class BrowserWord { Loading = 1, NotUnlocked = 5 };
QString BrowserText(BrowserWord word);
