/*
 * Ties one key of a settings file to a variable, or to a getter and setter pair, and moves the
 * value between the two. The constructor fixes key, target and default, and the type of the
 * default decides how the stored text is parsed. The chained calls then add limits, a fallback
 * source, a rule for writing and a coding key. Read takes the file first, then the source, then
 * the default. Write compares the target with the value passed as before, so that text the user
 * left alone keeps its spelling.
 */
#include "core/Error.h"
#include "core/Logger.h"
#include "core/SettingsTable.h"
#include "core/ValueCoding.h"

Setting::Setting(const QString& key, bool* field, bool defaultValue)
    : m_key(key), m_field(field), m_default(defaultValue) {}

Setting::Setting(const QString& key, int* field, int defaultValue)
    : m_key(key), m_field(field), m_default(defaultValue), m_otherwise(defaultValue) {}

Setting::Setting(const QString& key, QString* field, const QString& defaultValue)
    : m_key(key), m_field(field), m_default(defaultValue) {}

Setting::Setting(const QString& key, NumberProperty property, int defaultValue)
    : m_key(key), m_field(std::move(property)), m_default(defaultValue), m_otherwise(defaultValue) {}

// A number outside the limits is replaced, not clamped: with 75 to 300 and a default of 90, a
// stored 400 is read as 90. Without otherwise, the default stands in.
Setting&& Setting::InRange(int min, int max, std::optional<int> otherwise) && {
    m_min = min;
    m_max = max;
    m_otherwise = otherwise.value_or(m_otherwise);
    return std::move(*this);
}

Setting&& Setting::Positive(std::optional<int> otherwise) && {
    return std::move(*this).InRange(1, std::numeric_limits<int>::max(), otherwise);
}

Setting&& Setting::Otherwise(Source source) && {
    m_source = std::move(source);
    return std::move(*this);
}

Setting&& Setting::WrittenIfMissing() && {
    m_writing = IfMissing;
    return std::move(*this);
}

Setting&& Setting::WrittenAsDefault() && {
    m_writing = AsDefaultIfMissing;
    return std::move(*this);
}

Setting&& Setting::NeverWritten() && {
    m_writing = Never;
    return std::move(*this);
}

Setting&& Setting::Coded(quint16 startKey, bool plainAccepted) && {
    m_startKey = startKey;
    m_plainAccepted = plainAccepted;
    return std::move(*this);
}

QVariant Setting::Value() const {
    if (const auto* property = std::get_if<NumberProperty>(&m_field)) return property->get();
    if (const auto* flag = std::get_if<bool*>(&m_field)) return **flag;
    if (const auto* number = std::get_if<int*>(&m_field)) return **number;
    return *std::get<QString*>(m_field);
}

void Setting::SetValue(const QVariant& value) const {
    if (const auto* property = std::get_if<NumberProperty>(&m_field))
        property->set(value.toInt());
    else if (const auto* flag = std::get_if<bool*>(&m_field))
        **flag = value.toBool();
    else if (const auto* number = std::get_if<int*>(&m_field))
        **number = value.toInt();
    else
        *std::get<QString*>(m_field) = value.toString();
}

// The value in the file; invalid when the key is missing or a number cannot be read.
QVariant Setting::Stored(const IniFile& file, const QString& section) const {
    if (!file.ValueExists(section, m_key)) return {};
    const QString text = file.ReadString(section, m_key);
    if (m_default.typeId() == QMetaType::QString) return text;
    bool ok = false;
    // A flag is read as a number too: 0 is false, 2 is true, and the word "true" counts as
    // missing.
    const int number = text.toInt(&ok);
    if (!ok) return {};
    return m_default.typeId() == QMetaType::Bool ? QVariant(number != 0) : QVariant(number);
}

bool Setting::IsPlain(const QString& text) const {
    return m_plainAccepted && !text.isEmpty() && !text.startsWith("<HEX>") && !text.startsWith("<ENC>");
}

QString Setting::Decoded(const QString& text) const {
    if (IsPlain(text)) return text;
    try {
        return DecodeStoredValue(text, *m_startKey);
    } catch (const Error& e) {
        // The caller gets a valid but empty text, so the field ends up empty and not at its
        // default.
        TLogger::getInstance()->LogException("TConfig.ReadIni", e, m_key);
        return {};
    }
}

void Setting::Read(const IniFile& file, const QString& section) const {
    QVariant value = Stored(file, section);
    // A key that is present but empty also goes to the source. Without a source, the empty text is
    // kept.
    if (m_source && (!value.isValid() || value.toString().isEmpty())) value = m_source(file);
    if (!value.isValid()) {
        // The default skips decoding and limits, so a coded setting needs its default in plain
        // text.
        SetValue(m_default);
        return;
    }
    if (m_startKey) value = Decoded(value.toString());
    if (value.typeId() == QMetaType::Int && (value.toInt() < m_min || value.toInt() > m_max))
        value = m_otherwise;
    SetValue(value);
}

void Setting::WriteCoded(IniFile& file, const QString& section, const QString& value) const {
    try {
        file.WriteString(section, m_key, EncodeStoredValue(value, *m_startKey));
    } catch (const Error& e) {  // without coding keys the file stays: better than a password in the clear
        TLogger::getInstance()->LogException("TConfig.WriteIni", e, m_key);
    }
}

void Setting::Write(IniFile& file, const QString& section, const QVariant& before) const {
    const bool exists = file.ValueExists(section, m_key);
    if (m_writing == Never || (m_writing != Always && exists)) return;
    // AsDefaultIfMissing puts the default into the file even when the field holds something else.
    const QVariant value = m_writing == AsDefaultIfMissing ? m_default : Value();
    // A number that Read replaced because of its limits keeps its old text in the file until the
    // value changes. A password typed in plain is the exception and is coded now.
    if (exists && value == before) {
        const QString typed = m_startKey ? file.ReadString(section, m_key) : QString();
        if (IsPlain(typed)) WriteCoded(file, section, typed);
        return;
    }
    if (m_startKey) return WriteCoded(file, section, value.toString());
    // A number in another spelling is no change.
    if (exists && Stored(file, section) == value) return;
    if (value.typeId() == QMetaType::Bool)
        file.WriteBool(section, m_key, value.toBool());
    else
        file.WriteString(section, m_key, value.toString());
}
