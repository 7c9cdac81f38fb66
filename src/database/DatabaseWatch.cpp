#include "database/DatabaseWatch.h"

#include <QElapsedTimer>
#include <QJsonDocument>
#include <QJsonObject>

#include "core/Logger.h"
#include "database/Archive.h"
#include "database/SQLiteConnection.h"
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
    if (isOpen()) m_version = connection().DataVersion();
}

void DatabaseWatch::Gather() {
    if (!DBNotifyTimer.isActive()) DBNotifyTimer.start();
}

void DatabaseWatch::StudyRegistered(const QString& notice) {
    m_noticed = true;
    const QJsonObject uids = QJsonDocument::fromJson(notice.toUtf8()).object();
    const QString study = uids["study_iuid"].toString(), series = uids["series_iuid"].toString(),
                  image = uids["sop_iuid"].toString();
    if (OutsideNames::isValidUID(study) && OutsideNames::isValidUID(series) &&
        OutsideNames::isValidUID(image)) {
        m_registered[study][series] << image;
    } else {
        m_refresh = true;
        if (!notice.isEmpty())
            TLogger::getInstance()->LogError("Received JSON is not valid. Skipping...",
                                             "WMNewStudyRegistered");
    }
    Gather();
}

void DatabaseWatch::TakeIn() {
    for (const auto& [study, allSeries] : std::exchange(m_registered, {})) {
        connection().LoadStudyFromDB(study);  // its texts follow the image that came last
        const std::shared_ptr<TStudy> cached = connection().GetStudyBySUID(study);
        // Where nobody has looked, series and images stay out of the memory: servers receive for weeks.
        const bool isLookedAt = cached && !cached->Series.isEmpty();
        for (const auto& [series, images] : allSeries) {
            if (!isLookedAt) break;
            for (const QString& image : images) connection().DoImageImport(study, series, image);
            connection().RefreshSeries(series);
        }
        connection().RefreshStudy(study);
        m_changed.insert(study);
    }
}

void DatabaseWatch::DBNotifyTimerTimer() {
    QElapsedTimer time;
    time.start();
    try {
        if (isOpen()) TakeIn();
        const QSet<QString> changed = std::exchange(m_changed, {});
        if (std::exchange(m_refresh, false)) {
            if (isOpen()) connection().LoadModelFromDB();
            emit RefreshWanted();
        } else if (!changed.isEmpty()) {
            emit StudiesChanged(changed.values());
        }
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("DBNotifyTimer", e);
    }
    // However many images arrive, most of the time belongs to the user.
    DBNotifyTimer.setInterval(qMax(250, int(time.elapsed()) * 10));
}

void DatabaseWatch::Beat() {
    if (!isOpen()) return;
    const bool noticed = std::exchange(m_noticed, false);
    const qint64 version = connection().DataVersion();
    if (version == std::exchange(m_version, version)) return;
    if (noticed) {
        // The server has told of its images, but nobody tells what other viewers delete and mark.
        connection().LoadModelFromDB();
    } else {
        m_refresh = true;
        Gather();
    }
}
