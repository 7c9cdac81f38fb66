#include "Commands.h"
#include "LocalDatabase.h"
#include "core/Error.h"
#include "database/SeriesSource.h"

int runSeries(const QStringList& args) {
    if (args.size() != 1) throw UsageError();
    TSQLiteAdapter database;
    openLocalDatabase(database);
    if (!database.SetStudyInstanceUID(args[0])) throw Error("there is no study " + args[0]);
    const std::unique_ptr<SeriesSource> source = FromDatabase(database.getStudyInfo());
    for (const SeriesDescription& series : source->Series()) {
        print(QStringLiteral("%1  %2  %3  %4  %5 images")
                  .arg(series.uid, series.number, series.modality, series.description)
                  .arg(series.images));
        for (int sequence = 0; sequence < series.sequences; ++sequence) {
            const auto files = source->Files(series.uid, sequence, stInstanceNo);
            if (series.sequences > 1) print(QStringLiteral("  part %1").arg(sequence + 1));
            for (const SeriesEntry& entry : files->entries) print("    " + entry.key);
        }
    }
    return 0;
}
