#pragma once

#include <QFileDevice>
#include <QHash>
#include <QString>
#include <QStringList>
#include <optional>
#include <utility>
#include <vector>

/// An ini file in memory. The Write operations change only this object. UpdateFile then enters these changes
/// into the file, so that what other programs have written there meanwhile stays.
///
/// Sections and keys keep their order and are found without regard to case; any text can be a key. Lines that
/// nobody changes stay as they are, comments (";") and blank lines included. Names and values are trimmed.
/// "[[X]]" is the section "[X]". Of sections or keys that occur twice the first one counts.
///
/// The encoding read is that of the byte-order mark; without one UTF-8 when the bytes are valid, else
/// Windows-1252. Written is UTF-16 little endian with a mark and CR LF.
class IniFile {
public:
    enum State { Missing, Loaded, Unreadable };

    IniFile() = default;
    /// A file that is missing or cannot be read gives an empty object: see FileState.
    explicit IniFile(const QString& filePath);

    State FileState() const { return m_state; }
    const QString& FileName() const { return m_filePath; }

    /// A missing key gives the default, and so does a number that cannot be read. For a key without a value
    /// ReadString returns an empty text.
    QString ReadString(const QString& section, const QString& key,
                       const QString& defaultValue = QString()) const;
    int ReadInteger(const QString& section, const QString& key, int defaultValue = 0) const;
    bool ReadBool(const QString& section, const QString& key,
                  bool defaultValue = false) const;  ///< false for 0, true for any other number

    bool SectionExists(const QString& section) const;
    bool ValueExists(const QString& section, const QString& key) const;
    QStringList ReadSections() const;
    QStringList ReadSection(const QString& section) const;  ///< the section's keys
    std::vector<std::pair<QString, QString>> ReadSectionValues(
        const QString& section) const;  ///< keys and values

    /// Line breaks in a value become blanks. An equal value changes nothing.
    void WriteString(const QString& section, const QString& key, const QString& value);
    void WriteInteger(const QString& section, const QString& key, int value);
    void WriteBool(const QString& section, const QString& key, bool value);  // "1" or "0"
    void DeleteKey(const QString& section, const QString& key);
    void EraseSection(const QString& section);

    /// The permissions of the file that UpdateFile writes. Without them an existing file keeps its own.
    void SetPermissions(QFileDevice::Permissions permissions) { m_permissions = permissions; }
    /// Writes the changes, if there are any, completely or not at all. This object then has the content of
    /// the file. A file that cannot be read is kept under another name first. False, and a line in the log,
    /// when that or the writing fails: the old file is then still there.
    bool UpdateFile();
    bool SaveAs(const QString& filePath);

    bool IsModified() const { return !m_changes.empty(); }
    QString ToText() const;

private:
    struct Line {
        QString raw;  ///< the line as it is in the file
        QString key;  ///< empty: a comment, a blank line, something that is no entry
        QString value;
    };
    struct Section {
        QString header;  ///< the section's own line; null for the lines before the first section
        QString name;
        std::vector<Line> lines;
        QHash<QString, qsizetype> index;  ///< the number of each key's first line; case is ignored
    };

    struct Change {
        QString section;
        std::optional<QString> key;    ///< none: the section is deleted
        std::optional<QString> value;  ///< none: the key is deleted
    };

    void Load();
    void Do(const Change& change);
    void Parse(const QString& text);
    const Section* FindSection(const QString& name) const;
    Section& Writable(const Section* section) { return m_sections[size_t(section - m_sections.data())]; }
    Section& SectionForWriting(const QString& name);
    const Line* FindLine(const QString& section, const QString& key) const;

    QString m_filePath;
    State m_state = Missing;
    std::vector<Change> m_changes;  ///< changes since the file was read or written
    std::optional<QFileDevice::Permissions> m_permissions;
    std::vector<Section> m_sections;
};
