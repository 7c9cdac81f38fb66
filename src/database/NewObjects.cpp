/*
 * Has new DICOM files written and placed by a worker and registers them afterwards in one call.
 * StoreNewObjects settles the options before the worker starts, writeAll runs the writers one by
 * one, and enter turns their outcomes into results. The lists keep the order of the writers
 * throughout, so a caller can match results by position.
 */
#include "database/NewObjects.h"

#include <QCoreApplication>
#include <QFile>
#include <QTemporaryDir>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/Archive.h"

namespace {

const char* const source = "NewObjects";

struct Written {
    std::optional<PlacedFile> placed;
    QString problem;
};

Written write(const ObjectWriter& writer, const QString& file, const PlacingOptions& options) {
    Written written;
    try {
        writer(file);
        written.placed = PlaceFile(file, options, &written.problem);
        if (!written.placed) return written;
        if (!CanReplace(written.placed->path, file)) {
            // The file already lies in the image box here, so it has to be taken out before the
            // error is reported.
            TakeBack(*written.placed);
            throw Error(written.placed->path + " cannot be read back");
        }
        if (written.placed->isReplacement)  // the picture shows the former content
            QFile::remove(written.placed->path.chopped(4) + ".bmp");
    } catch (...) {
        // Also clears `placed`, which may be set by now, so that enter passes over this object.
        // Catching here lets the next writers run.
        written = {{}, LogCaught(source)};
    }
    return written;
}

QList<Written> writeAll(const QList<ObjectWriter>& writers, const QString& work,
                        const PlacingOptions& options) {
    if (!CreateDirectoryLogged(work)) throw Error(work + " cannot be made");
    // Deleted with its content when writeAll returns; by then PlaceFile has dealt with each file.
    const QTemporaryDir folder(work + "new-XXXXXX");
    if (!folder.isValid()) throw Error(folder.errorString());
    QList<Written> all;
    for (const ObjectWriter& writer : writers)
        all << write(writer, folder.filePath(QString::number(all.size()) + ".dcm"), options);
    return all;
}

QList<StoredObject> enter(const QList<Written>& all) {
    QList<PlacedFile> placed;
    for (const Written& one : all)
        if (one.placed) placed << *one.placed;
    const QStringList refused = Archive::Instance().Enter(placed);
    QList<StoredObject> stored;
    for (const Written& one : all) {
        // Enter names refused files by their source, which is the temporary path. The running
        // number in writeAll keeps these apart.
        const bool isStored = one.placed && !refused.contains(one.placed->source);
        stored << StoredObject{isStored ? one.placed->path : QString(), one.problem};
        if (isStored) TLogger::getInstance()->Log(LOG_BASIC, "Database", "New object: " + one.placed->path);
    }
    return stored;
}

}  // namespace

void StoreNewObjects(QObject* owner, const QList<ObjectWriter>& writers,
                     std::function<void(const QList<StoredObject>&)> then, const PlacingOptions& given) {
    Archive& archive = Archive::Instance();
    if (!archive.IsOpen()) archive.Open();
    PlacingOptions options = given;
    // Read only after the attempt to open the archive, and replaces any folder that the caller
    // gave.
    options.imageBoxDir = archive.Box().folder();
    RunInBackground(
        qApp,
        [writers, options, work = TConfig::GetInstance()->GetInfo()->ConverterDir()] {
            return writeAll(writers, work, options);
        },
        [owner = QPointer<QObject>(owner), then = std::move(then),
         count = writers.size()](const auto& outcome) {
            // If the worker failed as a whole, for example without a temporary folder, each writer
            // gets the same problem, so the number of results still equals that of the writers.
            const QList<StoredObject> stored =
                outcome ? enter(*outcome) : QList<StoredObject>(count, {{}, outcome.Problem()});
            if (owner) then(stored);
        });
}

void StoreNewObject(QObject* owner, const ObjectWriter& write, std::function<void(const StoredObject&)> then,
                    const PlacingOptions& options) {
    // first() relies on there being one result for each writer, also after a failure.
    StoreNewObjects(
        owner, {write}, [then = std::move(then)](const QList<StoredObject>& stored) { then(stored.first()); },
        options);
}
