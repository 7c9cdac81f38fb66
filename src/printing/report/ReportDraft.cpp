#include "printing/report/ReportDraft.h"

#include <QCryptographicHash>
#include <QDir>
#include <QJsonDocument>
#include <QJsonObject>

#include "core/Logger.h"
#include "platform/DurableFiles.h"
#include "platform/Folders.h"

namespace {

constexpr const char* ending = ".report";

constexpr std::pair<const char*, QString ReportText::*> parts[] = {
    {"technique", &ReportText::technique}, {"observation", &ReportText::observation},
    {"summary", &ReportText::summary},     {"observer", &ReportText::observer},
    {"verifier", &ReportText::verifier},   {"institution", &ReportText::institution}};

QString folder() {
    return Folders::personal() + "Drafts/";
}

// A study's UID comes from outside and names no file.
QString fileOf(const QString& studyUid) {
    const QByteArray name = QCryptographicHash::hash(studyUid.toUtf8(), QCryptographicHash::Sha256);
    return folder() + QString::fromLatin1(name.toHex().left(32)) + ending;
}

std::optional<ReportDraft> read(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) return std::nullopt;
    const QJsonObject values = QJsonDocument::fromJson(file.readAll()).object();
    ReportDraft draft{
        values["studyUid"].toString(), values["study"].toString(), values["report"].toString(), {}};
    for (const auto& [name, part] : parts) draft.text.*part = values[name].toString();
    draft.text.isComplete = values["isComplete"].toBool();
    draft.text.isVerified = values["isVerified"].toBool();
    return draft.studyUid.isEmpty() ? std::nullopt : std::optional(draft);
}

}  // namespace

// Written every few moments while somebody types: nothing waits for the disc here. The file is complete or
// the one before it.
void ReportDraft::Keep() const {
    QJsonObject values{{"studyUid", studyUid},
                       {"study", study},
                       {"report", report},
                       {"isComplete", text.isComplete},
                       {"isVerified", text.isVerified}};
    for (const auto& [name, part] : parts) values[name] = text.*part;
    const QByteArray content = QJsonDocument(values).toJson();
    const QString path = fileOf(studyUid);
    QDir().mkpath(folder());
    QFile file(path + ".new");
    const bool isWritten =
        file.open(QFile::WriteOnly | QFile::Truncate, QFile::ReadOwner | QFile::WriteOwner) &&
        file.write(content) == content.size() && file.flush();
    file.close();
    if (isWritten && DurableFiles::rename(file.fileName(), path)) return;
    file.remove();
    TLogger::getInstance()->LogError("The unsaved text is not kept: " + path, "TReportWriterForm");
}

void ReportDraft::Remove(const QString& studyUid) {
    QFile::remove(fileOf(studyUid));
}

std::optional<ReportDraft> ReportDraft::Of(const QString& studyUid) {
    return read(fileOf(studyUid));
}

QList<ReportDraft> ReportDraft::All() {
    QList<ReportDraft> drafts;
    for (const QFileInfo& file :
         QDir(folder()).entryInfoList({QString("*") + ending}, QDir::Files, QDir::Time))
        if (std::optional<ReportDraft> draft = read(file.filePath())) drafts << *std::move(draft);
    return drafts;
}
