#include "exchange/mail/MailServer.h"

#include "core/SettingsRecords.h"
#include "ui/language/Language.h"

namespace {

QString sentence(const MailResult& result) {
    const auto text = [](const char* key, const char* english) {
        return TNyLocalize::Localize(key, english);
    };
    switch (result.reason) {
        case MailResult::Done:
        case MailResult::Cancelled:
            return {};
        case MailResult::NotFound:
            return text("MailNotFound", "There is no server of this name.");
        case MailResult::NotReached:
            return text("MailNotReached", "The server does not answer.");
        case MailResult::NoEncryption:
            return text("MailNoEncryption", "The server offers no encrypted connection on this port.");
        case MailResult::Certificate:
            return text("MailCertificate", "The server's certificate is not trusted.");
        case MailResult::Login:
            return text("MailLogin", "The server refused account or password.");
        case MailResult::Sender:
            return text("MailSender", "The server refused your own e-mail address.");
        case MailResult::Recipient:
            return text("MailRecipient", "The server refused the recipient %s.")
                .replace("%s", result.subject);
        case MailResult::Full:
            return text("MailboxFull", "The mailbox of %s is full.").replace("%s", result.subject);
        case MailResult::TooLarge:
            return text(
                "MailTooLarge",
                "The mail is too large for the server. Please choose a smaller attachment size limit.");
        case MailResult::Refused:
            return text("MailRefused", "The server refused.");
        case MailResult::Gone:
            return text("MailGone", "This mail is not on the server any more.");
        case MailResult::Interrupted:
            return text("MailInterrupted", "The connection broke off.");
        case MailResult::Unconfirmed:
            return text("MailUnconfirmed", "The e-mail had gone out already. It may have arrived.");
        case MailResult::File:
            return text("MailFile", "A file on this computer could not be used.");
    }
    return {};
}

}  // namespace

MailServer IncomingServer(const TPOP3Settings& settings) {
    return {.host = settings.ServerName,
            .port = settings.ServerPort,
            .account = settings.Account,
            .password = settings.Password,
            .encryption = settings.UseSSLTLS ? MailServer::FromStart : MailServer::WhenOffered};
}

MailServer OutgoingServer(const TSMTPSettings& settings) {
    const bool logsIn = settings.LoginType != "None";
    return {.host = settings.ServerName,
            .port = settings.ServerPort,
            .account = logsIn ? settings.Account : QString(),
            .password = logsIn ? settings.Password : QString(),
            .encryption = settings.ServerPort.trimmed() == "465" ? MailServer::FromStart
                          : settings.UseSSLTLS                   ? MailServer::Upgraded
                                                                 : MailServer::WhenOffered};
}

QString InWords(const MailResult& result) {
    const QString words = sentence(result);
    return result.answer.isEmpty() ? words : words + " (" + result.answer + ')';
}

QString ForLog(const MailResult& result) {
    const QString about = result.subject.isEmpty() ? QString() : result.subject + ": ";
    return about + result.answer;
}
