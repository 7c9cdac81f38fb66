#pragma once

#include <QObject>

/// Reports every change that this process makes to the study database, after its commit, and studies that
/// others have added, deleted or marked, once LoadModelFromDB or LoadSeriesFromDB has read them. The one
/// object belongs to TSQLiteConnection: TSQLiteConnection::GetInstance()->Notices().
class StudyNotices : public QObject {
    Q_OBJECT

signals:
    /// The study was imported or deleted, or its read or lock flag has changed.
    void changed(QString studyUid);
    void allChanged();  ///< all rows are to be read again, as after all were deleted
};
