/*
 * Sorts, ticks, merges and summarises study rows in memory, without reading the database or files.
 * Sorting first works out an order of positions and moves the rows once at the end, because a row
 * carries its series and images with it. Ticks exist on studies and on series: code that sets a
 * study's tick calls CheckSeriesLevel afterwards, or the series keep their old ones. Dates stay
 * texts in the rows and are parsed anew at each call, with one special day taken as no date.
 */
#include "database/StudyInfo.h"

#include <QSet>
#include <algorithm>
#include <numeric>
#include <stdexcept>

#include "core/Texts.h"
#include "database/ColumnValues.h"
#include "dicom/DicomDates.h"

namespace {

const QDate dayZero(1899, 12, 30);

// The day that a text names. Nothing for other texts, and for the day that the database has in place of
// unreadable dates.
std::optional<QDate> dayOf(const QString& text) {
    QDate date;
    return TryDicomDateToDate(text.trimmed(), date) && date != unreadableDate ? std::optional(date)
                                                                              : std::nullopt;
}

// Orders a list by a number that is read once for each entry; equal numbers keep their order.
template <class T, class Number>
void sortByNumber(QList<T>& list, Number number) {
    // The position is the second part of the pair and so breaks ties, which keeps equal numbers in
    // order although std::sort is not stable. Numbers 3, 1, 3 become (3,0), (1,1), (3,2) and sort
    // to positions 1, 0, 2.
    std::vector<std::pair<int, qsizetype>> order;
    order.reserve(size_t(list.size()));
    for (qsizetype i = 0; i < list.size(); ++i) order.emplace_back(number(list.at(i)), i);
    std::sort(order.begin(), order.end());
    QList<T> sorted;
    sorted.reserve(list.size());
    for (const auto& entry : order) sorted.append(std::move(list[entry.second]));
    list = std::move(sorted);
}

QString keyText(const std::variant<double, QString>& key) {
    if (const QString* text = std::get_if<QString>(&key)) return *text;
    // Whole numbers come out without a decimal point, 2.0 as "2", so that keyNumber can read them
    // back. 2.5 stays "2.5" and is refused there.
    return QString::number(std::get<double>(key), 'g', 15);
}

int keyNumber(const std::variant<double, QString>& key) {
    bool ok = false;
    const int number = keyText(key).toInt(&ok);
    if (!ok) throw std::invalid_argument("sort key is no whole number: " + keyText(key).toStdString());
    return number;
}

int compareKeys(const std::variant<double, QString>& a, const std::variant<double, QString>& b) {
    // Only two numbers are compared by value. As soon as one key is a text both are compared as
    // texts, where "10" comes before "9".
    if (a.index() == 0 && b.index() == 0) {
        const double x = std::get<double>(a), y = std::get<double>(b);
        return x < y ? -1 : x > y;
    }
    return keyText(a).compare(keyText(b));
}

// The index of the row for each place after sorting. The steps must stay as they are: they decide the order
// of rows with equal keys, which people know from the study list.
std::vector<qsizetype> shellSortOrder(const QList<TSISortRecord>& rows, TShellSortType type) {
    // Holds positions in `rows`, which itself is not changed. The helpers below take places in
    // this vector, not row numbers.
    std::vector<qsizetype> order(size_t(rows.size()));
    std::iota(order.begin(), order.end(), 0);
    const auto compare = [&](qsizetype a, qsizetype b) {
        return compareKeys(rows.at(order[size_t(a)]).Index, rows.at(order[size_t(b)]).Index);
    };
    const auto greater = [&](qsizetype a, qsizetype b) {
        if (type == TShellSortType::sstSortAsString) return compare(a, b) > 0;
        return keyNumber(rows.at(order[size_t(a)]).Index) > keyNumber(rows.at(order[size_t(b)]).Index);
    };
    const auto swap = [&](qsizetype a, qsizetype b) { std::swap(order[size_t(a)], order[size_t(b)]); };

    // Signed on purpose of the arithmetic: an empty list gives -1 and a single row 0, both make
    // the first gap 0, and the order is returned as it began.
    const qsizetype high = rows.size() - 1;
    if (high == 1) {
        // Two rows with equal keys change places here. SortByDescendingDateTime reads the result
        // backwards, so there they end up as they were.
        if (compare(0, 1) >= 0) swap(0, 1);
        return order;
    }
    for (qsizetype gap = high / 2; gap > 0; gap /= 2) {
        for (qsizetype i = 0; i <= high - gap; ++i) {
            // Since gap is at least 1, i + 1 stays within the list. With larger gaps this can pass
            // over a pair that is out of order; the last round, with gap 1, still puts it right.
            if (compare(i, i + 1) == 0) continue;
            // Sinks a smaller key towards the front. Near the start j goes to 0 and not below, and
            // the loop ends there because `greater` is strict: after the swap it is false. Keys 3,
            // 1, 2 become 1, 3, 2 and then 1, 2, 3.
            for (qsizetype j = i; greater(j, j + gap); j = j > gap ? j - gap : 0) swap(j, j + gap);
        }
    }
    return order;
}

}  // namespace

