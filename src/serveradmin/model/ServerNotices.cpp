#include "serveradmin/model/ServerNotices.h"

#include <QDateTime>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>
#include <mutex>

#include "platform/SharedFolder.h"
#include "serveradmin/model/ServerFolders.h"

namespace {

// The file always has this size and is written in place, so that it has room for the notice of a full disc.
constexpr qsizetype fileSize = 128 * 1024;

QString noticeFile() {
    return QString::fromStdString(GetServerPath()) + "notices.json";
}

QString seenFile() {
    return QString::fromStdString(GetServerPath()) + "notices.seen";
}

// The index of the value that counts events in notices of this kind. -1 when there is none.
int placeOfCount(const QString& kind) {
    return kind == ServerNotice::objectsRefused ? 1 : kind == ServerNotice::notForwarded ? 2 : -1;
}

// Removes former notices that differ from the new one only in their number, and adds their numbers to it.
void takeOver(QList<ServerNotice>& former, ServerNotice& notice) {
    const int count = placeOfCount(notice.kind);
    const auto subject = [count](QStringList values) {
        if (count >= 0) values.removeAt(count);
        return values;
    };
    former.removeIf([&](const ServerNotice& other) {
        if (other.kind != notice.kind || subject(other.values) != subject(notice.values)) return false;
        if (count >= 0)
            notice.values[count] =
                QString::number(notice.values[count].toInt() + other.values[count].toInt());
        return true;
    });
}

// How much a notice matters. When there is no room, those with the lowest weight are removed first. Devices
// send refused objects again, but nobody repeats copies that are missing elsewhere.
int weight(const ServerNotice& notice) {
    return notice.kind == ServerNotice::objectsRefused ? 0
           : notice.kind == ServerNotice::notForwarded ? 2
                                                       : 1;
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
    return QJsonDocument(entries).toJson(QJsonDocument::Compact);
}

}  // namespace

void ServerNotice::Prepare() {
    QFile file(noticeFile());
    if (file.size() < fileSize && SharedFolder::open(file, QIODevice::ReadWrite)) {
        const QByteArray former = file.readAll();
        file.seek(0);
        file.write((former.isEmpty() ? "[]" : former).leftJustified(fileSize, ' '));
    }
}

void ServerNotice::Tell(const char* kind, const QStringList& values) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    QList<ServerNotice> notices = readAll();
    const qint64 last = notices.isEmpty() ? 0 : notices.last().time;
    notices.removeIf([seen = LastSeen()](const ServerNotice& notice) { return notice.time <= seen; });
    ServerNotice notice{kind, values, qMax(last + 1, QDateTime::currentMSecsSinceEpoch())};
    takeOver(notices, notice);
    notices << notice;
    QByteArray text = written(notices);
    for (; text.size() > fileSize && notices.size() > 1; text = written(notices))
        notices.erase(std::min_element(notices.begin(), notices.end() - 1,
                                       [](const auto& a, const auto& b) { return weight(a) < weight(b); }));
    QFile file(noticeFile());
    if (SharedFolder::open(file, QIODevice::ReadWrite)) file.write(text.leftJustified(fileSize, ' '));
}

QList<ServerNotice> ServerNotice::After(qint64 time) {
    QList<ServerNotice> notices = readAll();
    notices.removeIf([time](const ServerNotice& notice) { return notice.time <= time; });
    return notices;
}

qint64 ServerNotice::LastSeen() {
    QFile file(seenFile());
    return file.open(QIODevice::ReadOnly) ? file.readAll().toLongLong() : 0;
}

void ServerNotice::SetSeen(qint64 time) {
    SavedFile file(seenFile());
    if (file.open(QIODevice::WriteOnly) && file.write(QByteArray::number(time)) > 0) file.commit();
}
