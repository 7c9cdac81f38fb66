/*
 * Drives one curl handle for a mail conversation and turns its outcome into a MailResult. The
 * constructor sets address, login, encryption, time limits and callbacks; Perform then runs
 * whatever operation has been set on the handle. Meanwhile the callbacks note how far the
 * conversation has come, the last refusal and the open sockets, and ResultOf combines these with
 * curl's code, which alone often cannot tell a refusal from a broken line. The callbacks run
 * inside curl's calls, on the thread that made them.
 */
#include "exchange/mail/MailConnection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr long connectTimeout = 20, answerTimeout = 120, longestSilence = 60;  // seconds
constexpr long smtpTimeout = 600;  // a server may look into a mail for so long before it answers

void prepareLibrary() {
    // Initialising a static local is thread-safe, so the library is set up once, even when two
    // threads make their first connections together.
    static const CURLcode once = curl_global_init(CURL_GLOBAL_DEFAULT);
    Q_UNUSED(once)
}

// The address of a mail server. Host and port are set one by one, so that no typed sign can become another
// part of the address.
CURLU* addressOf(const MailServer& server, const char* scheme) {
    // The caller owns the result and frees it with curl_url_cleanup. FromStart adds an "s" to the
    // scheme: "smtp" becomes "smtps".
    CURLU* address = curl_url();
    const QString whole = server.encryption == MailServer::FromStart ? QString(scheme) + 's' : scheme;
    const bool isValid =
        curl_url_set(address, CURLUPART_SCHEME, whole.toLatin1(), 0) == CURLUE_OK &&
        curl_url_set(address, CURLUPART_HOST, server.host.trimmed().toUtf8(), 0) == CURLUE_OK &&
        curl_url_set(address, CURLUPART_PORT, server.port.trimmed().toUtf8(), 0) == CURLUE_OK;
    if (isValid) return address;
    curl_url_cleanup(address);
    return nullptr;
}

}  // namespace

MailConnection::MailConnection(const MailServer& server, const char* scheme, MailProgress progress)
    : m_mayGoUnencrypted(server.encryption == MailServer::WhenOffered), m_progress(std::move(progress)) {
    prepareLibrary();
    m_curl = curl_easy_init();
    // If host or port is not acceptable, no URL is set here. A transfer without one ends in
    // CURLE_URL_MALFORMAT, which ResultOf reports as NotFound.
    if (CURLU* address = addressOf(server, scheme)) {
        char* text = nullptr;
        curl_url_get(address, CURLUPART_URL, &text, 0);
        Set(CURLOPT_URL, text);
        curl_free(text);
        curl_url_cleanup(address);
    }
    if (!server.account.isEmpty()) {
        // curl copies text options, so these temporaries may end with the statement, just as the
        // URL above may be freed.
        Set(CURLOPT_USERNAME, server.account.toUtf8().constData());
        Set(CURLOPT_PASSWORD, server.password.toUtf8().constData());
    }
    // With CURLUSESSL_ALL a server that offers no encryption makes the transfer fail, which ends
    // as NoEncryption. The casts are needed because curl reads a long from its variable arguments.
    Set(CURLOPT_USE_SSL, long(m_mayGoUnencrypted ? CURLUSESSL_TRY : CURLUSESSL_ALL));
    Set(CURLOPT_SSL_VERIFYPEER, m_mayGoUnencrypted ? 0L : 1L);
    Set(CURLOPT_SSL_VERIFYHOST, m_mayGoUnencrypted ? 0L : 2L);
    if (!server.certificates.isEmpty()) Set(CURLOPT_CAINFO, server.certificates.toUtf8().constData());

    // Keeps curl from using signals for its time limits, which would not go together with several
    // threads.
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_PROXY, "");
    Set(CURLOPT_CONNECTTIMEOUT, connectTimeout);
    const bool isSmtp = QByteArrayView(scheme) == "smtp";
    Set(CURLOPT_SERVER_RESPONSE_TIMEOUT, isSmtp ? smtpTimeout : answerTimeout);
    Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    // Less than one byte a second for this long counts as a timeout. SMTP needs the longer limit
    // here, too, or the silence of a server that examines a mail would end the transfer after 60
    // seconds.
    Set(CURLOPT_LOW_SPEED_TIME, isSmtp ? smtpTimeout : longestSilence);
    // curl keeps this pointer and those to the object below, so the object must stay at its place
    // while the handle exists.
    Set(CURLOPT_ERRORBUFFER, m_problem);
    // Without this curl would not call the debug function, and m_stage would stay at Begin.
    Set(CURLOPT_VERBOSE, 1L);
    Set(CURLOPT_DEBUGFUNCTION, &MailConnection::Debug);
    Set(CURLOPT_DEBUGDATA, this);
    Set(CURLOPT_HEADERFUNCTION, &MailConnection::TakeLine);
    Set(CURLOPT_HEADERDATA, this);
    // Progress is off by default. Without this line ShowProgress would not run, and nobody could
    // cancel.
    Set(CURLOPT_NOPROGRESS, 0L);
    Set(CURLOPT_XFERINFOFUNCTION, &MailConnection::ShowProgress);
    Set(CURLOPT_XFERINFODATA, this);
    Set(CURLOPT_OPENSOCKETFUNCTION, &MailConnection::OpenSocket);
    Set(CURLOPT_OPENSOCKETDATA, this);
    Set(CURLOPT_CLOSESOCKETFUNCTION, &MailConnection::CloseSocket);
    Set(CURLOPT_CLOSESOCKETDATA, this);
}

