#pragma once

#include <QString>

/// The folders and files of a first start.
class Installation {
public:
    /// Makes the folders and default files that the installation lacks. Folders of this user alone are closed
    /// to others. A new server.xml has the settings of an older server.ini, or a port that this user may
    /// open. Existing files are never changed. Every program calls this before it reads any setting. Programs
    /// that start at the same moment wait for each other. Costs a few milliseconds when nothing is missing.
    /// False when the installation cannot be used: `error` then has the reason, and the program should end.
    static bool prepare(QString* error = nullptr);

    /// Closes all files that this program makes from now on to others than its user, or machine-wide to
    /// others than the group of all users. For a program that stores patients' data in any folder of the
    /// settings.
    static void closeFilesToOthers();

    /// The text of a server.xml for this port, with every folder of this installation.
    static QByteArray serverConfiguration(int port);

    /// A port for the server: the standard one, or else the first free one from 11112 on. The port in the
    /// server's last settings counts as free. Any other stays reserved as long as this process lives, so that
    /// the next call gets another one, in other processes, too. 0 when there is none.
    static int choosePort();
};
