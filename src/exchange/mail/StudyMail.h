#pragma once

#include <QString>

/// What sender and receiver of studies agree on: names of files, subjects of divided archives, sizes.

/// The archive of a mail; the parts of a divided one are "DICOM-MAIL.1_3" and so on.
inline const char* const MailArchiveName = "DICOM-MAIL.ZIP";

/// The place of a mail among those that carry one archive together.
struct MailPart {
    int number = 0, count = 0;
    QString id;  ///< the same id in all mails that carry one archive

    bool IsPart() const { return count > 1; }
};

/// Five letters and digits, new at each call.
QString NewMailId();
QString SubjectOf(const MailPart& part, const QString& subject);
/// Reads the part from a subject, also behind the "Fwd:" of a mail program.
MailPart ReadMailPart(const QString& subject);

/// The size of a mail with an attachment of this size, in bytes.
qint64 EstimateMailSize(qint64 size);
/// How much of an archive goes into each part, so that no mail is larger than the limit.
int GetPartSize(qint64 limit);
