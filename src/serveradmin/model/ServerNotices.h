#pragma once

#include <QList>
#include <QString>
#include <QStringList>

/// News of the storage server for people who do not read its log: that it does not start, that it refuses
/// objects, that copies were not sent on. The server writes them into a file beside its configuration, where
/// each user's viewer finds the new ones.
struct ServerNotice {
    QString kind;        ///< one of the kinds below
    QStringList values;  ///< in the order that is given behind each kind
    qint64 time = 0;     ///< milliseconds since 1970; grows from notice to notice

    // The kinds of notices, and their values.
    static constexpr char portTaken[] = "PortTaken";                        ///< port
    static constexpr char cannotStart[] = "CannotStart";                    ///< reason
    static constexpr char configurationDamaged[] = "ConfigurationDamaged";  ///< file
    static constexpr char databaseDamaged[] = "DatabaseDamaged";
    static constexpr char databaseProblem[] = "DatabaseProblem";  ///< reason
    static constexpr char objectsRefused[] = "ObjectsRefused";    ///< AE title of the sender, number, reason
    static constexpr char otherPatient[] = "OtherPatient";        ///< AE title of the sender, study UID
    static constexpr char notForwarded[] = "NotForwarded";        ///< destination, study UID, number of files

    static constexpr char kindNotForwarded[] = "KindNotForwarded";  ///< destination, SOP class UID
    static constexpr char nodeSilent[] = "NodeSilent";              ///< destination that does not answer

    /// Makes the file of the notices. Call at the server's start, while there is room on the disc.
    static void Prepare();
    /// Adds a notice. Notices that differ only in their number become one, with the sum. From any thread.
    static void Tell(const char* kind, const QStringList& values);
    /// The notices after this time, the oldest first.
    static QList<ServerNotice> After(qint64 time);

    /// The time of the last notice that somebody has seen. All earlier ones count as seen, too.
    static qint64 LastSeen();
    static void SetSeen(qint64 time);
};
