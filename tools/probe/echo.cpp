#include "Commands.h"
#include "Node.h"

int runEcho(const QStringList& arguments) {
    QStringList args = arguments;
    const auto client = takeNode(args);
    if (!args.isEmpty()) throw UsageError();
    if (!client->EchoSCU()) failRequest(*client);
    return 0;
}
