#pragma once

#include <QList>
#include <optional>

#include "core/IniFile.h"
#include "viewer/hanging/HangingProtocol.h"

/// One protocol as a file holds it: the layout, how the window starts, and the place of each series.
struct HangingProtocol {
    /// A series, named by its key. `hanging` has no series UID when it comes from a file.
    struct Series {
        QString key;
        THPArray hanging;
    };

    QString name;
    bool autoLayout = false;  ///< the grid follows the number of series; only in "GENERAL"
    std::optional<QPoint> monitor1{}, monitor2{};  ///< columns, rows
    int presentationMode = 4;                      ///< the mode of the side bar
    int defaultTool = 0;
    bool textOverlay = true, bitmapOverlay = true;
    int defaultWindowing = 1;  ///< 0 embedded look-up table, 1 linear, 2 auto contrast; else no change
    int defaultZoom = 0;       ///< 1: original size; only in "GENERAL"
    int scope = 0;             ///< 0: changes hold for the series, else for one image
    QList<Series> series;
    QStringList tools{};  ///< in the slots of the tool panel; empty when the protocol has no tools of its own
};

/// The values for entries that a file lacks.
struct HangingDefaults {
    bool autoLayout = false, bitmapOverlay = true, embeddedLut = true;
};

/// Where a protocol is stored.
struct StoredProtocol {
    QString file, section;
    int alternative = 0;
};

/// The protocols for one combination of modalities: an ini file with the section "GENERAL" and one section
/// for each kind of study, named by the descriptions of its series. A section may hold several alternatives.
class HangingProtocolFile {
public:
    /// A missing file has no protocols.
    explicit HangingProtocolFile(const QString& path) : m_file(path) {}

    QString Path() const { return m_file.FileName(); }
    QStringList SubStrings() const { return m_file.ReadSection("SubStringList"); }
    bool HasToolBar() const { return m_file.SectionExists("BottomBar"); }
    /// The section for a study description, in whatever order its parts are written; empty when there is
    /// none.
    QString FindSection(const QString& studyDescription) const;
    /// Matches the study by the file's substrings. Returns the section for it, empty when there is none.
    QString Match(THangingProtocolClass& model, const TStudyInfo& study,
                  CountedSeries counted = CountedSeries::Pictures) const;
    /// The section for the study, or the name that a new one would get; empty when the study cannot have one.
    QString SectionFor(const TStudyInfo& study) const;
    /// The section for a description that the user has typed, or the name of a new one; empty when there can
    /// be none.
    QString SectionNamed(const QString& description) const;
    QStringList Sections() const;  ///< the sections for kinds of studies
    bool Has(const QString& section) const { return Sections().contains(section); }
    /// Whether the file has any protocol, not only the list of series that count as alike.
    bool HasProtocols() const;
    bool HasGeneral() const { return m_file.SectionExists("GENERAL"); }
    /// Names of the alternatives of a section.
    QStringList Alternatives(const QString& section) const;
    HangingProtocol Read(const QString& section, int alternative, const HangingDefaults& defaults) const;
    /// Reads the general protocol. Only its bitmap overlay depends on `alternative`.
    HangingProtocol ReadGeneral(int alternative, const HangingDefaults& defaults) const;

    /// Adds an alternative after the present ones, or a new section with its first alternative. Returns its
    /// number.
    int Add(const QString& section, const HangingProtocol& protocol);
    /// Replaces one alternative; the others stay as they are.
    void Replace(const QString& section, int alternative, const HangingProtocol& protocol);
    void WriteGeneral(const HangingProtocol& protocol);
    void WriteSubStrings(const QStringList& texts);
    /// Deletes an alternative; the others keep their order. The section is deleted with its last alternative.
    void Erase(const QString& section, int alternative);
    void EraseAll();
    /// False, with a line in the log, when the file cannot be written. A file without protocols is kept,
    /// since an installation would bring its defaults back otherwise.
    bool Save() { return m_file.UpdateFile(); }

private:
    void readCommon(HangingProtocol& protocol, const QString& section, const QString& suffix,
                    const HangingDefaults& defaults) const;
    void writeCommon(const HangingProtocol& protocol, const QString& section, const QString& suffix);
    void write(const QString& section, int alternative, const HangingProtocol& protocol);
    void removeKeys(const QString& section, int alternative, bool closeGap);
    IniFile m_file;
};
