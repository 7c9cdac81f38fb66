/*
 * Keeps the shared window presets as JSON and turns their texts into numbers. Load reads the file
 * or falls back to the translated built-in list, Save writes a whole list, and Change uses both to
 * merge an edit into what the file holds at that moment.
 */
#include "viewer/display/WindowPresets.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "core/Config.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/SharedLists.h"
#include "core/Texts.h"
#include "ui/language/Language.h"

namespace {

const QString Member = QStringLiteral("window settings");

QString settingsFile() {
    // The name is appended without a separator, so the directory has to end with one.
    return TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "window_settings.json";
}

}  // namespace

std::optional<WindowValues> ValuesOf(const WindowPreset& preset) {
    const auto center = ReadNumber(preset.center), width = ReadNumber(preset.width);
    // The centre may be negative, as in Lung with -400, but a width of "0" gives nothing.
    if (!center || !width || *width <= 0) return std::nullopt;
    return WindowValues{*center, *width};
}

QList<WindowPreset> WindowPresets::BuiltIn() {
    QList<WindowPreset> presets{{"Brain", "50", "80"},    {"Skull", "1000", "3500"},
                                {"Lung", "-400", "1400"}, {"Mediastinum", "50", "300"},
                                {"Abdomen", "50", "350"}, {"Bones", "800", "1800"}};
    QStringList names;
    for (const WindowPreset& preset : presets) names << preset.name;
    names = LocalizeLines("WinSettingsDialog", "Messages", names);
    // value(i) gives an empty name if fewer lines come back than were sent.
    for (int i = 0; i < presets.size(); ++i) presets[i].name = names.value(i);
    return presets;
}

QList<WindowPreset> WindowPresets::Load() {
    QFile file(settingsFile());
    if (!file.exists()) return BuiltIn();
    const QByteArray text = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    const QJsonValue stored = QJsonDocument::fromJson(text).object()[Member];
    // A failed open, broken JSON and a missing member end here. An empty array does not: whoever
    // deleted every preset gets an empty list, not the built-in one.
    if (!stored.isArray()) {
        KeepUnreadableFile(settingsFile());
        return BuiltIn();
    }
    QList<WindowPreset> presets;
    for (const QJsonValue& value : stored.toArray()) {
        const QJsonObject entry = value.toObject();
        presets.append({entry["name"].toString(), entry["center"].toString(), entry["width"].toString()});
    }
    return presets;
}

bool WindowPresets::Save(const QList<WindowPreset>& presets) {
    QJsonArray entries;
    for (const WindowPreset& preset : presets)
        entries.append(
            QJsonObject{{"name", preset.name}, {"center", preset.center}, {"width", preset.width}});
    const QByteArray text = QJsonDocument(QJsonObject{{Member, entries}}).toJson();
    try {
        WriteFile(settingsFile(), text);
        return true;
    } catch (const std::exception&) {
        TLogger::getInstance()->Log(LOG_ERROR, "Window settings",
                                    "An error occurred when trying to save the window values. Filepath: " +
                                        settingsFile() + " JSON: " + QString::fromUtf8(text));
        return false;
    }
}

std::optional<QList<WindowPreset>> WindowPresets::Change(const QList<WindowPreset>& before,
                                                         const QList<WindowPreset>& mine) {
    // Lives until the return, so it spans both the reading and the writing.
    const SettingsTurn turn;
    const auto name = [](const WindowPreset& preset) { return preset.name; };
    // If `before` has Brain and Lung, `mine` only Brain, and another user has added Spine
    // meanwhile, the file ends up with Brain and Spine.
    const QList<WindowPreset> merged = MergeChanges(before, mine, Load(), name);
    return Save(merged) ? std::optional(merged) : std::nullopt;
}
