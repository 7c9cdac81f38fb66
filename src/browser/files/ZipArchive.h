#pragma once

#include <QString>
#include <functional>

/// Unpacks a ZIP archive. Entries whose names lead out of the target folder, and links, are refused.
class ZipArchive {
public:
    /// Both are called in the thread that unpacks.
    struct Questions {
        /// An empty answer cancels. `again`: the one before was wrong.
        std::function<QString(bool again)> password;
        /// Percent done; false cancels.
        std::function<bool(int percent)> goOn;
    };
    enum class Outcome { Unpacked, Cancelled, Failed };

    /// For a worker. The target folder exists. Failed: `problem` names the archive and the reason.
    static Outcome Unpack(const QString& archive, const QString& target, const Questions& questions,
                          QString& problem);
};