void TSeriesInfo::SortImages() {
    sortByNumber(Images, [](const TImageInfo& image) { return StrDigitsToInt(image.ImageNumber); });
}

void TStudyInfo::SortSeries() {
    sortByNumber(Series, [](const TSeriesInfo& series) {
        // The -1 puts presentation states ahead of series numbered 0 and up.
        return series.SerModality == "PR" ? -1 : StrDigitsToInt(series.SeriesNumber);
    });
}

void TStudyInfo::SetDerivedValues() {
    QStringList modalities;
    qsizetype files = 0;
    for (TSeriesInfo& series : Series) {
        if (!series.SerModality.isEmpty()) modalities.append(series.SerModality);
        // Counts come from the image rows, so these must be filled first; a count set earlier is
        // overwritten. CT series of 100 and 50 images and a PR series of 2 give "CT\PR" and 150
        // for the study, while the PR row still says 2.
        series.NumberOfFiles = QString::number(series.Images.size());
        if (series.SerModality != "PR") files += series.Images.size();  // states are no images
    }
    modalities.removeDuplicates();
    modalities.sort();
    Modalities = modalities.join('\\');
    NumberOfFiles = QString::number(files);
}

void TStudyInfo::CheckSeriesLevel() {
    // With Mix the series' own ticks are the only record of what was chosen, so they must not be
    // overwritten.
    if (Checked == TriStateCheck::Mix) return;
    for (TSeriesInfo& series : Series) series.Checked = Checked == TriStateCheck::Checked;
}

std::optional<QDate> TStudyInfo::StudyDay() const {
    return dayOf(StudyDate);
}

std::optional<QDate> TStudyInfo::BirthDay() const {
    return dayOf(PatientBD);
}

std::optional<QTime> TStudyInfo::StudyClock() const {
    QTime time;
    return TryDicomTimeToTime(StudyTime.trimmed(), time) ? std::optional(time) : std::nullopt;
}

bool TStudyInfo::ConvertStudyDateToDateTime(QDateTime& StudyDateTime) const {
    const std::optional<QDate> day = StudyDay();
    // A date without a readable time counts as midnight.
    if (day) StudyDateTime = QDateTime(*day, StudyClock().value_or(QTime(0, 0)));
    return day.has_value();
}

double TStudyInfo::GetStudyDateTime() const {
    const std::optional<QDate> day = StudyDay();
    if (!day) return dayZero.daysTo(unreadableDate);
    // Whole days plus the part of the day that has passed: noon on 1900-01-01 gives 2.5.
    return dayZero.daysTo(*day) + StudyClock().value_or(QTime(0, 0)).msecsSinceStartOfDay() / 86'400'000.0;
}

void TStudyInfo::GetAllSerInstUIDs(QStringList& IndexList) const {
    IndexList.clear();
    for (qsizetype i = 0; i < Series.size(); ++i) IndexList.append(QString::number(i));
}

void TStudyInfo::GetCheckedSeriesIndices(QStringList& CheckedSeriesList) const {
    CheckedSeriesList.clear();
    // Only the series' own ticks are read, not the study's.
    for (qsizetype i = 0; i < Series.size(); ++i)
        if (Series.at(i).Checked) CheckedSeriesList.append(QString::number(i));
}

QString TStudyInfo::GetCompositeBodyParts() const {
    QMap<QString, QString> parts;
    for (const TSeriesInfo& series : Series) {
        const QString key = series.BodyPart.toLower();
        // The map sorts by the lower-case key and keeps the first spelling: "HEAD", "Chest",
        // "head" give Chest and HEAD. Series without a body part together add one empty line at
        // the top.
        if (!parts.contains(key)) parts.insert(key, series.BodyPart);
    }
    QString lines;
    for (const QString& part : parts) lines += part + "\r\n";
    return lines;
}

bool TStudyInfo::HasEqualPatientSex(const QString& Sex) const {
    const QString asked = Sex.toUpper(), here = PatientSex.toUpper();
    return asked == here || ((asked == "M" || asked == "F") && here == "O");
}

QString TStudyInfo::NormalizedPatientName(const QString& PatientName) {
    const qsizetype first = PatientName.indexOf(',');
    const qsizetype second = first < 0 ? -1 : PatientName.indexOf(',', first + 1);
    // With fewer than two commas `second` is -1, for which left returns the whole text.
    // "Doe,John,Dr" becomes "doe,john"; "^" does not separate parts here.
    return PatientName.left(second).toLower();
}

