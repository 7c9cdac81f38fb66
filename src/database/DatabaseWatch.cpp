/*
 * Keeps the cache and the user interface in step with what the server and other viewers write.
 * Notices of single images are collected and taken in together when DBNotifyTimer fires, which
 * then emits one signal for the whole batch. Changes that nobody announces are found by Beat(),
 * which compares the database's version and has the differences worked out in the background. Both
 * paths do nothing while the archive is closed.
 */
#include "database/DatabaseWatch.h"

#include <QElapsedTimer>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>

#include "core/Background.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/SQLiteConnection.h"
#include "database/StudyReading.h"
#include "platform/OutsideNames.h"

namespace {

TSQLiteConnection& connection() {
    return *TSQLiteConnection::GetInstance();
}

bool isOpen() {
    return Archive::Instance().IsOpen();
}

}  // namespace

DatabaseWatch::DatabaseWatch(QObject* parent) : QObject(parent) {
    DBNotifyTimer.setSingleShot(true);
    DBNotifyTimer.setInterval(250);
    connect(&DBNotifyTimer, &QTimer::timeout, this, &DatabaseWatch::DBNotifyTimerTimer);
    StudyNotices* notices = connection().Notices();
    connect(notices, &StudyNotices::changed, this, [this](const QString& study) {
        m_changed.insert(study);
        Gather();
    });
    connect(notices, &StudyNotices::allChanged, this, [this] {
        m_refresh = true;
        Gather();
    });
}

void DatabaseWatch::Start() {
    // Sets the starting point, so that the first Beat() reacts only to commits made after this.
    if (isOpen()) m_version = connection().DataVersion();
}

void DatabaseWatch::Gather() {
    // A running timer is not restarted; otherwise a steady stream of images would put off the
    // update without end.
    if (!DBNotifyTimer.isActive()) DBNotifyTimer.start();
}

void DatabaseWatch::StudyRegistered(const QString& notice) {
    const QJsonDocument news = QJsonDocument::fromJson(notice.toUtf8());
    const QJsonArray images = news.isArray() ? news.array() : QJsonArray{news.object()};
    // Stops at the first image with an invalid UID. Those before it are already registered and are
    // taken in as usual; the search for changes below covers the rest.
    const bool isComplete = std::all_of(images.begin(), images.end(), [this](const QJsonValue& image) {
        return ImageRegistered(image["study_iuid"].toString(), image["series_iuid"].toString(),
                               image["sop_iuid"].toString());
    });
    if (!isComplete) {
        LookForChanges();
        if (!notice.isEmpty())
            TLogger::getInstance()->LogError("Received JSON is not valid. Skipping...",
                                             "WMNewStudyRegistered");
    }
    Gather();
}

bool DatabaseWatch::ImageRegistered(const QString& study, const QString& series, const QString& image) {
    for (const QString& uid : {study, series, image})
        if (!OutsideNames::isValidUID(uid)) return false;
    m_registered[study][series] << image;
    return true;
}

void DatabaseWatch::TakeIn() {
    // The map is emptied before the loop, so an image registered by a receiver of ImagesReceived
    // goes into the next batch and not into the map being walked.
    for (const auto& [study, allSeries] : std::exchange(m_registered, {})) {
        connection().LoadStudyFromDB(study);  // the study's texts are those of the image that came last
        const std::shared_ptr<TStudy> cached = connection().GetStudyBySUID(study);
        // Series and images are read only for studies that somebody has looked at. Otherwise the cache would
        // grow for weeks, as the server receives.
        const bool isLookedAt = cached && !cached->Series.isEmpty();
        for (const auto& [series, images] : allSeries) {
            if (!isLookedAt) break;
            for (const QString& image : images) connection().DoImageImport(study, series, image);
            connection().RefreshSeries(series);
        }
        connection().RefreshStudy(study);
        m_changed.insert(study);
        int added = 0;
        for (const auto& [series, images] : allSeries) added += int(images.size());
        emit ImagesReceived(study, added);
    }
}

void DatabaseWatch::DBNotifyTimerTimer() {
    QElapsedTimer time;
    time.start();
    try {
        // Comes before m_changed is taken, because TakeIn() adds its studies there and they should
        // be reported in this round.
        if (isOpen()) TakeIn();
        const QSet<QString> changed = std::exchange(m_changed, {});
        // A full refresh includes the single studies, so their list is dropped.
        if (std::exchange(m_refresh, false)) {
            emit RefreshWanted();
        } else if (!changed.isEmpty()) {
            emit StudiesChanged(changed.values());
        }
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("DBNotifyTimer", e);
    }
    // Most of the time remains for the user, however many images arrive.
    DBNotifyTimer.setInterval(qMax(250, int(time.elapsed()) * 10));
}

void DatabaseWatch::Beat() {
    if (!isOpen()) return;
    const qint64 version = connection().DataVersion();
    // The new version is stored at once, so one commit starts one search, even if that takes
    // longer than the time to the next beat.
    if (version != std::exchange(m_version, version)) LookForChanges();
}

// The server reports its images, but nobody reports what other viewers import, delete and mark.
void DatabaseWatch::LookForChanges() {
    if (!isOpen()) return;
    // The first call sets this to false and starts the search. Calls during the search set it to
    // true and return, so however many come, one more search follows.
    m_looksAgain = m_isLooking;
    if (std::exchange(m_isLooking, true)) return;
    RunInBackground(this, connection().ChangesInDB(),
                    [this, folder = connection().DatabaseDir()](const auto& changes) {
                        m_isLooking = false;
                        // The archive can have been closed or switched to another folder during
                        // the search. Its result would then not belong to the current cache.
                        const bool isSame = isOpen() && folder == connection().DatabaseDir();
                        // A failure is in the log, and the next change leads to another attempt.
                        if (changes.Problem().isEmpty() && isSame) {
                            connection().TakeChanges(*changes);
                            // New images can leave the study's row as it is, so all are counted again.
                            for (const auto& study : connection().ORMCache().KVListStudy)
                                study->NumberOfFiles.reset();
                            emit CountsChanged();
                        }
                        if (m_looksAgain) LookForChanges();
                    });
}
