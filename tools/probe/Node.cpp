#include "Node.h"

#include <QRegularExpression>

#include "Commands.h"
#include "core/Error.h"

QString takeOption(QStringList& args, const QString& name) {
    const qsizetype at = args.indexOf(name);
    if (at < 0) return {};
    if (at + 1 >= args.size()) throw UsageError();
    const QString value = args[at + 1];
    args.remove(at, 2);
    return value;
}

std::unique_ptr<TDCMNetClass> takeNode(QStringList& args) {
    static const QRegularExpression form("^([^@]{1,16})@(.+):(\\d{1,5})$");
    const QString own = takeOption(args, "--from");
    const QRegularExpressionMatch match = form.match(args.value(0));
    if (!match.hasMatch()) throw UsageError();
    args.removeFirst();
    // Nothing is logged, since the command itself reports failures.
    TLogger::getInstance()->SetLogDestination(0);
    auto client = std::make_unique<TDCMNetClass>();
    client->SetRemoteAET(match.captured(1));
    client->IP = match.captured(2);
    client->Port = match.captured(3);
    client->SetLocalAET(own.isEmpty() ? "PROBE" : own);
    client->SetDefaultCharacterSet("ISO_IR 192");
    return client;
}

void failRequest(const TDCMNetClass& client) {
    throw Error(client.NodeDescription() + ": " + client.LastError());
}
