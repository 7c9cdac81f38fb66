#pragma once

#include <QList>
#include <QMap>
#include <QString>

/// While a recorder lives, it notes each English text for which a window or other code asks a translation.
/// The gallery writes the English language files from its notes. Use it while no language file is loaded.
class TextRecorder {
public:
    TextRecorder();
    ~TextRecorder();
    TextRecorder(const TextRecorder&) = delete;
    TextRecorder& operator=(const TextRecorder&) = delete;

    struct Text {
        QString Key, English;
    };
    /// The noted texts by section, in the order in which they were asked for; line breaks as "*|*".
    const QMap<QString, QList<Text>>& Sections() const { return m_sections; }

    /// Called by the language mechanism. Texts without a letter are left out.
    static void Note(const QString& section, const QString& key, const QString& english);

private:
    QMap<QString, QList<Text>> m_sections;
};
