#pragma once

#include <QStringList>
#include <functional>

/// Packs and unpacks ZIP archives. Unpacking writes only files in the target folder. It refuses links, and
/// entries whose names lead out of that folder.
class ZipArchive {
public:
    /// Questions during the work, asked in the thread that unpacks.
    struct Questions {
        /// Asks for a password. An empty answer cancels, or only leaves out the present entry when another
        /// encrypted one has been opened. `again`: the last password was wrong.
        std::function<QString(bool again)> password;
        /// Gets the percent done, and returns false to cancel.
        std::function<bool(int percent)> goOn;
    };
    enum class Outcome { Unpacked, Cancelled, Failed, NoSpace };
    /// The ending of a file that has only the readable part of a damaged entry. An empty file with just this
    /// name means that other entries have left nothing.
    static constexpr char Remains[] = ".left-out";

    /// Unpacks an archive into an existing folder. Failed: `problem` names the archive and the reason.
    /// `leftOut` gets the entries that are damaged or refused, each with its reason; all others are unpacked.
    /// For a worker.
    static Outcome Unpack(const QString& archive, const QString& target, const Questions& questions,
                          QString& problem, QStringList* leftOut = nullptr);
    /// Why nothing was unpacked, in the user's language. UI thread.
    static QString InWords(Outcome outcome, const QString& problem);

    /// Makes an archive of these files, without their folders. With a password, the archive is encrypted in a
    /// way that every ZIP program knows. `goOn` gets the percent done. False when `goOn` returned false;
    /// throws Error. For a worker.
    static bool Pack(const QString& archive, const QStringList& files, const QString& password,
                     const std::function<bool(int percent)>& goOn);
};
