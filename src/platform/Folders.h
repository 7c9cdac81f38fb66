#pragma once

#include <QString>

/// Where everything of an installation lies. All folders are absolute and end with "/"; only temp() is
/// created here, the others by Installation::prepare(). The environment variable TESSARO_ROOT puts a whole
/// installation under one folder; it is read at each call, so a test can have an installation of its own.
/// Needs no application object, and may be called from any thread.
class Folders {
public:
    /// The name in folders, locks and captions: the one that the module "vendor" gives, else "Tessaro", in
    /// the disc edition "Pellam".
    static QString productName();

    /// Makes this program the edition that runs from a disc: it takes the disc viewer's name, and its data
    /// folder is a new one below temp(), removed with the process. Called first of all, before any other
    /// operation.
    static void useDiscEdition();
    static bool isDiscEdition();

    /// Folders beside the running program; read only.
    static QString program();
    static QString library();
    static QString languages();
    static QString styles();
    static QString defaults();
    static QString discFiles();

    /// Folders that all programs and users of the installation share.
    static QString data();
    static QString config();
    static QString hangings();
    static QString logs();
    static QString siteDiscFiles();
    static QString server();  ///< the storage server's configuration, for all who read or write it
    /// The last server configuration that could be read: programs use it while server.xml is damaged.
    static QString lastServerConfiguration();
    static QString database();
    static QString run();

    /// What only an administrator may set, such as programs to run: /etc/Tessaro/ machine-wide, otherwise
    /// data().
    static QString administration();
    /// What each user sets for himself, including secrets: userConfig() machine-wide, otherwise data().
    static QString personal();

    /// The user's own folders.
    static QString userConfig();
    static QString userCache();
    static QString documents();
    /// Temporary files; made with access for the user alone.
    static QString temp();

    /// True when data() serves all users of the machine, who then share it as members of one group.
    static bool isMachineWide();
};
