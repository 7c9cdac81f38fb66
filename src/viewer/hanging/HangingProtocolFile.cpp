/*
 * Keeps hanging protocols in an INI file, with a section for each kind of study and its
 * alternatives in that section, told apart by a number at the end of their keys. Match and
 * FindSection lead from a study or description to a section name; Read and write then translate
 * one alternative between keys and a HangingProtocol, and have to agree on the key names. Add and
 * Erase keep the numbers without gaps and update NumberOfHPs, which holds the highest number and
 * not the count. GENERAL, SubStringList and BottomBar hold settings instead of protocols for a
 * study.
 */
#include "viewer/hanging/HangingProtocolFile.h"

#include <QRegularExpression>
#include <algorithm>

namespace {

// Limits for numbers read from the file, so that a damaged value can't cause very long loops.
// maxAlternatives and maxSeries limit the highest index, which starts at 0.
constexpr int maxAlternatives = 100, maxSeries = 1000, maxTools = 12;
const QStringList reserved{"GENERAL", "SubStringList", "BottomBar"};

// The number is in brackets, since slot 1 of alternative 1 would otherwise be slot 11.
QString slotKey(int slot) {
    return QStringLiteral("Slot[%1]").arg(slot);
}

// The end of an alternative's keys; alternative 0 has none.
QString suffixOf(int alternative) {
    return alternative == 0 ? QString() : QString::number(alternative);
}

// A key of an alternative ends with its number: "Monitor1Cols2", "Tiling[0]2".
struct NumberedKey {
    QString name;
    int alternative;
};
std::optional<NumberedKey> numberedKey(const QString& key) {
    // Lists the names because some contain digits themselves: "Monitor1Cols2" has to split into
    // "Monitor1Cols" and 2, "Tiling[10]2" into "Tiling[10]" and 2. A key that isn't matched here,
    // such as NumberOfHPs, is left alone by removeKeys, so a new key without brackets has to be
    // added to the list.
    static const QRegularExpression form(
        "^(ProtocolName|AutoLayout|Monitor[12](?:Cols|Rows)|PresentationMode|DefaultTool|TextOverlay|"
        "BitmapOverlay|DefaultWindowing|Scope|NumberOfSeries|VisibleTools|\\w+\\[\\d+\\])(\\d{0,3})$",
        QRegularExpression::CaseInsensitiveOption);
    const auto match = form.match(key);
    if (!match.hasMatch()) return {};
    return NumberedKey{match.captured(1), match.captured(2).toInt()};
}

// Makes descriptions comparable without regard to case and order: "T2,t1" equals "T1,T2". Repeated
// parts count, so "T1,T1" doesn't equal "T1".
QStringList sortedParts(const QString& description) {
    QStringList parts = SplitCommaText(description.toLower());
    std::sort(parts.begin(), parts.end());
    return parts;
}

QPoint readGrid(const IniFile& file, const QString& section, const QString& monitor, const QString& suffix) {
    return {file.ReadInteger(section, monitor + "Cols" + suffix, 1),
            file.ReadInteger(section, monitor + "Rows" + suffix, 1)};
}

void writeGrid(IniFile& file, const QString& section, const QString& monitor, const QString& suffix,
               const std::optional<QPoint>& grid) {
    // Writes nothing for a grid that isn't set, so existing keys stay unless the caller has
    // removed them.
    if (!grid) return;
    file.WriteInteger(section, monitor + "Cols" + suffix, grid->x());
    file.WriteInteger(section, monitor + "Rows" + suffix, grid->y());
}

}  // namespace

QString HangingProtocolFile::FindSection(const QString& studyDescription) const {
    if (studyDescription.isEmpty()) return {};
    const QStringList wanted = sortedParts(studyDescription);
    for (const QString& section : Sections())
        if (sortedParts(section) == wanted) return section;
    return {};
}

QStringList HangingProtocolFile::Sections() const {
    QStringList sections = m_file.ReadSections();
    sections.removeIf([](const QString& name) { return reserved.contains(name, Qt::CaseInsensitive); });
    return sections;
}

// Unlike Sections, this counts GENERAL and BottomBar, so a file with general settings alone has
// protocols too.
bool HangingProtocolFile::HasProtocols() const {
    const QStringList sections = m_file.ReadSections();
    return std::any_of(sections.cbegin(), sections.cend(), [](const QString& name) {
        return name.compare("SubStringList", Qt::CaseInsensitive) != 0;
    });
}

