#pragma once

#include <QString>

/// Space kept for the day when the disc is full. Without it the database could not be opened then, and nobody
/// could delete a study to make room.
class DiscReserve {
public:
    explicit DiscReserve(const QString& databaseFolder);

    /// Makes the reserve again, as large as half of what is free allows.
    void keep() const;
    /// Gives it up if the disc is full. True when there is space now that was not there before.
    bool releaseOnFullDisc() const;

private:
    QString m_path;
};
