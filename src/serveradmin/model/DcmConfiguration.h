#pragma once

#include <cstdint>
#include <string>

#include "serveradmin/model/DcmRoutingList.h"

/// Everything that server.xml holds. A member's path is the place in the file: server.general.port is the
/// attribute "port" of the element "general" in "server". Values are read and changed directly;
/// ConfigurationKeys.cpp has their bounds. One object belongs to one thread at a time.
class DcmConfiguration {
public:
    struct Logging {
        bool enabled = true;
        int loglevel = 30000;  ///< 0 logs every step, 60000 nothing, in steps of 10000; 30000: warnings
        std::string logfile;
        int maxsize = 10485760;  ///< bytes of one file before it rolls over
        int count = 5;           ///< files kept

        bool operator==(const Logging&) const = default;
    };

    struct Server {
        struct General {
            std::string aetitle = "SERVER";
            uint16_t port = 104;
            std::string imagebox;   ///< empty: the folder of GetDefaultDatabasePath
            std::string database;   ///< empty: the image box; "direct": nothing is registered
            int storageformat = 0;  ///< 0: in the syntax of storagexfer, 1: as received
            /// 0 explicit, 1 implicit, 2 JPEG, 3 JPEG 2000, 4 JPEG-LS, 5 RLE; all lossless.
            int storagexfer = 0;

            bool operator==(const General&) const = default;
        } general;
        Logging logging;
        struct Control {
            int mode = 0;  ///< 0 application, 1 service

            bool operator==(const Control&) const = default;
        } control;
        struct AssocControl {
            int mode = 2;  ///< 0 accept all, 1 implicit VR only, 2 as `profile` says
            std::string configfile;
            std::string profile = "Default";

            bool operator==(const AssocControl&) const = default;
        } assoccontrol;
        struct Advanced {
            int acsetimeout = 30;  ///< seconds, like all time-outs here
            int dimsetimeout = 0;  ///< 0 waits without limit
            int sendtimeout = 60;
            int receivetimeout = 60;
            int maxpdu = 131072;  ///< bytes that senders may put into one PDU: more are faster
            int maxassociations = 30;
            bool thumbnailenabled = false;
            int thumbnailwidth = 200;
            bool multithreaded = true;
            bool ignoreparsingerrors = false;
            bool enablehostlookup = false;
            bool uidpadding = false;
            bool oneimageperseries = false;
            bool enablenewvr = true;
            bool disableCP246 = false;
            bool datapadding = false;
            int filepadding = 0;
            int itempadding = 0;
            int grouplengthencoding = 3;  ///< 0 unchanged, 1 without, 2 with, 3 recalculated
            int encodingtype = 0;         ///< length of sequences and items: 0 explicit, 1 undefined
            bool addcharset = false;
            std::string charset;

            bool operator==(const Advanced&) const = default;
        } advanced;

        bool operator==(const Server&) const = default;
    };

    struct Overflow {
        struct General {
            int mode = 0;  ///< 0 off, 1 by receiving date
            int maxdayslocal = 0;

            bool operator==(const General&) const = default;
        } general;

        bool operator==(const Overflow&) const = default;
    };

    struct AutoRouting {
        struct General {
            bool enabled = false;
            int mode = 0;  ///< calling AE title: 0 the server's own, 1 `aetitle`, 2 the sender's
            std::string aetitle = "SERVER";
            int connectiontimeout = -1;
            int acsetimeout = 30;
            int dimsetimeout = 0;
            int maxpdu = 16384;
            int jpegquality = 90;
            int j2kratio = 10;
            bool createinstanceuid = false;
            bool converttosc = false;

            bool operator==(const General&) const = default;
        } general;
        Logging logging;

        bool operator==(const AutoRouting&) const = default;
    };

    Server server;
    Overflow overflow;
    AutoRouting autorouting;
    /// The rules, and the settings of "autorouting/general" that go with them.
    DcmRoutingList routing;

    /// Sets all defaults. The folders are those of this installation.
    DcmConfiguration();

    /// Reads a file. Values that are missing or out of range stay as they were, unless
    /// ConfigurationKey::absent replaces them, and faulty rules are skipped. False, with the reason in
    /// GetError, when the file is no configuration; then nothing has changed. False also for a missing file,
    /// which is written with the present values.
    bool Load(const std::string& path);
    /// Reads this installation's own file. If it is damaged, its last readable copy is used: then the result
    /// is true, and GetError still has the reason.
    bool LoadOwn();
    /// Keeps a copy of the installation's file, in case it is damaged later.
    static void KeepOwn();
    /// Writes everything. On failure a former file stays as it was, and GetError tells the reason.
    bool Save(const std::string& path);

    /// Takes over what another program may have changed: each value that still equals the one in `before`
    /// gets the value in `now`.
    void FollowUnchanged(DcmConfiguration before, DcmConfiguration now);

    /// Keeps the digest of the password; an empty one removes it.
    void SetPassword(const std::string& password);
    bool HasPassword() const { return !m_passwordDigest.empty(); }
    /// The stored digest, 32 small hexadecimal digits.
    const std::string& GetPassword() const { return m_passwordDigest; }
    static bool CheckPassword(const std::string& digest, const std::string& password);

    const std::string& GetError() const { return m_error; }
    void SetError(const std::string& error) { m_error = error; }

    /// The folders in which images and database are stored, also when the settings leave them empty. The
    /// second can be "direct", when there is no database.
    std::string ImageBoxFolder() const;
    std::string DatabaseFolder() const;

    bool operator==(const DcmConfiguration& other) const;

private:
    bool fail(const std::string& error);

    std::string m_passwordDigest;
    std::string m_error;
};

/// The largest PDU size that may be configured.
constexpr int GetMaxPDULimit() {
    return 131072;
}
