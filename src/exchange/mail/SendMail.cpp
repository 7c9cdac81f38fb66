/*
 * Sends a finished mail file by SMTP through libcurl. The recipients go into a libcurl list, and
 * readFile() supplies the content piece by piece while Perform() runs. File and list have to last
 * until the transfer is over.
 */
#include "exchange/mail/SendMail.h"

#include <QFile>

#include "exchange/mail/MailConnection.h"

namespace {

QByteArray path(const QString& address) {
    return '<' + address.toUtf8() + '>';
}

size_t readFile(char* buffer, size_t size, size_t count, void* file) {
    const qint64 read = static_cast<QFile*>(file)->read(buffer, qint64(size * count));
    // A failed read returns -1, which as size_t would be a huge number. A plain 0 tells libcurl
    // that the file has ended.
    return read < 0 ? CURL_READFUNC_ABORT : size_t(read);
}

}  // namespace

MailResult SendMail(const MailServer& server, const QString& sender, const QStringList& recipients,
                    const QString& mailFile, const MailProgress& progress) {
    QFile mail(mailFile);
    if (!mail.open(QIODevice::ReadOnly)) return {MailResult::File, {}, mailFile + ": " + mail.errorString()};

    struct ListDeleter {
        void operator()(curl_slist* list) const { curl_slist_free_all(list); }
    };
    std::unique_ptr<curl_slist, ListDeleter> list;
    for (const QString& recipient : recipients)
        list.reset(curl_slist_append(list.release(), path(recipient).constData()));

    // Declared after the file and the list, so it is destroyed before them.
    MailConnection connection(server, "smtp", progress);
    connection.Set(CURLOPT_MAIL_FROM, path(sender).constData());
    connection.Set(CURLOPT_MAIL_RCPT, list.get());
    connection.Set(CURLOPT_UPLOAD, 1L);
    connection.Set(CURLOPT_READFUNCTION, &readFile);
    connection.Set(CURLOPT_READDATA, &mail);
    connection.Set(CURLOPT_INFILESIZE_LARGE, curl_off_t(mail.size()));
    MailResult result = connection.Perform();
    // Once the whole file has been read, the server may have accepted the mail although its answer
    // did not arrive, so the result says neither sent nor failed.
    if ((result.reason == MailResult::Interrupted || result.reason == MailResult::Cancelled) && mail.atEnd())
        result.reason = MailResult::Unconfirmed;
    return result;
}
