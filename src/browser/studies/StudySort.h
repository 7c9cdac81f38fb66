#pragma once

#include <QHash>
#include <QString>

#include "database/StudyInfo.h"

/// Which studies the status filter lets through, in the order of its list.
enum class StatusFilter { All, Unread, Read, Locked, Local };
bool PassesStatusFilter(const TStudyInfo& study, StatusFilter filter);

/// What studies are sorted by in one column of the study table. Make one for each sorting: it remembers the
/// dates that it has read.
class StudySortKeys {
public:
    explicit StudySortKeys(int column) : m_column(column) {}

    /// Texts compare character by character, so "10" comes before "9"; numbers of images as numbers.
    QString Key(const TStudyInfo& study);
    QString DateKey(const QString& date);  ///< for a date as people read it

private:
    int m_column;
    QHash<QString, QString> m_dates;
};

/// The letters without case and accents, as indexes put them: Ç beside C, Ø beside O.
QString SortText(const QString& text);

/// Sorts by a column of the study table (-1: not at all). Descending is the ascending order turned round.
void SortStudies(TArrStudyInfo& studies, int column, bool descending);
