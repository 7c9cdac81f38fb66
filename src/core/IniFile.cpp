#include "core/IniFile.h"

#include <QFile>
#include <cerrno>
#include <cstring>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/SharedLists.h"
#include "core/Texts.h"
#include "platform/SharedFolder.h"

namespace {

QByteArray toUtf16(const QString& text) {
    QByteArray bytes("\xFF\xFE");
    bytes.reserve(2 + text.size() * 2);
    for (const QChar character : text) {
        bytes.append(char(character.unicode() & 0xFF));
        bytes.append(char(character.unicode() >> 8));
    }
    return bytes;
}

QString oneLine(QString text) {
    return text.replace("\r\n", " ").replace('\n', ' ').replace('\r', ' ').trimmed();
}

bool isHeader(const QString& line) {
    return line.size() >= 2 && line.startsWith('[') && line.endsWith(']');
}

}  // namespace

IniFile::IniFile(const QString& filePath) : m_filePath(filePath) {
    Load();
}

void IniFile::Load() {
    QFile file(m_filePath);
    if (!file.exists()) return;
    QString reason;
    if (!SharedFolder::open(file, QIODevice::ReadOnly)) {
        reason = file.error() == QFileDevice::NoError ? std::strerror(errno) : file.errorString();
    } else {
        const QByteArray bytes = file.readAll();
        const QString text = DecodeFileText(bytes);
        // A power cut can leave a file of the right size that holds zeros.
        if (file.error() != QFileDevice::NoError)
            reason = file.errorString();
        else if (text.contains(QChar(0)))
            reason = "it holds no text";
        else
            Parse(text);
    }
    m_state = reason.isEmpty() ? Loaded : Unreadable;
    if (m_state == Unreadable)
        TLogger::getInstance()->LogError(m_filePath + " cannot be read: " + reason, "IniFile");
}

void IniFile::Parse(const QString& text) {
    m_sections.clear();
    m_sections.push_back({});  // what stands before the first section
    QStringList lines = QString(text).replace("\r\n", "\n").replace('\r', '\n').split('\n');
    if (lines.last().isEmpty()) lines.removeLast();
    for (const QString& raw : std::as_const(lines)) {
        const QString line = raw.trimmed();
        if (isHeader(line)) {
            m_sections.push_back({raw, line.mid(1, line.size() - 2).trimmed(), {}, {}});
            continue;
        }
        Section& section = m_sections.back();
        if (line.isEmpty() || line.startsWith(';')) {
            section.lines.push_back({raw, QString(), QString()});
            continue;
        }
        const qsizetype equals = line.indexOf('=');
        const QString key = equals < 0 ? line : line.left(equals).trimmed();
        const QString value = equals < 0 ? QString("") : line.mid(equals + 1).trimmed();
        const QString folded = key.toCaseFolded();
        if (!section.index.contains(folded)) section.index.insert(folded, section.lines.size());
        section.lines.push_back({raw, key, value});
    }
}

const IniFile::Section* IniFile::FindSection(const QString& name) const {
    const QString wanted = name.trimmed();
    for (size_t i = 1; i < m_sections.size(); ++i) {
        if (m_sections[i].name.compare(wanted, Qt::CaseInsensitive) == 0) return &m_sections[i];
    }
    return nullptr;
}

const IniFile::Line* IniFile::FindLine(const QString& section, const QString& key) const {
    const Section* const found = FindSection(section);
    if (!found) return nullptr;
    const auto at = found->index.constFind(key.trimmed().toCaseFolded());
    return at == found->index.constEnd() ? nullptr : &found->lines[*at];
}

QString IniFile::ReadString(const QString& section, const QString& key, const QString& defaultValue) const {
    const Line* const line = FindLine(section, key);
    return line ? line->value : defaultValue;
}

int IniFile::ReadInteger(const QString& section, const QString& key, int defaultValue) const {
    bool ok = false;
    const int value = ReadString(section, key).toInt(&ok);
    return ok ? value : defaultValue;
}

bool IniFile::ReadBool(const QString& section, const QString& key, bool defaultValue) const {
    return ReadInteger(section, key, defaultValue ? 1 : 0) != 0;
}

bool IniFile::SectionExists(const QString& section) const {
    return FindSection(section) != nullptr;
}

bool IniFile::ValueExists(const QString& section, const QString& key) const {
    return FindLine(section, key) != nullptr;
}

QStringList IniFile::ReadSections() const {
    QStringList names;
    for (size_t i = 1; i < m_sections.size(); ++i) names += m_sections[i].name;
    return names;
}

