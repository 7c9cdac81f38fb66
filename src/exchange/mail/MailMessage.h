#pragma once

#include <QDateTime>
#include <QHash>
#include <QImage>
#include <QStringList>

#include "exchange/mail/Letter.h"
#include "exchange/mail/MailAddresses.h"

/// Writes mails to files, and reads them for people.

struct OutgoingMail {
    MailAddress from;
    QList<MailAddress> to;
    QString subject, text;
    QStringList files;  ///< attached under their own names
};

/// Writes the whole mail, ready to be sent. Attached files are never in memory as a whole. Throws Error.
void WriteMail(const OutgoingMail& mail, const QString& fileName);

struct MailHead {
    QString subject, from, to, cc;
    QDateTime date;  ///< when it was sent, in local time; invalid when missing
};

/// Reads the lines in front of a mail's content.
MailHead ReadMailHead(const QByteArray& lines);

struct ReceivedMail : MailHead {
    Letter letter;
    QHash<QString, QImage> inside;  ///< pictures of the letter, by their content id
    QStringList attachments;        ///< paths of the saved files
    QStringList notSaved;           ///< names of other attachments, for example pictures
};

/// Reads a mail from outside. Saves its archives, DICOM objects and other "application" parts in `folder`,
/// which is made when missing. Nothing is written anywhere else. Files with the same name get numbers. Throws
/// Error.
ReceivedMail ReadMail(const QString& fileName, const QString& folder);
