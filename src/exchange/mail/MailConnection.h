#pragma once

#include <curl/curl.h>

#include <QByteArray>
#include <QList>

#include "exchange/mail/MailServer.h"

/// The connection of SMTP and POP3 clients: login, encryption, progress, and what a failure means. Its
/// operations wait for the server, and only one thread may use it. Of a conversation it keeps only the
/// server's refusal and the recipient, never a password.
class MailConnection {
public:
    /// `scheme` is "smtp" or "pop3".
    MailConnection(const MailServer& server, const char* scheme, MailProgress progress);
    ~MailConnection();
    MailConnection(const MailConnection&) = delete;
    MailConnection& operator=(const MailConnection&) = delete;

    template <class Value>
    void Set(CURLoption option, Value value) {
        curl_easy_setopt(m_curl, option, value);
    }
    MailResult Perform();
    /// Call after the login: a broken connection is then a failure, and not silently replaced by a new one.
    void StayInSession() { m_mayConnect = false; }

private:
    enum class Stage { Begin, Greeting, Login, Sender, Recipient, Content };

    void NoteCommand(const QByteArray& line);
    MailResult ResultOf(CURLcode code) const;

    static int Debug(CURL*, curl_infotype type, char* data, size_t size, void* self);
    static size_t TakeLine(char* data, size_t size, size_t count, void* self);
    static int ShowProgress(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent);
    static curl_socket_t OpenSocket(void* self, curlsocktype, curl_sockaddr* address);
    static int CloseSocket(void* self, curl_socket_t closed);

    CURL* m_curl;
    char m_problem[CURL_ERROR_SIZE] = "";
    QByteArray m_refusal;  ///< the server's last refusal
    QString m_recipient;
    Stage m_stage = Stage::Begin;
    QList<curl_socket_t> m_sockets;  ///< the open ones: curl tries several addresses at once
    bool m_mayConnect = true;
    bool m_mayGoUnencrypted;
    MailProgress m_progress;
};
