#pragma once

#include <QList>
#include <QString>
#include <string>

/// Notes which copies of one received association one node has still to get, in a file beside the server's
/// configuration. So a server that was killed reports at its next start what never arrived, and Steward knows
/// what a restart would give up. The notes are for people only: nothing is sent because of them. One thread
/// at a time uses an object; the files can be read at any time.
class WaitingCopies {
public:
    struct Copies {
        QString destination, study;
        int count = 0;
    };

    WaitingCopies(const std::string& name, const std::string& destination);
    /// Deletes the notes: nothing waits any more, or the rest has been reported.
    ~WaitingCopies();

    void Add(const std::string& study);
    void Remove(const std::string& study);

    /// All copies that wait now, by node and study.
    static QList<Copies> All();
    /// Returns the copies that a former server has left, and deletes the notes. Call at a server's start.
    static QList<Copies> TakeFormer();

private:
    void note(const std::string& line) const;

    const QString m_file;
};
