#pragma once

#include <QList>
#include <QString>

/// Somebody who gets mail. The name may be empty.
struct MailAddress {
    QString name, address;

    bool operator==(const MailAddress&) const = default;
};

/// Reads a recipients' field: `"Berg, Thomas" <t.berg@harbour.example>; board@lakeside.example`. Entries
/// stand between commas, semicolons or blanks; several addresses in one pair of brackets share a name. Any
/// other word is returned in place of an address, so that IsValidEmailAddress refuses it.
QList<MailAddress> ReadMailAddresses(const QString& text);

/// Whether the text has the form "name@host.domain". The name may be quoted.
bool IsValidEmailAddress(const QString& text);
/// Whether there is at least one address, and all are valid.
bool AreValidAddresses(const QList<MailAddress>& addresses);

/// The text for a recipients' field: `"Name" <address>`, or the address alone.
QString FormatAddress(const QString& name, const QString& address);
