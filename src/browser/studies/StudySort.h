#pragma once

#include <QHash>
#include <QString>
#include <compare>

#include "database/StudyInfo.h"

/// Which studies the status filter lets through, in the order of its list.
enum class StatusFilter { All, Unread, Read, Locked, Local };
bool PassesStatusFilter(const TStudyInfo& study, StatusFilter filter);

/// A text by which rows are sorted, letter by letter. The first sixteen letters are kept as numbers for
/// speed: sorting a hundred thousand rows compares them two million times.
class SortKey {
public:
    SortKey() = default;
    SortKey(const QString& text);
    friend std::strong_ordering operator<=>(const SortKey& a, const SortKey& b) {
        if (a.m_first != b.m_first) return a.m_first <=> b.m_first;
        if (a.m_second != b.m_second) return a.m_second <=> b.m_second;
        return a.m_text.compare(b.m_text) <=> 0;
    }
    bool operator==(const SortKey& other) const { return *this <=> other == 0; }

private:
    quint64 m_first = 0, m_second = 0;
    QString m_text;  ///< empty when the numbers say it all
};

/// The keys by which studies are sorted in one column of the study table. Make one object for each sorting:
/// it remembers the dates that it has read.
class StudySortKeys {
public:
    explicit StudySortKeys(int column) : m_column(column) {}

    /// The study's key in this column. Texts compare character by character, so "10" comes before "9", but
    /// numbers of images compare as numbers.
    QString Key(const TStudyInfo& study);
    QString DateKey(const QString& date);  ///< the sort key of a date as the list shows it

private:
    int m_column;
    QHash<QString, QString> m_dates;
};

/// Sorts by a column of the study table; not at all for -1. The descending order is the ascending one
/// reversed.
void SortStudies(TArrStudyInfo& studies, int column, bool descending);
