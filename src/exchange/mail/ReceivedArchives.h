#pragma once

#include "exchange/ZipArchive.h"
#include "exchange/mail/MailMessage.h"

/// Unpacks the archives that mails brought, below the folder of received files. For a worker.
struct ReceivedArchives {
    ZipArchive::Outcome outcome = ZipArchive::Outcome::Unpacked;
    QString problem;
    int files = 0;  ///< that can be studies; also those that came without archive

    /// `areParts`: the mails carry one archive together, in their order.
    static ReceivedArchives Unpack(const QList<ReceivedMail>& mails, bool areParts, const QString& folder,
                                   const ZipArchive::Questions& questions);
};
