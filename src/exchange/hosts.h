#pragma once

#include <QString>
#include <functional>

/// What the e-mail window asks of the program that it runs in. The study browser implements it.
class IReceivedFiles {
public:
    virtual ~IReceivedFiles() = default;
    /// A new folder for the files of a mail. It goes when the studies of another mail are listed and none of
    /// its own is open, or with the program.
    virtual QString NewFolder() = 0;
    /// Lists what lies in that folder; `then` tells whether studies were found.
    virtual void ScanReceivedFiles(const QString& folder, std::function<void(bool found)> then) = 0;
    /// Takes the studies that it has listed last into the database, since their folder will go.
    /// `then` tells whether all of them are there, also when the user has cancelled.
    virtual void KeepReceivedStudies(std::function<void(bool kept)> then) = 0;
};
