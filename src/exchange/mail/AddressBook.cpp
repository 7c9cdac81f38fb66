/*
 * Reads the address book from a JSON file and writes it back without losing what others have
 * stored there meanwhile. Load() remembers in m_loaded what it found; Save() reads the file again
 * and merges the caller's list with both states. Read() leaves in m_isUnreadable whether the file
 * was damaged, and Save() chooses by this flag between merging and keeping a copy first.
 */
#include "exchange/mail/AddressBook.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/SharedLists.h"
#include "core/Texts.h"

namespace {
const QString member = "email addresses";
}

QList<MailAddress> AddressBook::Load() {
    return m_loaded = Read();
}

QList<MailAddress> AddressBook::Read() {
    m_isUnreadable = false;
    QFile file(m_fileName);
    // A missing file counts as an empty address book and not as a failure, so the flag stays
    // false.
    if (!file.exists()) return {};
    QJsonParseError error{0, QJsonParseError::NoError};
    const QByteArray text = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    const QJsonValue list = QJsonDocument::fromJson(text, &error).object().value(member);
    if (!list.isArray()) {
        m_isUnreadable = true;
        TLogger::getInstance()->LogError("The e-mail addresses cannot be read: " + m_fileName + " (" +
                                         (file.isOpen() ? error.errorString() : file.errorString()) + ')');
        return {};
    }
    QList<MailAddress> entries;
    const QJsonArray array = list.toArray();
    for (qsizetype i = 0; i < array.size(); ++i) {
        const QJsonObject entry = array[i].toObject();
        if (entry.value("name").isString() && entry.value("address").isString()) {
            entries.append({entry.value("name").toString(), entry.value("address").toString()});
            continue;
        }
        m_isUnreadable = true;  // Save() first keeps a copy of the file, with this entry
        TLogger::getInstance()->LogError(QString("Exception trying to read e-mail address #%1").arg(i));
    }
    return entries;
}

bool AddressBook::Save(const QList<MailAddress>& entries) {
    const SettingsTurn turn;
    const bool isThere = QFile::exists(m_fileName);
    const QList<MailAddress> stored = Read();
    // An entry has no identity but its name and address together, so a corrected address makes it
    // another entry for the merge.
    const auto itself = [](const MailAddress& entry) { return std::pair(entry.name, entry.address); };
    const QList<MailAddress> merged =
        isThere && !m_isUnreadable ? MergeChanges(m_loaded, entries, stored, itself) : entries;
    QJsonArray array;
    for (const MailAddress& entry : merged)
        array += QJsonObject{{"name", entry.name}, {"address", entry.address}};
    const QByteArray text = AsciiJson(QJsonDocument(QJsonObject{{member, array}}));
    try {
        // When no copy can be kept, nothing is written and the damaged file stays as it is.
        if (m_isUnreadable && QFile::exists(m_fileName) && KeepUnreadableFile(m_fileName).isEmpty())
            throw Error("The damaged file could not be kept");
        m_isUnreadable = false;
        WriteFile(m_fileName, text);
        // Set only after the writing, so that after a failure the next Save() still compares with
        // the state last loaded or saved.
        m_loaded = merged;
        return true;
    } catch (const Error& e) {
        TLogger::getInstance()->LogError(
            "An error occurred when trying to save the addresses. Filepath: " + m_fileName +
            " JSON: " + QString::fromLatin1(text) + " (" + e.Message() + ')');
        return false;
    }
}