MailConnection::~MailConnection() {
    // curl can still close sockets here and so call CloseSocket. That works because the members
    // outlive the destructor's body.
    curl_easy_cleanup(m_curl);
}

MailResult MailConnection::Perform() {
    // Clears what an earlier operation left, so that an old refusal cannot explain a new failure.
    // The stage stays, since a session that goes on does not log in again.
    m_problem[0] = '\0';
    m_refusal.clear();
    CURLcode code = curl_easy_perform(m_curl);
    // Client and server have found no common cipher. Nothing has been sent yet, so the second try can be
    // unencrypted.
    if (code == CURLE_SSL_CONNECT_ERROR && m_mayGoUnencrypted && m_mayConnect) {
        Set(CURLOPT_USE_SSL, long(CURLUSESSL_NONE));
        code = curl_easy_perform(m_curl);
    }
    return ResultOf(code);
}

// Notes the command of each sent line, and the recipient. The rest may be a password.
int MailConnection::Debug(CURL*, curl_infotype type, char* data, size_t size, void* self) {
    // The bytes belong to curl and are wrapped without a copy, so NoteCommand may keep nothing
    // that points into them.
    if (type == CURLINFO_HEADER_OUT)
        static_cast<MailConnection*>(self)->NoteCommand(QByteArray::fromRawData(data, qsizetype(size)));
    return 0;
}

void MailConnection::NoteCommand(const QByteArray& line) {
    static const QList<std::pair<QByteArray, Stage>> stages{
        {"EHLO", Stage::Greeting}, {"HELO", Stage::Greeting},  {"CAPA", Stage::Greeting},
        {"AUTH", Stage::Login},    {"USER", Stage::Login},     {"APOP", Stage::Login},
        {"MAIL", Stage::Sender},   {"RCPT", Stage::Recipient}, {"DATA", Stage::Content}};
    // A line that begins with none of these commands leaves the stage as it is; so the lines that
    // follow AUTH still count as Login.
    for (const auto& [command, stage] : stages)
        if (line.startsWith(command)) m_stage = stage;
    if (line.startsWith("RCPT")) {
        const qsizetype begin = line.indexOf('<') + 1;
        m_recipient = QString::fromUtf8(line.mid(begin, line.indexOf('>') - begin));
    }
}

size_t MailConnection::TakeLine(char* data, size_t size, size_t count, void* self) {
    const QByteArray line = QByteArray(data, qsizetype(size * count)).trimmed();
    // SMTP refuses with a code that begins with 4 or 5, POP3 with "-ERR". A later refusal replaces
    // an earlier one.
    const bool isRefusal = line.startsWith('4') || line.startsWith('5') || line.startsWith("-ERR");
    if (isRefusal) static_cast<MailConnection*>(self)->m_refusal = line;
    // Any other number would make curl stop with a write error.
    return size * count;
}

