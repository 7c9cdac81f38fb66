#pragma once

#include <QStringList>
#include <memory>

#include "database/SQLiteAdapter.h"
#include "database/StudyInfo.h"

/// What the browser asks of the study database: rows, flags, series and images. Without an open database
/// every answer is empty. UI thread.
class LocalStudies {
public:
    /// Opens the database in the folders of the server settings; an empty text on success, else folder and
    /// reason. With "direct" there is no database, and that is no problem.
    QString Open();
    bool IsOpen() const { return m_database != nullptr; }
    TSQLiteAdapter* Database() const { return m_database.get(); }
    bool IsEmpty() const;

    /// The studies that fit a filter of the search mask, as rows of the study list.
    TArrStudyInfo Find(const TStudyInfo& filter) const;
    /// Whether one study fits it.
    bool Fits(const TStudyInfo& filter, const QString& studyUid) const;
    TArrStudyInfo Rows(const QStringList& studyUids) const;
    /// False when the database has no such study.
    bool Row(const QString& studyUid, TStudyInfo& row) const;
    /// Sets the four flags of a row from whatever source.
    void ApplyFlags(TStudyInfo& row) const;

    /// All series, also those without pictures.
    QList<TSeriesInfo> SeriesOf(const QString& studyUid) const;
    QList<TImageInfo> ImagesOf(const QString& studyUid, const QString& seriesUid) const;

private:
    std::unique_ptr<TSQLiteAdapter> m_database;
};
