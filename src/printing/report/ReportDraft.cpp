/*
 * Stores unfinished reports as one JSON file per study and reads them back. A single table ties
 * the JSON keys to the text fields, so that writing and reading stay in step. Finding one draft
 * and listing all go through the same reader, which passes over files without a study UID.
 */
#include "printing/report/ReportDraft.h"

#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>

#include "core/Drafts.h"

namespace {

// A text field missing here would be lost from the draft without notice.
constexpr std::pair<const char*, QString ReportText::*> parts[] = {
    {"technique", &ReportText::technique}, {"observation", &ReportText::observation},
    {"summary", &ReportText::summary},     {"observer", &ReportText::observer},
    {"verifier", &ReportText::verifier},   {"institution", &ReportText::institution}};

QString fileOf(const QString& studyUid) {
    return Drafts::fileOf(studyUid, "report");
}

QJsonObject valuesOf(const ReportText& text) {
    QJsonObject values{{"isComplete", text.isComplete}, {"isVerified", text.isVerified}};
    for (const auto& [name, part] : parts) values[name] = text.*part;
    return values;
}

ReportText textOf(const QJsonObject& values) {
    ReportText text;
    for (const auto& [name, part] : parts) text.*part = values[name].toString();
    text.isComplete = values["isComplete"].toBool();
    text.isVerified = values["isVerified"].toBool();
    return text;
}

std::optional<ReportDraft> read(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) return std::nullopt;
    const QJsonObject values = QJsonDocument::fromJson(file.readAll()).object();
    // The values are matched by position, so they must follow the order of the fields in
    // ReportDraft.
    const ReportDraft draft{values["studyUid"].toString(), values["study"].toString(),
                            values["report"].toString(), textOf(values), textOf(values["began"].toObject())};
    // Broken JSON yields an empty object, hence an empty UID, and counts as no draft.
    return draft.studyUid.isEmpty() ? std::nullopt : std::optional(draft);
}

}  // namespace

void ReportDraft::Keep() const {
    QJsonObject values = valuesOf(text);
    values["studyUid"] = studyUid;
    values["study"] = study;
    values["report"] = report;
    // Nested in an object of its own, because it uses the same keys as the current text at the top
    // level.
    values["began"] = valuesOf(began);
    Drafts::write(fileOf(studyUid), QJsonDocument(values).toJson());
}

void ReportDraft::Remove(const QString& studyUid) {
    QFile::remove(fileOf(studyUid));
}

std::optional<ReportDraft> ReportDraft::Of(const QString& studyUid) {
    return read(fileOf(studyUid));
}

QList<ReportDraft> ReportDraft::All() {
    QList<ReportDraft> drafts;
    for (const QString& file : Drafts::filesOf("report"))
        if (std::optional<ReportDraft> draft = read(file)) drafts << *std::move(draft);
    return drafts;
}
