#include "core/Error.h"
#include "core/Logger.h"
#include "core/SettingsTable.h"
#include "core/ValueCoding.h"

Setting::Setting(const QString& key, bool* field, bool defaultValue)
    : key_(key), field_(field), default_(defaultValue) {}

Setting::Setting(const QString& key, int* field, int defaultValue)
    : key_(key), field_(field), default_(defaultValue), otherwise_(defaultValue) {}

Setting::Setting(const QString& key, QString* field, const QString& defaultValue)
    : key_(key), field_(field), default_(defaultValue) {}

Setting::Setting(const QString& key, NumberProperty property, int defaultValue)
    : key_(key), field_(std::move(property)), default_(defaultValue), otherwise_(defaultValue) {}

Setting&& Setting::InRange(int min, int max, std::optional<int> otherwise) && {
    min_ = min;
    max_ = max;
    otherwise_ = otherwise.value_or(otherwise_);
    return std::move(*this);
}

Setting&& Setting::Positive(std::optional<int> otherwise) && {
    return std::move(*this).InRange(1, std::numeric_limits<int>::max(), otherwise);
}

Setting&& Setting::Otherwise(Source source) && {
    source_ = std::move(source);
    return std::move(*this);
}

Setting&& Setting::WrittenIfMissing() && {
    writing_ = IfMissing;
    return std::move(*this);
}

Setting&& Setting::WrittenAsDefault() && {
    writing_ = AsDefaultIfMissing;
    return std::move(*this);
}

Setting&& Setting::NeverWritten() && {
    writing_ = Never;
    return std::move(*this);
}

Setting&& Setting::Coded(quint16 startKey, bool plainAccepted) && {
    startKey_ = startKey;
    plainAccepted_ = plainAccepted;
    return std::move(*this);
}

QVariant Setting::Value() const {
    if (const auto* property = std::get_if<NumberProperty>(&field_)) return property->get();
    if (const auto* flag = std::get_if<bool*>(&field_)) return **flag;
    if (const auto* number = std::get_if<int*>(&field_)) return **number;
    return *std::get<QString*>(field_);
}

void Setting::SetValue(const QVariant& value) const {
    if (const auto* property = std::get_if<NumberProperty>(&field_))
        property->set(value.toInt());
    else if (const auto* flag = std::get_if<bool*>(&field_))
        **flag = value.toBool();
    else if (const auto* number = std::get_if<int*>(&field_))
        **number = value.toInt();
    else
        *std::get<QString*>(field_) = value.toString();
}

// As the file has it: an invalid value when the key is missing or a number cannot be read.
QVariant Setting::Stored(const IniFile& file, const QString& section) const {
    if (!file.ValueExists(section, key_)) return {};
    const QString text = file.ReadString(section, key_);
    if (default_.typeId() == QMetaType::QString) return text;
    bool ok = false;
    const int number = text.toInt(&ok);
    if (!ok) return {};
    return default_.typeId() == QMetaType::Bool ? QVariant(number != 0) : QVariant(number);
}

QString Setting::Decoded(const QString& text) const {
    if (plainAccepted_ && !text.startsWith("<HEX>") && !text.startsWith("<ENC>")) return text;
    try {
        return DecodeStoredValue(text, *startKey_);
    } catch (const Error& e) {
        TLogger::getInstance()->LogException("TConfig.ReadIni", e, key_);
        return {};
    }
}

void Setting::Read(const IniFile& file, const QString& section) const {
    QVariant value = Stored(file, section);
    if (source_ && (!value.isValid() || value.toString().isEmpty())) value = source_(file);
    if (!value.isValid()) {
        SetValue(default_);
        return;
    }
    if (startKey_) value = Decoded(value.toString());
    if (value.typeId() == QMetaType::Int && (value.toInt() < min_ || value.toInt() > max_))
        value = otherwise_;
    SetValue(value);
}

void Setting::Write(IniFile& file, const QString& section) const {
    const bool exists = file.ValueExists(section, key_);
    if (writing_ == Never || (writing_ != Always && exists)) return;
    const QVariant value = writing_ == AsDefaultIfMissing ? default_ : Value();
    if (startKey_) {
        try {
            file.WriteString(section, key_, EncodeStoredValue(value.toString(), *startKey_));
        } catch (const Error& e) {  // what the file holds is better than a password in the clear
            TLogger::getInstance()->LogException("TConfig.WriteIni", e, key_);
        }
        return;
    }
    // A number in another spelling is no change.
    if (exists && Stored(file, section) == value) return;
    if (value.typeId() == QMetaType::Bool)
        file.WriteBool(section, key_, value.toBool());
    else
        file.WriteString(section, key_, value.toString());
}
