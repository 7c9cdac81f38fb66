#include "serveradmin/model/ServerNotices.h"

#include <QDateTime>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <mutex>

#include "serveradmin/model/ServerFolders.h"

namespace {

// The file always has this size and is written in place: the news of a full disc find room in it.
constexpr qsizetype fileSize = 32 * 1024;

QString noticeFile() {
    return QString::fromStdString(GetServerPath()) + "notices.json";
}

QList<ServerNotice> readAll() {
    QList<ServerNotice> notices;
    QFile file(noticeFile());
    if (!file.open(QIODevice::ReadOnly)) return notices;
    for (const QJsonValue& entry : QJsonDocument::fromJson(file.readAll()).array()) {
        ServerNotice notice{entry["kind"].toString(), {}, entry["time"].toInteger()};
        for (const QJsonValue& value : entry["values"].toArray()) notice.values << value.toString();
        notices << notice;
    }
    return notices;
}

QByteArray written(const QList<ServerNotice>& notices) {
    QJsonArray entries;
    for (const ServerNotice& notice : notices)
        entries << QJsonObject{{"kind", notice.kind},
                               {"time", notice.time},
                               {"values", QJsonArray::fromStringList(notice.values)}};
    return QJsonDocument(entries).toJson();
}

}  // namespace

void ServerNotice::Prepare() {
    QFile file(noticeFile());
    if (file.size() < fileSize && file.open(QIODevice::WriteOnly))
        file.write(QByteArray("[]").leftJustified(fileSize, ' '));
}

void ServerNotice::Tell(const char* kind, const QStringList& values) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    QList<ServerNotice> notices = readAll();
    const qint64 last = notices.isEmpty() ? 0 : notices.last().time;
    notices << ServerNotice{kind, values, qMax(last + 1, QDateTime::currentMSecsSinceEpoch())};
    QByteArray text = written(notices);
    for (; text.size() > fileSize && notices.size() > 1; text = written(notices)) notices.removeFirst();
    QFile file(noticeFile());
    if (file.open(QIODevice::ReadWrite)) file.write(text.leftJustified(fileSize, ' '));
}

QList<ServerNotice> ServerNotice::After(qint64 time) {
    QList<ServerNotice> notices = readAll();
    notices.removeIf([time](const ServerNotice& notice) { return notice.time <= time; });
    return notices;
}