// Tries three ways: the description as matched, then with the substrings applied to the joined
// keys, and last with the substrings applied to the section names in the file. The model stays
// filled with the study's entries for the caller.
QString HangingProtocolFile::Match(THangingProtocolClass& model, const TStudyInfo& study,
                                   CountedSeries counted) const {
    model.FUseSubstrings = false;
    // Comes before model.Match, which already builds its keys with the substrings.
    model.SetSubStrings(SubStrings());
    model.Match(study, counted);
    QString found = FindSection(model.StudyDescription());
    if (!found.isEmpty()) return found;
    model.FUseSubstrings = true;
    found = FindSection(model.StudyDescription());
    if (!found.isEmpty() || model.FStudyDescr.isEmpty()) return found;
    // Looks for sections that were written before the file had these substrings.
    const QStringList wanted = sortedParts(model.FStudyDescr);
    for (const QString& section : Sections()) {
        QStringList parts = SplitCommaText(section);
        // With the substring "T1" added later, the old section "T1.AX,T2" is reduced to "T1,T2"
        // and so fits a study with these keys. The section keeps its name in the file.
        for (QString& part : parts) part = model.SubStringMatch(part);
        if (sortedParts(JoinCommaText(parts)) == wanted) return section;
    }
    return {};
}

QString HangingProtocolFile::SectionFor(const TStudyInfo& study) const {
    THangingProtocolClass model;
    const QString section = Match(model, study);
    if (!section.isEmpty()) return section;
    // After a failed Match, FUseSubstrings is still true, so a new section gets the name with the
    // substrings applied.
    const QString name = model.StudyDescription();
    // A series described as "General" would otherwise lead to the section of the general settings.
    return reserved.contains(name, Qt::CaseInsensitive) ? QString() : name;
}

QString HangingProtocolFile::SectionNamed(const QString& description) const {
    QStringList parts = SplitCommaText(description);
    // "T1 ax, T2" becomes "T1.ax,T2", the form in which Match builds its keys. Without this,
    // studies wouldn't find the section.
    for (QString& part : parts) part = THangingProtocolClass::NormalizeSeriesDescription(part);
    parts.removeAll(QString());
    const QString name = JoinCommaText(parts), known = FindSection(name);
    if (!known.isEmpty()) return known;
    return reserved.contains(name, Qt::CaseInsensitive) ? QString() : name;
}

QStringList HangingProtocolFile::Alternatives(const QString& section) const {
    QStringList names;
    // NumberOfHPs is the highest number: 2 stands for alternatives 0, 1 and 2. The result has at
    // least one name even for a section that doesn't exist.
    const int highest = std::clamp(m_file.ReadInteger(section, "NumberOfHPs"), 0, maxAlternatives);
    for (int i = 0; i <= highest; ++i)
        names.append(m_file.ReadString(section, "ProtocolName" + suffixOf(i), "none"));
    return names;
}

void HangingProtocolFile::readCommon(HangingProtocol& protocol, const QString& section, const QString& suffix,
                                     const HangingDefaults& defaults) const {
    protocol.presentationMode = m_file.ReadInteger(section, "PresentationMode" + suffix, 4);
    protocol.defaultTool = m_file.ReadInteger(section, "DefaultTool" + suffix);
    protocol.textOverlay = m_file.ReadBool(section, "TextOverlay" + suffix, true);
    // Without a stored value, the choice depends on the defaults: 0 prefers the look-up table, 1
    // is linear.
    protocol.defaultWindowing =
        m_file.ReadInteger(section, "DefaultWindowing" + suffix, defaults.embeddedLut ? 0 : 1);
    protocol.scope = m_file.ReadInteger(section, "Scope" + suffix);
    const int tools = std::clamp(m_file.ReadInteger(section, "VisibleTools" + suffix), 0, maxTools);
    for (int slot = 0; slot < tools; ++slot)
        protocol.tools << m_file.ReadString(section, slotKey(slot) + suffix);
}

