#pragma once

#include <QList>
#include <QString>
#include <optional>

/// A window that the user has given a name. Centre and width stay as they were typed.
struct WindowPreset {
    QString name, center, width;
    bool operator==(const WindowPreset&) const = default;
};

struct WindowValues {
    double center = 0, width = 0;
};
/// The preset as numbers, with "." or "," as decimal point. Nothing when a text is no number, or when the
/// width is not above 0.
std::optional<WindowValues> ValuesOf(const WindowPreset& preset);

/// The user's presets, in the file "window_settings.json" of all users.
class WindowPresets {
public:
    /// Returns the built-in presets when there is no file. A file that cannot be read is logged and kept
    /// under another name.
    static QList<WindowPreset> Load();
    /// False, and a line in the log, when the file cannot be written.
    static bool Save(const QList<WindowPreset>& presets);
    /// Writes the changes between `before` and `mine` into the file; other users' changes stay. Returns the
    /// presets that the file has now, or nothing when it cannot be written.
    static std::optional<QList<WindowPreset>> Change(const QList<WindowPreset>& before,
                                                     const QList<WindowPreset>& mine);
    static QList<WindowPreset> BuiltIn();
};
