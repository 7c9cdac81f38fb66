#pragma once

#include <QString>
#include <functional>

/// What the e-mail window asks of the program that it runs in. The study browser implements it.
class IReceivedFiles {
public:
    virtual ~IReceivedFiles() = default;
    /// Makes a folder for the files of a mail. It is deleted when the program ends, or when the studies of
    /// another mail are listed while none from this folder is open.
    virtual QString NewFolder() = 0;
    /// Lists the studies in `folder`; `then` learns whether there are any.
    virtual void ScanReceivedFiles(const QString& folder, std::function<void(bool found)> then) = 0;
    /// Copies the studies that were listed last into the database, since their folder will be deleted. `then`
    /// learns whether all of them are there, also when the user has cancelled.
    virtual void KeepReceivedStudies(std::function<void(bool kept)> then) = 0;
};
