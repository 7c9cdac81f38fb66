#include "database/ReportedStudy.h"

#include "core/Logger.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/SQLiteAdapter.h"
#include "database/SQLiteConnection.h"
#include "dicom/DcmSRObj.h"

namespace {

// Asks the database. Without one the result is empty, and nothing is stored.
template <class Result>
Result ask(const std::function<Result(TSQLiteConnection&)>& question) {
    if (!::Archive::Instance().IsOpen()) return Result();
    try {
        return question(*TSQLiteConnection::GetInstance());
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("ReportedStudy", e);
        return Result();
    }
}

}  // namespace

QString ReportedStudy::Archive(const QString& studyUid) {
    return ask<QString>([&](TSQLiteConnection& database) { return database.ArchiveOf(studyUid); });
}

QString ReportedStudy::Receiver(const TStudyInfo& study) {
    // False also when nobody can tell, as without a database or with a damaged note, since the archive must
    // not get findings of an anonymous study.
    const bool mayLeave = ask<bool>(
        [&](TSQLiteConnection&) { return !CorrectionNotes::Here().IsAnonymous(study.StudyInstanceUID); });
    if (!mayLeave) return {};
    const bool isOfArchive = !study.Server.isEmpty() && study.Server != "Filesystem";
    return isOfArchive ? study.Server : Archive(study.StudyInstanceUID);
}

void ReportedStudy::SetArchive(const QString& studyUid, const QString& archive) {
    ask<bool>([&](TSQLiteConnection& database) {
        database.SetArchiveOf(studyUid, archive);
        return true;
    });
}

std::vector<TExtendedSRItem> ReportedStudy::Series(const QString& studyUid) {
    std::vector<TExtendedSRItem> items;
    const QList<TSeriesInfo> series = ::Archive::Instance().SeriesOf(studyUid);
    if (series.isEmpty()) return items;
    TSQLiteAdapter database;
    for (const TSeriesInfo& one : series)
        if (TExtendedSRItem item = database.CreateExtendedSRItem(one.SerInstUID); !item.IsEmpty())
            items.push_back(std::move(item));
    return items;
}