HangingProtocol HangingProtocolFile::Read(const QString& section, int alternative,
                                          const HangingDefaults& defaults) const {
    const QString suffix = suffixOf(alternative);
    HangingProtocol protocol;
    protocol.name = m_file.ReadString(section, "ProtocolName" + suffix, "none");
    protocol.monitor1 = readGrid(m_file, section, "Monitor1", suffix);
    protocol.monitor2 = readGrid(m_file, section, "Monitor2", suffix);
    readCommon(protocol, section, suffix, defaults);
    protocol.bitmapOverlay = m_file.ReadBool(section, "BitmapOverlay" + suffix, defaults.bitmapOverlay);

    // The stored number is the highest index, so -1 stands for no series and the loop doesn't run.
    const int highest = std::min(m_file.ReadInteger(section, "NumberOfSeries" + suffix), maxSeries);
    for (int i = 0; i <= highest; ++i) {
        const QString end = QStringLiteral("[%1]").arg(i) + suffix;
        // Skips missing numbers, so positions in protocol.series can differ from those in the
        // file: from [0] and [2] come entries 0 and 1.
        if (!m_file.ValueExists(section, "SeriesDescription" + end)) continue;
        const auto number = [&](const char* key, int otherwise = 0) {
            return m_file.ReadInteger(section, key + end, otherwise);
        };
        THPArray hanging;
        hanging.FPosition = number("ViewNumber");
        hanging.FTiling = m_file.ReadString(section, "Tiling" + end, "1X1");
        hanging.FMonitor = number("Monitor", 1);
        hanging.FRotation = number("Rotation");
        hanging.FWindowType = number("WindowType");
        hanging.FZoomType = number("ZoomType");
        hanging.FZoom = number("Zoom");
        hanging.FWidth = number("WinWidth");
        hanging.FCenter = number("WinCenter");
        protocol.series.append({m_file.ReadString(section, "SeriesDescription" + end), hanging});
    }
    return protocol;
}

HangingProtocol HangingProtocolFile::ReadGeneral(int alternative, const HangingDefaults& defaults) const {
    const QString section = "GENERAL";
    HangingProtocol protocol;
    protocol.autoLayout = m_file.ReadBool(section, "AutoLayout", defaults.autoLayout);
    if (!protocol.autoLayout && m_file.ReadInteger(section, "Monitor1Cols") > 0)
        protocol.monitor1 = readGrid(m_file, section, "Monitor1", {});
    if (!protocol.autoLayout && m_file.ReadInteger(section, "Monitor2Cols") > 0)
        protocol.monitor2 = readGrid(m_file, section, "Monitor2", {});
    readCommon(protocol, section, {}, defaults);
    protocol.bitmapOverlay =
        m_file.ReadBool(section, "BitmapOverlay" + suffixOf(alternative), defaults.bitmapOverlay);
    protocol.defaultZoom = m_file.ReadInteger(section, "DefaultZoom");
    return protocol;
}

void HangingProtocolFile::writeCommon(const HangingProtocol& protocol, const QString& section,
                                      const QString& suffix) {
    m_file.WriteBool(section, "AutoLayout" + suffix, protocol.autoLayout);
    writeGrid(m_file, section, "Monitor1", suffix, protocol.monitor1);
    writeGrid(m_file, section, "Monitor2", suffix, protocol.monitor2);
    m_file.WriteInteger(section, "PresentationMode" + suffix, protocol.presentationMode);
    m_file.WriteInteger(section, "DefaultTool" + suffix, protocol.defaultTool);
    m_file.WriteBool(section, "TextOverlay" + suffix, protocol.textOverlay);
    m_file.WriteBool(section, "BitmapOverlay" + suffix, protocol.bitmapOverlay);
    m_file.WriteInteger(section, "DefaultWindowing" + suffix, protocol.defaultWindowing);
    m_file.WriteInteger(section, "Scope" + suffix, protocol.scope);
}

void HangingProtocolFile::WriteGeneral(const HangingProtocol& protocol) {
    writeCommon(protocol, "GENERAL", {});
    m_file.WriteInteger("GENERAL", "DefaultZoom", protocol.defaultZoom);
    // An empty list leaves the stored tool bar as it is.
    if (protocol.tools.isEmpty()) return;
    // Otherwise slots of a longer earlier bar would remain: after 12 tools, writing 8 would leave
    // Slot8 to Slot11.
    m_file.EraseSection("BottomBar");
    for (int slot = 0; slot < protocol.tools.size(); ++slot)
        m_file.WriteString("BottomBar", "Slot" + QString::number(slot), protocol.tools[slot]);
    m_file.WriteInteger("BottomBar", "VisibleTools", int(protocol.tools.size()));
}

