#include "Node.h"

#include <QRegularExpression>

#include "Commands.h"
#include "core/Error.h"
#include "dicom/DICOM.h"

QString takeOption(QStringList& args, const QString& name) {
    const qsizetype at = args.indexOf(name);
    if (at < 0) return {};
    if (at + 1 >= args.size()) throw UsageError();
    const QString value = args[at + 1];
    args.remove(at, 2);
    return value;
}

Node Node::take(QStringList& args) {
    static const QRegularExpression form("^([^@]{1,16})@(.+):(\\d{1,5})$");
    Node node;
    const QString own = takeOption(args, "--from");
    if (!own.isEmpty()) node.callingAE = own;
    const QRegularExpressionMatch match = form.match(args.value(0));
    if (!match.hasMatch() || match.captured(3).toUInt() > 65535) throw UsageError();
    args.removeFirst();
    node.calledAE = match.captured(1);
    node.host = match.captured(2);
    node.port = quint16(match.captured(3).toUInt());
    return node;
}

void failRequest(const Node& node) {
    throw Error(QStringLiteral("%1@%2:%3: %4")
                    .arg(node.calledAE, node.host)
                    .arg(node.port)
                    .arg(TDICOM::GetInstance()->GetRequestError()));
}
