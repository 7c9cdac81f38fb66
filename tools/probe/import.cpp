#include <QFileInfo>

#include "Commands.h"
#include "LocalDatabase.h"
#include "core/Error.h"
#include "core/FolderContents.h"
#include "database/ImportFileToDatabase.h"

int runImport(const QStringList& args) {
    if (args.size() != 1) throw UsageError();
    QStringList files = args;
    if (QFileInfo(args[0]).isDir()) {
        files.clear();
        ScanSubFolder(args[0], "*.*", files);
    }
    TSQLiteAdapter database;
    openLocalDatabase(database);
    int failed = 0;
    for (const QString& file : std::as_const(files)) {
        const QString stored = ImportFileToDatabase(QFileInfo(file).absoluteFilePath(), false);
        print(stored.isEmpty() ? file + "  FAILED" : stored);
        failed += stored.isEmpty();
    }
    if (failed > 0)
        throw Error(QStringLiteral("%1 of %2 files were not imported").arg(failed).arg(files.size()));
    return 0;
}
