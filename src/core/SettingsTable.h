#pragma once

#include <QString>
#include <QVariant>
#include <functional>
#include <limits>
#include <optional>
#include <variant>
#include <vector>

#include "core/IniFile.h"

class TNyInfo;

/// A number that is read and set by functions, since it is no plain field.
struct NumberProperty {
    std::function<int()> get;
    std::function<void(int)> set;
};

/// One key of a settings file, bound to the field that it fills. A setting says all that reading, writing and
/// tests need to know of it.
class Setting {
public:
    using Source = std::function<QVariant(const IniFile&)>;

    Setting(const QString& key, bool* field, bool defaultValue);
    Setting(const QString& key, int* field, int defaultValue);
    Setting(const QString& key, QString* field, const QString& defaultValue);
    Setting(const QString& key, NumberProperty property, int defaultValue);

    /// A stored number outside the range becomes `otherwise`, or the default when `otherwise` is not given.
    Setting&& InRange(int min, int max, std::optional<int> otherwise = std::nullopt) &&;
    Setting&& Positive(std::optional<int> otherwise = std::nullopt) &&;
    /// Sets the function that gives the value when the key is missing or its text is empty.
    Setting&& Otherwise(Source source) &&;
    /// A value that the file holds already is never replaced.
    Setting&& WrittenIfMissing() &&;
    /// Writes the default, whatever the field holds, and only when the file lacks the key.
    Setting&& WrittenAsDefault() &&;
    Setting&& NeverWritten() &&;
    /// The value is a password, which is stored in a coded form. With `plainAccepted`, a text without the
    /// mark of this form is the password itself, as somebody has typed it into the file.
    Setting&& Coded(quint16 startKey, bool plainAccepted = false) &&;

    const QString& Key() const { return m_key; }
    const QVariant& Default() const { return m_default; }
    QVariant Value() const;  ///< the field's value
    void SetValue(const QVariant& value) const;

    void Read(const IniFile& file, const QString& section) const;
    /// Writes the field's value. An existing key is replaced only when the field has changed since `before`,
    /// the value last read or written here: the file's own value may be newer. An invalid `before` differs
    /// from every value.
    void Write(IniFile& file, const QString& section, const QVariant& before = {}) const;

private:
    enum Writing { Always, IfMissing, AsDefaultIfMissing, Never };

    QVariant Stored(const IniFile& file, const QString& section) const;
    QString Decoded(const QString& text) const;
    bool IsPlain(const QString& text) const;
    void WriteCoded(IniFile& file, const QString& section, const QString& value) const;

    QString m_key;
    std::variant<bool*, int*, QString*, NumberProperty> m_field;
    QVariant m_default;
    Writing m_writing = Always;
    int m_min = std::numeric_limits<int>::min();
    int m_max = std::numeric_limits<int>::max();
    int m_otherwise = 0;
    Source m_source;
    std::optional<quint16> m_startKey;
    bool m_plainAccepted = false;
};

struct SettingsSection {
    QString name;
    std::vector<Setting> settings;
};

/// Every key of the program's own ini file and of Settings.ini, in the order in which they are written, bound
/// to the records of `info`. InitializeObject must have made these, and `info` must outlive the table.
std::vector<SettingsSection> ApplicationSettings(const TNyInfo& info);
std::vector<SettingsSection> SharedSettings(const TNyInfo& info);
/// The settings that hold secrets and folders of one user. They are in the file of GetPersonalIniPath.
std::vector<SettingsSection> PersonalSettings(const TNyInfo& info);
