#include "core/IniFile.h"

#include <QFile>
#include <QLocale>
#include <algorithm>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/Texts.h"

namespace {

QByteArray ToUtf16(const QString& text) {
    QByteArray bytes("\xFF\xFE");
    bytes.reserve(2 + text.size() * 2);
    for (const QChar character : text) {
        bytes.append(char(character.unicode() & 0xFF));
        bytes.append(char(character.unicode() >> 8));
    }
    return bytes;
}

QString OneLine(QString text) {
    return text.replace("\r\n", " ").replace('\n', ' ').replace('\r', ' ').trimmed();
}

bool IsHeader(const QString& line) {
    return line.size() >= 2 && line.startsWith('[') && line.endsWith(']');
}

}  // namespace

IniFile::IniFile(const QString& filePath) : filePath_(filePath) {
    Load();
}

IniFile IniFile::FromText(const QString& text) {
    IniFile file;
    file.Parse(text);
    file.state_ = Loaded;
    return file;
}

void IniFile::Load() {
    QFile file(filePath_);
    if (!file.exists()) return;
    QString reason;
    if (!file.open(QIODevice::ReadOnly)) {
        reason = file.errorString();
    } else {
        const QByteArray bytes = file.readAll();
        const QString text = DecodeFileText(bytes);
        // What a power cut leaves: a file of the right size that holds zeros.
        if (file.error() != QFileDevice::NoError)
            reason = file.errorString();
        else if (text.contains(QChar(0)))
            reason = "it holds no text";
        else
            Parse(text);
    }
    state_ = reason.isEmpty() ? Loaded : Unreadable;
    if (state_ == Unreadable)
        TLogger::getInstance()->LogError(filePath_ + " cannot be read: " + reason, "IniFile");
}

void IniFile::Parse(const QString& text) {
    sections_.clear();
    sections_.push_back({});  // what stands before the first section
    QStringList lines = QString(text).replace("\r\n", "\n").replace('\r', '\n').split('\n');
    if (lines.last().isEmpty()) lines.removeLast();
    for (const QString& raw : std::as_const(lines)) {
        const QString line = raw.trimmed();
        if (IsHeader(line)) {
            sections_.push_back({raw, line.mid(1, line.size() - 2).trimmed(), {}, {}});
            continue;
        }
        Section& section = sections_.back();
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
    for (size_t i = 1; i < sections_.size(); ++i) {
        if (sections_[i].name.compare(wanted, Qt::CaseInsensitive) == 0) return &sections_[i];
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

double IniFile::ReadFloat(const QString& section, const QString& key, double defaultValue) const {
    bool ok = false;
    // Older files were written with the separator of their user's country.
    const double value = ReadString(section, key).replace(',', '.').toDouble(&ok);
    return ok ? value : defaultValue;
}

bool IniFile::SectionExists(const QString& section) const {
    return FindSection(section) != nullptr;
}

bool IniFile::ValueExists(const QString& section, const QString& key) const {
    return FindLine(section, key) != nullptr;
}

QStringList IniFile::ReadSections() const {
    QStringList names;
    for (size_t i = 1; i < sections_.size(); ++i) names += sections_[i].name;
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
    if (sections_.empty()) sections_.push_back({});
    std::vector<Line>& before = sections_.back().lines;
    if (sections_.size() > 1 && (before.empty() || !before.back().raw.trimmed().isEmpty()))
        before.push_back({});
    const QString trimmed = OneLine(name);
    sections_.push_back({"[" + trimmed + "]", trimmed, {}, {}});
    return sections_.back();
}

void IniFile::WriteString(const QString& section, const QString& key, const QString& value) {
    const QString newValue = OneLine(value);
    if (const Line* const found = FindLine(section, key)) {
        if (found->value == newValue) return;
        Section& target = Writable(FindSection(section));
        target.lines[size_t(found - target.lines.data())] = {found->key + "=" + newValue, found->key,
                                                             newValue};
    } else {
        const Line line{key.trimmed() + "=" + newValue, key.trimmed(), newValue};
        Section& target = SectionForWriting(section);
        // Behind the last entry, before blank lines and comments that belong to what follows.
        auto end = target.lines.end();
        while (end != target.lines.begin() && std::prev(end)->key.isEmpty()) --end;
        target.index.insert(line.key.toCaseFolded(), end - target.lines.begin());
        target.lines.insert(end, line);
    }
    modified_ = true;
}

void IniFile::WriteInteger(const QString& section, const QString& key, int value) {
    WriteString(section, key, QString::number(value));
}

void IniFile::WriteBool(const QString& section, const QString& key, bool value) {
    WriteString(section, key, value ? "1" : "0");
}

void IniFile::WriteFloat(const QString& section, const QString& key, double value) {
    WriteString(section, key, QString::number(value, 'g', QLocale::FloatingPointShortest));
}

void IniFile::DeleteKey(const QString& section, const QString& key) {
    const Line* const found = FindLine(section, key);
    if (!found) return;
    Section& target = Writable(FindSection(section));
    target.lines.erase(target.lines.begin() + (found - target.lines.data()));
    target.index.clear();
    for (size_t i = target.lines.size(); i-- > 0;) {
        if (!target.lines[i].key.isEmpty()) target.index[target.lines[i].key.toCaseFolded()] = qsizetype(i);
    }
    modified_ = true;
}

void IniFile::EraseSection(const QString& section) {
    const Section* const found = FindSection(section);
    if (!found) return;
    sections_.erase(sections_.begin() + (found - sections_.data()));
    modified_ = true;
}

bool IniFile::UpdateFile() {
    if (!modified_) return true;
    if (state_ == Unreadable && QFile::exists(filePath_) && KeepUnreadableFile(filePath_).isEmpty())
        return false;
    if (!SaveAs(filePath_)) return false;
    state_ = Loaded;
    modified_ = false;
    return true;
}

bool IniFile::SaveAs(const QString& filePath) {
    try {
        WriteFile(filePath, ToUtf16(ToText()), permissions_);
        return true;
    } catch (const Error& e) {
        TLogger::getInstance()->LogException("IniFile.SaveAs", e);
        return false;
    }
}

QString IniFile::ToText() const {
    QString text;
    for (const Section& section : sections_) {
        if (!section.header.isNull()) text += section.header + "\r\n";
        for (const Line& line : section.lines) text += line.raw + "\r\n";
    }
    return text;
}
