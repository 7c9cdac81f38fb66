#pragma once

#include <QString>

/// What sender and receiver of studies agree on: names of files, subjects of divided archives, sizes.

/// The archive of a mail; the parts of a divided one are "DICOM-MAIL.1_3" and so on.
inline const char* const MailArchiveName = "DICOM-MAIL.ZIP";

/// Place of a mail among those that carry one archive together. A mail of its own has no parts.
struct MailPart {
    int number = 0, count = 0;
    QString id;  ///< the same in all parts

    bool IsPart() const { return count > 1; }
};

/// Five letters and digits, new at each call.
QString NewMailId();
QString SubjectOf(const MailPart& part, const QString& subject);
/// Reads it back, also behind the "Fwd:" of a mail program.
MailPart ReadMailPart(const QString& subject);

/// Bytes on the way for an attachment of this size.
qint64 EstimateMailSize(qint64 size);
/// How much of an archive goes into each part, so that no mail is larger than the limit.
int GetPartSize(qint64 limit);
