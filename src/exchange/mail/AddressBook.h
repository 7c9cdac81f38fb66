#pragma once

#include <QList>

#include "exchange/mail/MailAddresses.h"

/// The address book of the installation, "email_addresses.json". An entry may hold several addresses, such as
/// those of a tumour board.
class AddressBook {
public:
    explicit AddressBook(const QString& fileName) : m_fileName(fileName) {}

    /// The entries that can be read from the file; failures are logged.
    QList<MailAddress> Load();
    /// Writes what has changed since Load(); what others have changed in the file meanwhile stays. A file
    /// that could not be read is kept under another name first. False, with a line in the log, when it could
    /// not be saved.
    bool Save(const QList<MailAddress>& entries);

private:
    QList<MailAddress> Read();

    QString m_fileName;
    QList<MailAddress> m_loaded;
    bool m_isUnreadable = false;
};
