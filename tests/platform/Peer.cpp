// The second program for tests between processes. Opens the object that its arguments name, prints "ready",
// and waits.
//   platform_peer mailbox CLASS     answers a message with the number of its bytes
//   platform_peer lock NAME
//   platform_peer pipe NAME         sends every message back
//   platform_peer send CLASS        sends a message, and gives up after a moment
//   platform_peer installation      prepares an installation
#include <QCoreApplication>
#include <cstdio>

#include "platform/Installation.h"
#include "platform/InstanceLock.h"
#include "platform/Mailbox.h"
#include "platform/MessagePipe.h"

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    const QString kind = application.arguments().value(1);
    const QString name = application.arguments().value(2);

    Mailbox mailbox(name, [](const MailMessage& message) { return message.bytes.size(); });
    InstanceLock lock(name);
    MessagePipeServer pipe(name);
    QObject::connect(&pipe, &MessagePipeServer::received,
                     [](MessagePipe* client, const QByteArray& message) { client->write(message, 60000); });

    if (kind == "send") {
        std::puts("ready");
        std::fflush(stdout);
        return Mailbox::send(Mailbox::find(name), {1}, 50) ? 0 : 1;
    }
    const bool ready = (kind == "mailbox" && mailbox.open()) || (kind == "lock" && lock.lock()) ||
                       (kind == "pipe" && pipe.listen()) ||
                       (kind == "installation" && Installation::prepare());
    std::puts(ready ? "ready" : "refused");
    std::fflush(stdout);
    return ready ? application.exec() : 1;
}
