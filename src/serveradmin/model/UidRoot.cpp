/*
 * Finds the prefix for new UIDs in installation.ini and derives repeatable UIDs from a hash of a
 * text.
 */
#include "serveradmin/model/UidRoot.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcuid.h>

#include <QCryptographicHash>
#include <QtEndian>

#include "platform/OutsideNames.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/TextUtilities.h"

std::string GetUidRoot() {
    std::vector<KeyValueSection> sections;
    ReadKeyValueFile(GetConfigurationPath() + "installation.ini", sections);
    // A file that cannot be read leaves no sections, so the toolkit's root is used. The reader has
    // put names into capitals.
    for (const KeyValueSection& section : sections)
        for (const KeyValueEntry& entry : section.entries)
            if (section.name == "INSTALLATION" && entry.key == "UIDROOT")
                if (const std::string root = OutsideNames::uidRoot(entry.text); !root.empty()) return root;
    return OFFIS_UID_ROOT;
}

std::string MakeUidFrom(const std::string& text) {
    const QByteArray digest =
        QCryptographicHash::hash(QByteArray::fromStdString(text), QCryptographicHash::Sha256);
    std::string uid = GetUidRoot();
    for (int part = 0; part < 2; ++part) {
        const std::string number = std::to_string(qFromBigEndian<uint64_t>(digest.constData() + part * 8));
        // A UID has at most 64 characters. A number has up to 20 digits, so a root of 30 may leave
        // room for only one.
        if (uid.size() + 1 + number.size() <= 64) uid += "." + number;
    }
    return uid;
}