QStringList IniFile::ReadSection(const QString& section) const {
    QStringList keys;
    for (const auto& [key, value] : ReadSectionValues(section)) keys += key;
    return keys;
}

std::vector<std::pair<QString, QString>> IniFile::ReadSectionValues(const QString& section) const {
    std::vector<std::pair<QString, QString>> values;
    if (const Section* const found = FindSection(section)) {
        for (const Line& line : found->lines) {
            if (!line.key.isEmpty()) values.emplace_back(line.key, line.value);
        }
    }
    return values;
}

IniFile::Section& IniFile::SectionForWriting(const QString& name) {
    if (const Section* const found = FindSection(name)) return Writable(found);
    if (m_sections.empty()) m_sections.push_back({});
    std::vector<Line>& before = m_sections.back().lines;
    if (m_sections.size() > 1 && (before.empty() || !before.back().raw.trimmed().isEmpty()))
        before.push_back({});
    const QString trimmed = oneLine(name);
    m_sections.push_back({"[" + trimmed + "]", trimmed, {}, {}});
    return m_sections.back();
}

void IniFile::WriteString(const QString& section, const QString& key, const QString& value) {
    const QString newValue = oneLine(value);
    if (const Line* const found = FindLine(section, key)) {
        if (found->value == newValue) return;
        Section& target = Writable(FindSection(section));
        target.lines[size_t(found - target.lines.data())] = {found->key + "=" + newValue, found->key,
                                                             newValue};
    } else {
        const Line line{key.trimmed() + "=" + newValue, key.trimmed(), newValue};
        Section& target = SectionForWriting(section);
        // The new line follows the section's last entry. Blank lines and comments at the end belong to the
        // next section.
        auto end = target.lines.end();
        while (end != target.lines.begin() && std::prev(end)->key.isEmpty()) --end;
        target.index.insert(line.key.toCaseFolded(), end - target.lines.begin());
        target.lines.insert(end, line);
    }
    m_changes.push_back({section, key, newValue});
}

void IniFile::WriteInteger(const QString& section, const QString& key, int value) {
    WriteString(section, key, QString::number(value));
}

void IniFile::WriteBool(const QString& section, const QString& key, bool value) {
    WriteString(section, key, value ? "1" : "0");
}

void IniFile::DeleteKey(const QString& section, const QString& key) {
    if (!ValueExists(section, key)) return;
    Section& target = Writable(FindSection(section));
    while (const Line* const found = FindLine(section, key)) {
        target.lines.erase(target.lines.begin() + (found - target.lines.data()));
        target.index.clear();
        for (size_t i = target.lines.size(); i-- > 0;) {
            if (!target.lines[i].key.isEmpty())
                target.index[target.lines[i].key.toCaseFolded()] = qsizetype(i);
        }
    }
    m_changes.push_back({section, key, {}});
}

void IniFile::EraseSection(const QString& section) {
    if (!SectionExists(section)) return;
    while (const Section* const found = FindSection(section))
        m_sections.erase(m_sections.begin() + (found - m_sections.data()));
    m_changes.push_back({section, {}, {}});
}

void IniFile::Do(const Change& change) {
    if (!change.key)
        EraseSection(change.section);
    else if (change.value)
        WriteString(change.section, *change.key, *change.value);
    else
        DeleteKey(change.section, *change.key);
}

bool IniFile::UpdateFile() {
    if (!IsModified()) return true;
    const SettingsTurn turn;
    IniFile stored(m_filePath);
    if (stored.m_state == Unreadable && KeepUnreadableFile(m_filePath).isEmpty()) return false;
    if (stored.m_state == Loaded) {
        for (const Change& change : m_changes) stored.Do(change);
        m_sections = std::move(stored.m_sections);
    }
    if (!SaveAs(m_filePath)) return false;
    m_state = Loaded;
    m_changes.clear();
    return true;
}

bool IniFile::SaveAs(const QString& filePath) {
    try {
        WriteFile(filePath, toUtf16(ToText()), m_permissions);
        return true;
    } catch (const Error& e) {
        TLogger::getInstance()->LogException("IniFile.SaveAs", e);
        return false;
    }
}

QString IniFile::ToText() const {
    QString text;
    for (const Section& section : m_sections) {
        if (!section.header.isNull()) text += section.header + "\r\n";
        for (const Line& line : section.lines) text += line.raw + "\r\n";
    }
    return text;
}
