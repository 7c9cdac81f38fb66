#pragma once

#include <QString>

/// Space kept for the day when the disc is full. Without it the database could not be opened then, and nobody
/// could delete a study to make room.
class DiscReserve {
public:
    explicit DiscReserve(const QString& databaseFolder);

    /// Makes the reserve anew when it is missing or too small. It takes at most half of the free space.
    void keep() const;
    /// Deletes the reserve if the disc is full. True when that has made space.
    bool releaseOnFullDisc() const;

private:
    QString m_path;
};
