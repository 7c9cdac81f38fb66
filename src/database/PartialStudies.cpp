#include "database/PartialStudies.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "core/Files.h"
#include "core/Logger.h"
#include "platform/Rights.h"

namespace {

constexpr char fileName[] = ".partial";

std::optional<StudyPart> readPart(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return {};
    const QJsonObject values = QJsonDocument::fromJson(file.readAll()).object();
    StudyPart part;
    part.archive = values["archive"].toString();
    for (const QJsonValue& series : values["missing"].toArray()) part.missing << series.toString();
    // Whatever has happened to the file: it was written because something was missing.
    part.allMissing = values["all"].toBool(values.isEmpty());
    return part;
}

bool hasSeries(const QString& studyFolder) {
    return !QDir(studyFolder).entryList(QDir::Dirs | QDir::NoDotAndDotDot).isEmpty();
}

QByteArray textOf(const StudyPart& part) {
    return QJsonDocument(QJsonObject{{"archive", part.archive},
                                     {"missing", QJsonArray::fromStringList(part.missing)},
                                     {"all", part.allMissing}})
        .toJson();
}

}  // namespace

QString PartialStudies::FileOf(const QString& study) const {
    const QString folder = m_box.studyFolder(study);
    return folder.isEmpty() ? QString() : folder + fileName;
}

QStringList PartialStudies::Load() {
    QStringList studies;
    if (m_box.folder().isEmpty()) return studies;
    for (const QString& study : QDir(m_box.folder()).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        const std::optional<StudyPart> part = readPart(m_box.folder() + study + '/' + fileName);
        if (!part) continue;
        const std::lock_guard guard(m_lock);
        if (m_parts.contains(study)) continue;  // a retrieve goes on
        m_parts.insert(study, *part);
        studies << study;
    }
    return studies;
}

std::optional<StudyPart> PartialStudies::Find(const QString& study) const {
    const std::lock_guard guard(m_lock);
    const auto part = m_parts.constFind(study);
    return part == m_parts.cend() ? std::nullopt : std::optional(*part);
}

void PartialStudies::Begin(const QString& study, const QStringList& series, const QString& archive) {
    const QString folder = m_box.studyFolder(study);
    if (folder.isEmpty()) return;
    const std::lock_guard guard(m_lock);
    if (!m_parts.contains(study) && hasSeries(folder)) return;
    StudyPart part = m_parts.value(study);
    part.archive = archive;
    part.allMissing = part.allMissing || series.isEmpty();
    part.missing += series;
    part.missing.removeDuplicates();
    Store(study, part);
}

void PartialStudies::End(const QString& study, const QStringList& series) {
    const std::lock_guard guard(m_lock);
    const auto known = m_parts.constFind(study);
    if (known == m_parts.cend()) return;
    StudyPart part = *known;
    if (series.isEmpty()) {
        m_parts.erase(known);
        QFile::remove(FileOf(study));
        return;
    }
    part.missing.removeIf([&](const QString& one) { return series.contains(one); });
    Store(study, part);
}

void PartialStudies::Settle(const QString& study) {
    const std::lock_guard guard(m_lock);
    const QString folder = m_box.studyFolder(study);
    if (!m_parts.contains(study) || hasSeries(folder)) return;
    m_parts.remove(study);
    QFile::remove(FileOf(study));
    QDir().rmdir(folder);
}

void PartialStudies::Forget(const QString& study) {
    const std::lock_guard guard(m_lock);
    m_parts.remove(study);
}

// Within the lock.
void PartialStudies::Store(const QString& study, const StudyPart& part) {
    m_parts.insert(study, part);
    try {
        const QString path = FileOf(study);
        Rights::makeFolder(QFileInfo(path).path());
        WriteFile(path, textOf(part));
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("PartialStudies", e, study);
    }
}
