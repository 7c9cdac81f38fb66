#pragma once

#include "exchange/ZipArchive.h"
#include "exchange/mail/MailMessage.h"

/// Unpacks the archives that mails brought, below the folder of received files. For a worker.
struct ReceivedArchives {
    ZipArchive::Outcome outcome = ZipArchive::Outcome::Unpacked;
    QString problem;
    QStringList leftOut{};  ///< damaged or refused entries, with their reasons
    int files = 0;          ///< number of files that can be parts of studies
    QStringList others{};   ///< names of the other attachments

    /// The files that can be parts of studies, whatever their names: on discs these have no ending.
    static QStringList FilesOfStudies(const QString& folder);

    /// `areParts`: the mails carry one archive together, in their order.
    static ReceivedArchives Unpack(const QList<ReceivedMail>& mails, bool areParts, const QString& folder,
                                   const ZipArchive::Questions& questions);
};
