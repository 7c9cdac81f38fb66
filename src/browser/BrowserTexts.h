#pragma once

#include <QStringList>

/// Texts of the browser's messages, by their line in the language file.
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

/// Takes them from the language file; the browser calls it whenever the language changes.
void LoadBrowserTexts();

/// With the values put in place of "%s" and "%d".
QString BrowserText(BrowserMessage message, const QStringList& values = {});

/// For what a study is used, as Archive::UsesOf says it.
QString UsesText(const QStringList& uses);

/// The texts of the list "Localize".
enum class BrowserWord { Loading = 1, NotUnlocked = 5 };
QString BrowserText(BrowserWord word);
