#pragma once

#include <QString>
#include <map>

/// Every text that Steward shows, by its number. The English ones are built in, and those of the language
/// file replace them. A built-in text ends with "(*)", so that a missing one is seen on the screen.
class CCaptionTable {
public:
    /// Loads the texts of the language file. Shows a message when there is no such file.
    CCaptionTable();

    void SetDefaults();
    /// Reads the section "[Steward]". A file without it, or one that cannot be read, is reported and changes
    /// nothing; a missing file changes nothing either.
    void Load(const QString& path);

    /// The text with this number; "???" when there is none.
    QString GetCaption(int id) const;
    bool HasCaption(int id) const { return m_captions.contains(id); }
    /// Sets a text, with line breaks in place of the marks that stand for them.
    void SetCaption(int id, QString text);

private:
    void ReadLine(const QString& line);

    std::map<int, QString> m_captions;
};

const std::map<int, const char*>& BuiltInCaptions();
