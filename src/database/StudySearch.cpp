#include <QJsonArray>
#include <QJsonDocument>
#include <QRegularExpression>

#include "database/ColumnValues.h"
#include "database/DatabaseFile.h"
#include "database/SQLiteConnection.h"
#include "dicom/PatientIdentity.h"

// What people type becomes LIKE patterns; every value is bound. An empty pattern stands for "anything".

namespace {

const std::string filteredStudies =
    "SELECT study_iuid AS suid FROM study JOIN patient USING (local_patient_id) WHERE "
    "(?1 = '' OR patient_id LIKE ?1) AND (?2 = '' OR patient_name LIKE ?2 OR is_name_like(?13, "
    "patient_name)) AND "
    "(?3 = '' OR patient_sex LIKE ?3) AND (?4 = '' OR patient_birthdate = ?4) AND "
    "(?5 = '' OR study_iuid LIKE ?5) AND (?6 = '' OR study_description LIKE ?6) AND "
    "(?7 = '' OR ref_physician_name LIKE ?7 OR is_name_like(?14, ref_physician_name)) AND (?8 = '' OR "
    "accession_number LIKE ?8) AND "
    "(?9 = '' OR study_date >= ?9) AND (?10 = '' OR study_date <= ?10) AND "
    "(?11 = '' OR EXISTS (SELECT 1 FROM series WHERE study_iuid = suid AND institution_name LIKE ?11)) AND "
    "(?12 = '[]' OR EXISTS (SELECT 1 FROM series WHERE study_iuid = suid AND "
    "modality IN (SELECT value FROM json_each(?12))))";
const std::string oneFilteredStudy = filteredStudies + " AND study_iuid = ?15";

QString pattern(const QString& typed, const char* behind = "") {
    if (typed.isEmpty()) return {};
    return QString(typed).replace('*', '%').replace('?', '_') + behind;
}

// "*" alone restricts nothing, like an empty field.
QString patternOrAny(const QString& typed) {
    return typed == "*" ? QString() : pattern(typed);
}

// People type a blank where "^" divides the parts of a name, so a blank fits any letter.
QString namePattern(const QString& typed) {
    return pattern(typed.trimmed()).replace(' ', '_');
}

// The typed name with each word in the form of ComparableWord, so that "müller" finds "MUELLER^HANS", too.
// Empty without letters, and for parts of the name that ComparableName leaves out.
QString spellingPattern(const QString& typed) {
    QString pattern, word;
    for (const QChar character : typed.trimmed().replace('?', '*') + '^') {
        if (QStringView(u" *^").contains(character))
            pattern += ComparableWord(std::exchange(word, {})) + character;
        else
            word += character;
    }
    pattern.chop(1);
    const bool hasLetters = pattern.contains(QRegularExpression("[^ *^]"));
    return hasLetters && pattern.count('^') < 2 ? pattern.replace('*', '%') : QString();
}

QString isoDate(const QString& date) {
    return ConvertDCMToTDate(date).toString("yyyy-MM-dd");
}

struct DateRange {
    QString from, to;  // "yyyy-mm-dd", empty for an open end
};

// Reads "20240101-20240131", which can be open at either end, or one date.
DateRange splitDateRange(const QString& text) {
    static const QRegularExpression range(R"(^(\d{8})?-(\d{8})?$)");
    const QRegularExpressionMatch match = range.match(text.trimmed());
    if (match.hasMatch()) return {isoDate(match.captured(1)), isoDate(match.captured(2))};
    return {isoDate(text), isoDate(text)};
}

// The values without blanks at their ends, since the columns have none.
QString jsonList(const QStringList& values) {
    QJsonArray list;
    for (const QString& value : values) list.append(value.trimmed());
    return QString::fromUtf8(QJsonDocument(list).toJson(QJsonDocument::Compact));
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
          << jsonList(Filter.Modalities.split('\\', Qt::SkipEmptyParts))
          << spellingPattern(Filter.PatientName) << spellingPattern(Filter.PhysiciansName);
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

QStringList TSQLiteConnection::GetStudiesForOverflowManagement(int NumberOfDays) {
    Query query(File(),
                "SELECT study_iuid AS suid FROM study WHERE locked = 0 AND created_time < date('now', "
                "'localtime', ?1) AND NOT EXISTS (SELECT 1 FROM series JOIN image USING (series_iuid) "
                "WHERE study_iuid = suid AND image.created_time >= date('now', 'localtime', ?1))");
    query << QStringLiteral("-%1 day").arg(NumberOfDays);
    return query.texts();
}
