#include "Commands.h"
#include "Node.h"

int runMove(const QStringList& arguments) {
    QStringList args = arguments;
    const auto client = takeNode(args);
    const QString destination = takeOption(args, "--to");
    if (args.size() != 1 || destination.isEmpty()) throw UsageError();
    int moved = 0;
    const auto count = [&](int position, int) { moved = position; };
    if (!client->MoveSCUStudy(args[0], count, destination)) failRequest(*client);
    print(QStringLiteral("%1 images sent to %2").arg(moved).arg(destination));
    return 0;
}