void HangingProtocolFile::WriteSubStrings(const QStringList& texts) {
    m_file.EraseSection("SubStringList");
    for (const QString& text : texts) m_file.WriteString("SubStringList", text, {});
}

void HangingProtocolFile::EraseAll() {
    for (const QString& section : m_file.ReadSections()) m_file.EraseSection(section);
}

int HangingProtocolFile::Add(const QString& section, const HangingProtocol& protocol) {
    // The numbers start at 0, so the count is the next free one: after 0, 1 and 2 comes 3. Has is
    // asked first, because Alternatives gives a name for a missing section too.
    const int alternative = Has(section) ? int(Alternatives(section).size()) : 0;
    m_file.WriteInteger(section, "NumberOfHPs", alternative);
    write(section, alternative, protocol);
    return alternative;
}

void HangingProtocolFile::Replace(const QString& section, int alternative, const HangingProtocol& protocol) {
    // write skips unset values and doesn't look at earlier ones, so series beyond the new number
    // would otherwise remain. Higher alternatives keep their numbers.
    removeKeys(section, alternative, false);
    write(section, alternative, protocol);
}

void HangingProtocolFile::Erase(const QString& section, int alternative) {
    const int count = int(Alternatives(section).size());
    if (alternative < 0 || alternative >= count) return;
    // Alternatives gives at least one name, so the last one can't be removed by number; the
    // section has to go.
    if (count == 1) return m_file.EraseSection(section);
    removeKeys(section, alternative, true);
    // Of three alternatives, 0 to 2, two are left, and the highest is then 1, which is 3 - 2.
    m_file.WriteInteger(section, "NumberOfHPs", count - 2);
}

// Deletes the keys of one alternative. With closeGap the higher ones move down by one: erasing 1
// turns "Tiling[0]2" into "Tiling[0]1", and erasing 0 turns "ProtocolName1" into "ProtocolName".
void HangingProtocolFile::removeKeys(const QString& section, int alternative, bool closeGap) {
    const auto values = m_file.ReadSectionValues(section);
    std::vector<std::pair<QString, QString>> moved;
    for (const auto& [key, value] : values) {
        const auto numbered = numberedKey(key);
        if (!numbered || numbered->alternative < alternative) continue;
        if (numbered->alternative > alternative && !closeGap) continue;
        m_file.DeleteKey(section, key);
        if (numbered->alternative > alternative)
            moved.emplace_back(numbered->name + suffixOf(numbered->alternative - 1), value);
    }
    // Written after the loop, since the loop could otherwise delete a moved value when it reaches
    // the old key of the same name.
    for (const auto& [key, value] : moved) m_file.WriteString(section, key, value);
}

void HangingProtocolFile::write(const QString& section, int alternative, const HangingProtocol& protocol) {
    const QString suffix = suffixOf(alternative);
    m_file.WriteString(section, "ProtocolName" + suffix, protocol.name);
    writeCommon(protocol, section, suffix);
    if (!protocol.tools.isEmpty())
        m_file.WriteInteger(section, "VisibleTools" + suffix, int(protocol.tools.size()));
    for (int slot = 0; slot < protocol.tools.size(); ++slot)
        m_file.WriteString(section, slotKey(slot) + suffix, protocol.tools[slot]);
    // The highest index, as Read expects it; -1 without series.
    m_file.WriteInteger(section, "NumberOfSeries" + suffix, int(protocol.series.size()) - 1);
    for (int i = 0; i < protocol.series.size(); ++i) {
        const QString end = QStringLiteral("[%1]").arg(i) + suffix;
        const THPArray& hanging = protocol.series[i].hanging;
        m_file.WriteString(section, "SeriesDescription" + end, protocol.series[i].key);
        m_file.WriteString(section, "Tiling" + end, hanging.GetTilingAsString());
        for (const auto& [key, value] : {std::pair("ViewNumber", hanging.FPosition),
                                         {"Monitor", hanging.FMonitor},
                                         {"Rotation", hanging.FRotation},
                                         {"ZoomType", hanging.FZoomType},
                                         {"Zoom", hanging.FZoom},
                                         {"WindowType", hanging.FWindowType},
                                         {"WinWidth", hanging.FWidth},
                                         {"WinCenter", hanging.FCenter}})
            m_file.WriteInteger(section, key + end, value);
    }
}
