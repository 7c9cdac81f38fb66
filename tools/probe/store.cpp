#include <QFileInfo>

#include "Commands.h"
#include "Node.h"

int runStore(const QStringList& arguments) {
    QStringList args = arguments;
    const auto client = takeNode(args);
    if (args.isEmpty()) throw UsageError();
    QStringList files;
    int sent = 0;
    for (const QString& path : args) {
        if (!QFileInfo(path).isDir()) {
            files << path;
            continue;
        }
        int ofFolder = 0;
        if (!client->StoreSCU(path, {}, false, [&](int position, int) { ofFolder = position; }))
            failRequest(*client);
        sent += ofFolder;
    }
    const auto showFailure = [&](const QString& path, const QString& problem) {
        if (problem.isEmpty())
            ++sent;
        else
            print(path + ": " + problem);
        return true;
    };
    const bool isDone = files.isEmpty() || client->StoreFiles(files, {}, false, showFailure);
    print(QStringLiteral("%1 images sent").arg(sent));
    if (!isDone) failRequest(*client);
    return 0;
}
