/*
 * Filters studies by status and sorts them by the text keys of a column. SortStudies has
 * StudySortKeys make one key per study, from the column's key function or else its text, and
 * orders the keys with their indices before it moves the studies. DateKey remembers the dates it
 * has read, so that repeated ones are parsed once.
 */
#include "browser/studies/StudySort.h"

#include <algorithm>

#include "browser/studies/StudyColumns.h"
#include "core/Texts.h"
#include "dicom/DicomDates.h"

bool PassesStatusFilter(const TStudyInfo& study, StatusFilter filter) {
    switch (filter) {
        case StatusFilter::Unread:
            return !study.Read;
        case StatusFilter::Read:
            return study.Read;
        case StatusFilter::Locked:
            return study.Locked;
        case StatusFilter::Local:
            return study.Local;
        case StatusFilter::All:
            break;
    }
    return true;
}

// Keeps the first sixteen letters as one byte each. From the first letter beyond Latin-1 on, all bytes are
// 0xFF. When the bytes of two keys are equal, the whole texts decide.
SortKey::SortKey(const QString& text) {
    constexpr char16_t last = 0xFF;
    constexpr qsizetype letters = 16;
    bool isPlain = true;
    for (qsizetype i = 0; i < letters; ++i) {
        const char16_t letter = i < text.size() ? text[i].unicode() : 0;
        // The letter 0xFF itself is not plain either, since its byte serves as the mark.
        isPlain = isPlain && letter < last;
        quint64& part = i < letters / 2 ? m_first : m_second;
        // The first letter ends up in the highest byte, so comparing numbers compares letters:
        // "AB" gives 0x4142 and six zero bytes.
        part = part << 8 | (isPlain ? letter : last);
    }
    if (!isPlain || text.size() > letters) m_text = text;
}

QString StudySortKeys::DateKey(const QString& date) {
    const auto known = m_dates.constFind(date);
    if (known != m_dates.cend()) return *known;
    QDate read;
    // Unreadable dates get an empty key, which sorts first, and are remembered as well.
    const QString key = TryDicomDateToDate(date, read) ? DateToDicomDate(read) : QString();
    m_dates.insert(date, key);
    return key;
}

QString StudySortKeys::Key(const TStudyInfo& study) {
    const StudyColumnInfo& column = ColumnInfo(m_column);
    return column.key ? column.key(study, *this) : PlainLetters(column.text(study));
}

void SortStudies(TArrStudyInfo& studies, int column, bool descending) {
    if (column < 0) return;
    StudySortKeys keys(column);
    std::vector<std::pair<QString, qsizetype>> order;
    order.reserve(size_t(studies.size()));
    for (qsizetype i = 0; i < studies.size(); ++i) order.emplace_back(keys.Key(studies[i]), i);
    std::stable_sort(order.begin(), order.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    // Studies with equal keys are turned around too.
    if (descending) std::reverse(order.begin(), order.end());
    TArrStudyInfo sorted;
    sorted.reserve(studies.size());
    // Each index occurs once, so no study is read after its move.
    for (const auto& [key, index] : order) sorted.append(std::move(studies[index]));
    studies = std::move(sorted);
}
