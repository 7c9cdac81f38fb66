#pragma once

#include <QStringList>
#include <functional>

/// ZIP archives. Those from outside write nothing but files in the target folder: entries whose names lead
/// out of it, and links, are refused.
class ZipArchive {
public:
    /// Both are called in the thread that unpacks.
    struct Questions {
        /// An empty answer cancels, or, when another entry has been opened before, leaves out the one that is
        /// asked for. `again`: the one before was wrong.
        std::function<QString(bool again)> password;
        /// Percent done; false cancels.
        std::function<bool(int percent)> goOn;
    };
    enum class Outcome { Unpacked, Cancelled, Failed, NoSpace };
    /// What could be read of a damaged entry stands where it belongs, with this behind its name. A file of
    /// this name alone: of others nothing could be read.
    static constexpr char Remains[] = ".left-out";

    /// For a worker. The target folder exists. Failed: `problem` names the archive and the reason. `leftOut`:
    /// entries that are damaged or refused, each with its reason; the others are there.
    static Outcome Unpack(const QString& archive, const QString& target, const Questions& questions,
                          QString& problem, QStringList* leftOut = nullptr);
    /// Why there is nothing, in the user's language. UI thread.
    static QString InWords(Outcome outcome, const QString& problem);

    /// Makes an archive of these files, without their folders. A password protects them as every ZIP program
    /// understands it. False when `goOn` (percent done) said so; throws Error. For a worker.
    static bool Pack(const QString& archive, const QStringList& files, const QString& password,
                     const std::function<bool(int percent)>& goOn);
};
