#include "Commands.h"
#include "LocalDatabase.h"
#include "core/Error.h"

int runStudies(const QStringList& args) {
    if (args.size() > 1) throw UsageError();
    TSQLiteAdapter database;
    openLocalDatabase(database);
    TStudyInfo filter;
    const QString typed = args.value(0);
    QStringList studies, byId;
    filter.PatientName = typed.isEmpty() ? QString() : typed + '*';
    database.StudyLevelFind(filter, studies);
    filter.PatientName.clear();
    filter.PatientID = typed;
    database.StudyLevelFind(filter, byId);
    studies += byId;
    studies.removeDuplicates();

    TArrStudyInfo rows;
    for (const QString& uid : std::as_const(studies)) {
        TStudyInfo row;
        if (database.GetStudyRow(uid, row)) rows.append(row);
    }
    TStudyInfoHelper::SortByDescendingDateTime(rows);
    for (const TStudyInfo& row : std::as_const(rows)) {
        const int files = database.GetNumberOfFilesByStudyInstanceUID(row.StudyInstanceUID);
        print(QStringList{row.StudyInstanceUID, row.StudyDate, row.PatientID, row.PatientName, row.Modalities,
                          QString::number(files), row.StudyDescription}
                  .join("  "));
    }
    print(QStringLiteral("%1 studies").arg(rows.size()));
    return 0;
}
