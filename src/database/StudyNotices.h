#pragma once

#include <QObject>

/// Tells of every change that this process makes to the study database, after its commit, and of studies that
/// others have added, deleted or marked, once LoadModelFromDB or LoadSeriesFromDB sees it. The one object
/// belongs to TSQLiteConnection: TSQLiteConnection::GetInstance()->Notices().
class StudyNotices : public QObject {
    Q_OBJECT

signals:
    void changed(QString studyUid);  ///< import, delete, read or lock flag
    void allChanged();               ///< all rows deleted, or another database opened
};