int MailConnection::ShowProgress(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
    const MailConnection& connection = *static_cast<MailConnection*>(self);
    // The progress function decides whether to go on: false cancels.
    if (!connection.m_progress || connection.m_progress(received + sent)) return 0;
    // Otherwise curl would say goodbye to the server and wait for the answer.
    for (const curl_socket_t open : connection.m_sockets) shutdown(open, SHUT_RDWR);
    // Makes curl return CURLE_ABORTED_BY_CALLBACK, hence Cancelled. The sockets are shut down but
    // not closed, because curl still closes them through CloseSocket.
    return 1;
}

curl_socket_t MailConnection::OpenSocket(void* self, curlsocktype, curl_sockaddr* address) {
    // After StayInSession this makes curl fail with CURLE_COULDNT_CONNECT, which ResultOf then
    // reports as Interrupted.
    if (!static_cast<MailConnection*>(self)->m_mayConnect) return CURL_SOCKET_BAD;
    // SOCK_CLOEXEC keeps programs that are started meanwhile from inheriting the connection.
    const int opened = socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
    static_cast<MailConnection*>(self)->m_sockets << opened;
    // A broken connection is noticed within a minute, although a server may take longer to answer.
    const auto set = [opened](int level, int option, int value) {
        setsockopt(opened, level, option, &value, sizeof value);
    };
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, longestSilence / 2);
    set(IPPROTO_TCP, TCP_KEEPINTVL, longestSilence / 6);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, longestSilence * 1000);
    return opened;
}

int MailConnection::CloseSocket(void* self, curl_socket_t closed) {
    // Comes before close(), because the system may give the number to another file at once, and
    // ShowProgress must not shut that down.
    static_cast<MailConnection*>(self)->m_sockets.removeAll(closed);
    return close(closed);
}

MailResult MailConnection::ResultOf(CURLcode code) const {
    const auto because = [&](MailResult::Reason reason) {
        // The server's own words come first, then curl's detailed message, then its general text
        // for the code.
        const QString problem = QString::fromUtf8(m_problem[0] ? m_problem : curl_easy_strerror(code));
        return MailResult{reason, {}, m_refusal.isEmpty() ? problem : QString::fromUtf8(m_refusal)};
    };
    const auto refusal = [&] {
        if (m_refusal.isEmpty()) return because(MailResult::Interrupted);
        const bool isTooMuch = m_refusal.startsWith("552");  // too large for the mailbox, or for the server
        if (m_stage != Stage::Recipient)
            return because(isTooMuch                  ? MailResult::TooLarge
                           : m_stage == Stage::Sender ? MailResult::Sender
                                                      : MailResult::Refused);
        // At this stage the refusal concerns one mailbox: "552" after RCPT means Full and names
        // the recipient, while after MAIL or DATA it means TooLarge.
        MailResult result = because(isTooMuch ? MailResult::Full : MailResult::Recipient);
        result.subject = m_recipient;
        return result;
    };
    switch (code) {
        case CURLE_OK:
            return {};
        case CURLE_ABORTED_BY_CALLBACK:
            return {MailResult::Cancelled};
        case CURLE_URL_MALFORMAT:
        case CURLE_COULDNT_RESOLVE_HOST:
            return because(MailResult::NotFound);
        case CURLE_COULDNT_CONNECT:
            return because(m_mayConnect ? MailResult::NotReached : MailResult::Interrupted);
        case CURLE_OPERATION_TIMEDOUT:
            // Begin means that no known command has been sent, so the server never got as far as a
            // conversation.
            return because(m_stage == Stage::Begin ? MailResult::NotReached : MailResult::Interrupted);
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CACERT_BADFILE:
        case CURLE_SSL_ISSUER_ERROR:
            return because(MailResult::Certificate);
        case CURLE_USE_SSL_FAILED:
        case CURLE_SSL_CONNECT_ERROR:
            return because(MailResult::NoEncryption);
        case CURLE_LOGIN_DENIED:
            return because(MailResult::Login);
        // These codes can stand for a refused command as well as for a lost connection; the noted
        // refusal decides.
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
        case CURLE_WEIRD_SERVER_REPLY:
        case CURLE_GOT_NOTHING:
            return refusal();
        // Reading and writing fail on this side, in the callbacks that supply or take the data,
        // and not at the server.
        case CURLE_READ_ERROR:
        case CURLE_WRITE_ERROR:
            return because(MailResult::File);
        default:
            return because(MailResult::Refused);
    }
}
