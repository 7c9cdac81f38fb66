/*
 * Carries on a POP3 session over one libcurl connection. Ask() sends a command and gathers the
 * answer in memory, while Retrieve() lets libcurl write a mail straight into a file. Open() has to
 * come first, since it fills the list that Mails() and Size() use. Options stay set between
 * commands, so each command sets the request, the body option and the receiver anew.
 */
#include "exchange/mail/Pop3Session.h"

#include <QFile>
#include <algorithm>

#include "exchange/mail/MailConnection.h"

namespace {

size_t appendText(char* data, size_t size, size_t count, void* text) {
    // libcurl takes a return value other than size * count as a failed write and ends the
    // transfer.
    static_cast<QByteArray*>(text)->append(data, qsizetype(size * count));
    return size * count;
}

size_t appendFile(char* data, size_t size, size_t count, void* file) {
    // A failed write returns -1. It becomes 0, which differs from the number of bytes offered and
    // so stops the transfer.
    return size_t(std::max<qint64>(0, static_cast<QFile*>(file)->write(data, qint64(size * count))));
}

// Reads lines that hold a number and its value.
QHash<int, QByteArray> valuesOf(const QByteArray& answer) {
    QHash<int, QByteArray> values;
    for (const QByteArray& line : answer.split('\n')) {
        const qsizetype blank = line.indexOf(' ');
        // "2 abc" gives the value "abc" for 2. Trimming removes the carriage return at the end of
        // the line; lines without a blank are skipped.
        if (blank > 0) values.insert(line.first(blank).toInt(), line.mid(blank + 1).trimmed());
    }
    return values;
}

}  // namespace

Pop3Session::Pop3Session(const MailServer& server, MailProgress progress)
    : m_connection(std::make_unique<MailConnection>(server, "pop3", std::move(progress))) {}

Pop3Session::~Pop3Session() = default;

// `answer` is null for commands that the server answers with a single line.
MailResult Pop3Session::Ask(const QByteArray& command, QByteArray* answer) {
    m_connection->Set(CURLOPT_CUSTOMREQUEST, command.constData());
    // Without this option libcurl would wait for further lines that a one-line answer does not
    // have.
    m_connection->Set(CURLOPT_NOBODY, answer ? 0L : 1L);
    m_connection->Set(CURLOPT_WRITEFUNCTION, &appendText);
    m_connection->Set(CURLOPT_WRITEDATA, answer);
    return m_connection->Perform();
}

MailResult Pop3Session::Open() {
    QByteArray keys, sizes;
    MailResult result = Ask("UIDL", &keys);
    m_connection->StayInSession();
    if (result) result = Ask("LIST", &sizes);
    if (!result) return result;
    const QHash<int, QByteArray> sizeOf = valuesOf(sizes), keyOf = valuesOf(keys);
    // The keys decide which mails are listed. One without an entry among the sizes gets size 0.
    for (auto mail = keyOf.begin(); mail != keyOf.end(); ++mail)
        m_mails.append(
            {mail.key(), QString::fromLatin1(mail.value()), sizeOf.value(mail.key()).toLongLong()});
    // A QHash has no order of its own, so the order of the mailbox is restored here.
    std::sort(m_mails.begin(), m_mails.end(), [](auto& a, auto& b) { return a.number < b.number; });
    return result;
}

qint64 Pop3Session::Size() const {
    qint64 size = 0;
    for (const Mail& mail : m_mails) size += mail.size;
    return size;
}

MailResult Pop3Session::ReadHead(int number, QByteArray& head) {
    head.clear();
    // The 0 asks for no lines of the body, only for the head.
    return Ask("TOP " + QByteArray::number(number) + " 0", &head);
}

MailResult Pop3Session::Retrieve(int number, const QString& fileName) {
    QFile file(fileName);
    const auto failed = [&] {
        return MailResult{MailResult::File, {}, fileName + ": " + file.errorString()};
    };
    if (!file.open(QIODevice::WriteOnly)) return failed();
    m_connection->Set(CURLOPT_CUSTOMREQUEST, ("RETR " + QByteArray::number(number)).constData());
    m_connection->Set(CURLOPT_NOBODY, 0L);
    m_connection->Set(CURLOPT_WRITEFUNCTION, &appendFile);
    m_connection->Set(CURLOPT_WRITEDATA, &file);
    const MailResult result = m_connection->Perform();
    // A failed transfer keeps its own result. The file's error is reported when the transfer
    // succeeded but the last buffered bytes could not be written, for example on a full disk.
    return file.flush() || !result ? result : failed();
}

MailResult Pop3Session::Delete(int number) {
    return Ask("DELE " + QByteArray::number(number), nullptr);
}

MailResult Pop3Session::Close() {
    return Ask("QUIT", nullptr);
}
