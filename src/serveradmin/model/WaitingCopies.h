#pragma once

#include <QList>
#include <QString>
#include <string>

/// The copies of one received association that one node is still to get, noted in a file beside the server's
/// configuration: the next start of a server that was killed tells what never arrived, and Steward knows what
/// a restart would give up. Nothing is sent by these notes. An object of this class belongs to one owner, who
/// guards it; the files can be read at any time.
class WaitingCopies {
public:
    struct Copies {
        QString destination, study;
        int count = 0;
    };

    WaitingCopies(const std::string& name, const std::string& destination);
    /// Nothing waits any more, or somebody has told what was left.
    ~WaitingCopies();

    void Add(const std::string& study);
    void Remove(const std::string& study);

    /// All that wait now, by node and study.
    static QList<Copies> All();
    /// The same at a server's start, when they are those of a former one; the notes go.
    static QList<Copies> TakeFormer();

private:
    void note(const std::string& line) const;

    const QString m_file;
};
