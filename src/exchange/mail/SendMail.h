#pragma once

#include <QStringList>

#include "exchange/mail/MailServer.h"

/// Hands a finished mail, a file with head and content, to a server. It goes to all recipients or to none.
/// For a worker.
MailResult SendMail(const MailServer& server, const QString& sender, const QStringList& recipients,
                    const QString& mailFile, const MailProgress& progress = {});