void TStudyInfoHelper::CopyArray(const TArrStudyInfo& InArray, TArrStudyInfo& OutArray, bool AppendArray) {
    OutArray = AppendArray ? OutArray + InArray : InArray;
}

void TStudyInfoHelper::MergeStudyInfoArrays(const TArrStudyInfo& InStudies, TArrStudyInfo& MergedStudies) {
    QSet<QString> known;
    for (const TStudyInfo& study : std::as_const(MergedStudies)) known.insert(study.StudyInstanceUID);
    // `known` is not extended in the loop, so two incoming rows of one new study are both
    // appended.
    for (const TStudyInfo& study : InStudies)
        if (!known.contains(study.StudyInstanceUID)) MergedStudies.append(study);
}

void TStudyInfoHelper::FilterPatientLevel(const TArrStudyInfo& InArray, TArrStudyInfo& outArray) {
    QSet<QString> known;
    for (const TStudyInfo& study : InArray) {
        if (study.StudyInstanceUID.isEmpty()) continue;
        // The line break keeps ID and name apart, so that "12" with "3A" differs from "123" with
        // "A". Sex and birth date are not in the key: the first row of a patient supplies them.
        const QString key = (study.PatientID + '\n' + study.PatientName).toLower();
        if (known.contains(key)) continue;
        known.insert(key);
        TStudyInfo patient;
        patient.PatientName = study.PatientName;
        patient.PatientID = study.PatientID;
        patient.PatientSex = study.PatientSex.trimmed();
        patient.PatientBD = study.PatientBD;
        outArray.append(patient);
    }
}

void TStudyInfoHelper::FindCheckedStudies(QStringList& SelNodes, const TArrStudyInfo& Studies) {
    SelNodes.clear();
    QSet<QString> seen;
    for (qsizetype i = 0; i < Studies.size(); ++i) {
        const QString uid = Studies.at(i).StudyInstanceUID.toLower();
        // Mix counts as ticked. An unticked row is skipped before its UID is noted, so a later
        // ticked row of the same study is still found.
        if (Studies.at(i).Checked == TriStateCheck::Unchecked || seen.contains(uid)) continue;
        seen.insert(uid);
        SelNodes.append(QString::number(i));
    }
}

void TStudyInfoHelper::GetCheckedFilenames(const TArrStudyInfo& StudyInfoArray, QStringList& lOut) {
    lOut.clear();
    for (const TStudyInfo& study : StudyInfoArray) {
        if (study.Checked == TriStateCheck::Unchecked) continue;
        for (const TSeriesInfo& series : study.Series) {
            // A fully ticked study gives the files of all its series, whatever their own ticks
            // say; those decide only with Mix.
            if (!series.Checked && study.Checked != TriStateCheck::Checked) continue;
            for (const TImageInfo& image : series.Images) lOut.append(image.ImgFilename);
        }
    }
}

void TStudyInfoHelper::UncheckAllStudies(TArrStudyInfo& InputArray) {
    for (TStudyInfo& study : InputArray) {
        study.Checked = TriStateCheck::Unchecked;
        study.CheckSeriesLevel();
    }
}

void TStudyInfoHelper::SelectStudies(TArrStudyInfo& AllStudies, const QStringList& ToBeSelected) {
    if (ToBeSelected.isEmpty()) return;
    const QSet<QString> selected(ToBeSelected.begin(), ToBeSelected.end());
    for (TStudyInfo& study : AllStudies) {
        study.Checked =
            selected.contains(study.StudyInstanceUID) ? TriStateCheck::Checked : TriStateCheck::Unchecked;
        study.CheckSeriesLevel();
    }
}

void TStudyInfoHelper::ShellSort(QList<TSISortRecord>& Arr, TShellSortType ShellSortType) {
    // The order is complete before a row is moved, so a key that throws leaves Arr unchanged.
    const std::vector<qsizetype> order = shellSortOrder(Arr, ShellSortType);
    QList<TSISortRecord> sorted;
    sorted.reserve(Arr.size());
    for (const qsizetype i : order) sorted.append(std::move(Arr[i]));
    Arr = std::move(sorted);
}

void TStudyInfoHelper::SortByDescendingDateTime(TArrStudyInfo& InputArray) {
    QList<TSISortRecord> rows;
    rows.reserve(InputArray.size());
    for (const TStudyInfo& study : std::as_const(InputArray)) rows.append({study.GetStudyDateTime(), study});
    ShellSort(rows);
    // Reading the ascending result backwards puts the newest first and rows without a date, which
    // have the value of 1800, behind later days. The target already has the right size, so its
    // rows are overwritten in place.
    std::transform(rows.rbegin(), rows.rend(), InputArray.begin(),
                   [](TSISortRecord& row) { return std::move(row.Value); });
}
