#pragma once

#include <functional>

/// What the e-mail window asks of the program that it runs in. The study browser implements it.
class IReceivedFiles {
public:
    virtual ~IReceivedFiles() = default;
    /// Lists what lies in the folder of received files; `then` tells whether studies were found.
    virtual void ScanReceivedFiles(std::function<void(bool found)> then) = 0;
    /// Takes the studies that it has listed last into the database: the folder is emptied for the next mail.
    /// `then` tells whether all of them are there, also when the user has cancelled.
    virtual void KeepReceivedStudies(std::function<void(bool kept)> then) = 0;
};
