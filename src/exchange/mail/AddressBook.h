#pragma once

#include <QList>

#include "exchange/mail/MailAddresses.h"

/// The address book of the installation, "email_addresses.json". An entry may hold several addresses: a
/// tumour board.
class AddressBook {
public:
    explicit AddressBook(const QString& fileName) : m_fileName(fileName) {}

    /// What can be read of the file; failures are logged.
    QList<MailAddress> Load();
    /// Brings into the file what has changed since it was loaded; what others have changed meanwhile stays.
    /// One that could not be read is kept under another name first. False, and a line in the log, when that
    /// fails.
    bool Save(const QList<MailAddress>& entries);

private:
    QList<MailAddress> Read();

    QString m_fileName;
    QList<MailAddress> m_loaded;
    bool m_isUnreadable = false;
};
