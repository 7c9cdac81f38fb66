#pragma once

#include <QString>

/// The folders and files of a first start.
class Installation {
public:
    /// Makes what an installation needs and lacks: folders, those of this user closed to all others, default
    /// files, server.xml with what an older server.ini says, or with a port that this user may open. Existing
    /// files are never touched. Every program calls it before it reads any setting; programs that start at
    /// the same moment wait for each other. Costs a few milliseconds when nothing is missing. False when the
    /// data folder cannot be used; `error` then names it and the reason, and the program should end.
    static bool prepare(QString* error = nullptr);

    /// Everything that this program makes from now on can be read by its user alone, machine-wide by the
    /// group of all users: for a program that keeps patients' data wherever it is told to.
    static void closeFilesToOthers();

    /// The text of a server.xml for this port, with every folder of this installation.
    static QByteArray serverConfiguration(int port);

    /// A port for the server: the standard one, or else the first free one from 11112 on. The port in the
    /// server's last settings counts as free. Any other stays reserved as long as this process lives, so that
    /// the next call gets another one, in other processes, too. 0 when there is none.
    static int choosePort();
};
