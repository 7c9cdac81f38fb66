#include <QJsonArray>
#include <QJsonDocument>
#include <QRegularExpression>

#include "database/ColumnValues.h"
#include "database/DatabaseFile.h"
#include "database/ObjectRows.h"
#include "database/SQLiteConnection.h"
#include "dicom/Uids.h"

// What people type becomes LIKE patterns; every value is bound. An empty pattern stands for "anything".

namespace {

const std::string filteredStudies =
    "SELECT study_iuid AS suid FROM study JOIN patient USING (local_patient_id) WHERE "
    "(?1 = '' OR patient_id LIKE ?1) AND (?2 = '' OR patient_name LIKE ?2) AND "
    "(?3 = '' OR patient_sex LIKE ?3) AND (?4 = '' OR patient_birthdate = ?4) AND "
    "(?5 = '' OR study_iuid LIKE ?5) AND (?6 = '' OR study_description LIKE ?6) AND "
    "(?7 = '' OR ref_physician_name LIKE ?7) AND (?8 = '' OR accession_number LIKE ?8) AND "
    "(?9 = '' OR study_date >= ?9) AND (?10 = '' OR study_date <= ?10) AND "
    "(?11 = '' OR EXISTS (SELECT 1 FROM series WHERE study_iuid = suid AND institution_name LIKE ?11)) AND "
    "(?12 = '[]' OR EXISTS (SELECT 1 FROM series WHERE study_iuid = suid AND "
    "modality IN (SELECT value FROM json_each(?12))))";
const std::string oneFilteredStudy = filteredStudies + " AND study_iuid = ?13";

QString pattern(const QString& typed, const char* behind = "") {
    if (typed.isEmpty()) return {};
    return QString(typed).replace('*', '%').replace('?', '_') + behind;
}

// "*" alone asks for nothing.
QString patternOrAny(const QString& typed) {
    return typed == "*" ? QString() : pattern(typed);
}

// The parts of a name are divided by "^", but typed with blanks.
QString namePattern(const QString& typed) {
    return pattern(typed.trimmed()).replace(' ', '_');
}

QString isoDate(const QString& date) {
    return ConvertDCMToTDate(date).toString("yyyy-MM-dd");
}

struct DateRange {
    QString from, to;  // "yyyy-mm-dd", empty for an open end
};

// "20240101-20240131", open at either end, or one date.
DateRange splitDateRange(const QString& text) {
    static const QRegularExpression range(R"(^(\d{8})?-(\d{8})?$)");
    const QRegularExpressionMatch match = range.match(text.trimmed());
    if (match.hasMatch()) return {isoDate(match.captured(1)), isoDate(match.captured(2))};
    return {isoDate(text), isoDate(text)};
}

// Blanks at the ends do not count: the columns have none.
QString jsonList(const QStringList& values) {
    QJsonArray list;
    for (const QString& value : values) list.append(value.trimmed());
    return QString::fromUtf8(QJsonDocument(list).toJson(QJsonDocument::Compact));
}

// The last day but so many on which studies came. Empty when there were fewer.
QString dayOfUse(DatabaseFile& file, int later) {
    Query used(file,
               "SELECT DISTINCT date(created_time) AS day FROM study "
               "WHERE created_time < date('now', '+2 days') ORDER BY day DESC LIMIT 1 OFFSET ?");
    used << later;
    return used.texts().value(0);
}

// The newest day that does not stand on this computer's clock alone: a device has given it, or, where none
// has sent anything for thirty days of use, seven later ones have followed. "yyyy-mm-dd", empty when there is
// none.
QString confirmedDay(DatabaseFile& file) {
    QString study, day;
    Query dated(file,
                "SELECT study_iuid, study_date FROM study WHERE study_date <= created_time "
                "AND created_time >= ? ORDER BY study_date DESC");
    dated << dayOfUse(file, 30);
    while (dated.next()) {
        dated >> study >> day;
        // What was made here has its day from this clock, films, too.
        if (!IsOwnUID(study) && ObjectRows::oldestOfDevice(file, study)) return day;
    }
    return dayOfUse(file, 7);
}

}  // namespace

void TSQLiteConnection::BuildAndRunFilterQuery(const TStudyInfo& Filter, QStringList& SUIDList,
                                               const QString& OnlyStudy) {
    const DateRange dates = splitDateRange(Filter.StudyDate);
    Query query(File(), OnlyStudy.isEmpty() ? filteredStudies.c_str() : oneFilteredStudy.c_str());
    query << pattern(Filter.PatientID, "%") << namePattern(Filter.PatientName) << Filter.PatientSex
          << isoDate(Filter.PatientBD)
          << (Filter.StudyInstanceUID.isEmpty() ? "" : Filter.StudyInstanceUID + '%')
          << patternOrAny(Filter.StudyDescription) << namePattern(Filter.PhysiciansName)
          << pattern(Filter.AccessionNumber, "%") << dates.from << dates.to
          << patternOrAny(Filter.InstitutionName)
          << jsonList(Filter.Modalities.split('\\', Qt::SkipEmptyParts));
    if (!OnlyStudy.isEmpty()) query << OnlyStudy;
    SUIDList += query.texts();
}

QStringList TSQLiteConnection::FindStudies(const TStudyKeys& Keys) {
    Query query(File(),
                "SELECT study_iuid FROM study JOIN patient USING (local_patient_id) WHERE "
                "(?1 = '[]' OR patient_id IN (SELECT value FROM json_each(?1))) AND "
                "(?2 = '[]' OR study_iuid IN (SELECT value FROM json_each(?2))) AND "
                "(?3 = '[]' OR accession_number IN (SELECT value FROM json_each(?3)))");
    query << jsonList(Keys.PatientIDs) << jsonList(Keys.StudyInstanceUIDs) << jsonList(Keys.AccessionNumbers);
    return query.texts();
}

// Clocks go wrong, and what they have written stays. A study whose date of registration lies in the future,
// or before that of an earlier row, came no later than the next one; and none came before it, or an earlier
// one, was made.
QStringList TSQLiteConnection::GetStudiesForOverflowManagement(int NumberOfDays) {
    Query query(File(),
                "SELECT study_iuid FROM (SELECT study_iuid, locked, "
                "max(iif(study_date <= date('now'), study_date, '')) OVER (ORDER BY place) AS made, "
                "min(iif(created_time = latest, latest, NULL)) OVER (ORDER BY place DESC) AS received "
                "FROM (SELECT *, rowid AS place, max(iif(created_time < date('now', '+2 days'), "
                "created_time, '')) OVER (ORDER BY rowid) AS latest FROM study)) "
                "WHERE locked = 0 AND max(made, received) < date(min(date('now'), ?), ?)");
    query << confirmedDay(File()) << QStringLiteral("-%1 day").arg(NumberOfDays);
    return query.texts();
}
