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
/// Both "." and "," are read. Nothing for what is no number, and for a width that is not above 0.
std::optional<WindowValues> ValuesOf(const WindowPreset& preset);

/// The user's presets, in the file "window_settings.json" of all users.
class WindowPresets {
public:
    /// Without a file the built-in presets. A file that cannot be read is logged and kept under another name.
    static QList<WindowPreset> Load();
    /// False, and a line in the log, when the file cannot be written.
    static bool Save(const QList<WindowPreset>& presets);
    /// Brings the changes from `before` to `mine` into the file; what other users have changed meanwhile
    /// stays. Returns the presets that are there now, or nothing when the file cannot be written.
    static std::optional<QList<WindowPreset>> Change(const QList<WindowPreset>& before,
                                                     const QList<WindowPreset>& mine);
    static QList<WindowPreset> BuiltIn();
};
