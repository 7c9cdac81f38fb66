#include "core/Texts.h"

#include <QHash>
#include <QJsonDocument>
#include <QLocale>
#include <QStringDecoder>
#include <QStringEncoder>
#include <algorithm>
#include <climits>
#include <cmath>

#include "platform/OutsideNames.h"

QString QuoteIfNeeded(const QString& text) {
    if (text.isEmpty()) return "\"\"";
    return (text.startsWith('"') ? "" : "\"") + text + (text.endsWith('"') ? "" : "\"");
}

QString DoubleQuotedStr(const QString& text) {
    return '"' + QString(text).replace("\"", "\"\"") + '"';
}

QString EscapeQuotesAndBackslashes(const QString& text) {
    return QString(text).replace("\\", "\\\\").replace("\"", "\\\"");
}

QString ReplaceInvalidFileNameChars(const QString& text) {
    QString name = text;
    for (QChar& character : name) {
        if (QStringView(u"\"*/:<>?\\|").contains(character)) character = '_';
    }
    return OutsideNames::plainName(name);
}

QString PlainLetters(const QString& text) {
    static const QHash<QChar, QString> plain = {{u'Ø', "O"},  {u'Ł', "L"},  {u'Đ', "D"},
                                                {u'Æ', "AE"}, {u'Œ', "OE"}, {u'Þ', "TH"}};
    const bool isPlain =
        std::all_of(text.begin(), text.end(), [](QChar letter) { return letter.unicode() < 0x80; });
    if (isPlain) {  // true of nearly all texts, and much quicker than the way below
        QString upper(text.size(), Qt::Uninitialized);
        std::transform(text.begin(), text.end(), upper.begin(), [](QChar letter) {
            return letter >= u'a' && letter <= u'z' ? QChar(letter.unicode() - u'a' + u'A') : letter;
        });
        return upper;
    }
    QString letters;
    letters.reserve(text.size());
    for (const QChar character : text.toUpper().normalized(QString::NormalizationForm_D)) {
        // Removes accents, but not the vowels of Thai, which have lower classes.
        if (character.combiningClass() >= QChar::Combining_BelowLeftAttached) continue;
        const auto known = character.unicode() < 0x80 ? plain.cend() : plain.constFind(character);
        if (known == plain.cend())
            letters += character;
        else
            letters += *known;
    }
    return letters;
}

void RemoveLineBreaks(QString& text) {
    text.remove('\n').remove('\r');
}

QString TextToHex(const QString& text) {
    QString hex;
    hex.reserve(text.size() * 4);
    for (const QChar character : text) {
        for (const int byte : {character.unicode() & 0xFF, character.unicode() >> 8})
            hex += QString("%1").arg(byte, 2, 16, QChar('0')).toUpper();
    }
    return hex;
}

QString HexToText(const QString& hex) {
    QString text;
    text.reserve(hex.size() / 4);
    for (qsizetype at = 0; at + 4 <= hex.size(); at += 4) {
        bool ok = false;
        const uint code = hex.mid(at, 4).toUInt(&ok, 16);
        if (!ok) break;
        text += QChar(char16_t((code & 0xFF) << 8 | code >> 8));
    }
    return text;
}

int StrDigitsToInt(const QString& text) {
    qint64 number = 0;
    for (const QChar character : text) {
        if (character < '0' || character > '9') continue;
        number = number * 10 + character.digitValue();
        if (number > INT_MAX) return 0;
    }
    return int(number);
}

std::optional<double> ReadNumber(const QString& text) {
    bool ok = false;
    const double value = QString(text).replace(',', '.').toDouble(&ok);
    return ok && std::isfinite(value) ? std::optional(value) : std::nullopt;
}

QString IntToStr5(int value) {
    const QString digits = QString::number(qAbs(qint64(value))).rightJustified(5, '0');
    return value < 0 ? '-' + digits : digits;
}

QString AppendNumber(const QString& text, int n) {
    return n == 0 ? text : text + QString::number(n);
}

int ValueInRangeOrDefault(int value, int min, int max, int defaultValue) {
    return value >= min && value <= max ? value : defaultValue;
}

QString FormatByteSize(qint64 size) {
    constexpr qint64 kilo = 1024, mega = kilo * 1024, giga = mega * 1024;
    if (size < kilo) return QString::number(size) + " Bytes";
    if (size < mega) return QString::number(qRound64(double(size) / kilo)) + " kB";
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    const auto oneDecimal = [&](double value) {
        const qint64 tenths = qRound64(value * 10);
        return tenths % 10 == 0 ? locale.toString(tenths / 10) : locale.toString(double(tenths) / 10, 'f', 1);
    };
    return size < giga ? oneDecimal(double(size) / mega) + " MB" : oneDecimal(double(size) / giga) + " GB";
}

double MedianOf(std::vector<double> values) {
    const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    if (values.size() % 2 != 0) return *middle;
    return (*middle + *std::max_element(values.begin(), middle)) / 2.0;
}

QString DecodeFileText(const QByteArray& bytes) {
    const QByteArrayView view(bytes);
    if (view.startsWith("\xFF\xFE")) return QStringDecoder(QStringDecoder::Utf16LE)(view.sliced(2));
    if (view.startsWith("\xFE\xFF")) return QStringDecoder(QStringDecoder::Utf16BE)(view.sliced(2));
    if (view.startsWith("\xEF\xBB\xBF")) return QString::fromUtf8(view.sliced(3));
    QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = utf8(view);
    return utf8.hasError() ? DecodeAnsi(bytes) : text;
}

QString DecodeAnsi(const QByteArray& bytes) {
    return QStringDecoder("windows-1252")(bytes);
}

QByteArray EncodeAnsi(const QString& text) {
    QByteArray bytes = QStringEncoder("windows-1252")(text);
    return bytes.replace('\x1A', '?');  // what the encoder puts for a character that it lacks
}

QByteArray AsciiJson(const QJsonDocument& document) {
    QByteArray ascii;
    for (const QChar character : QString::fromUtf8(document.toJson(QJsonDocument::Indented))) {
        if (character.unicode() < 0x7F)
            ascii += char(character.unicode());
        else
            ascii += "\\u" + QByteArray::number(character.unicode(), 16).rightJustified(4, '0');
    }
    return ascii;
}

void SplitToStrings(QStringList& list, const QString& text, QChar separator) {
    if (text.isEmpty()) return;
    list += text.split(separator);
    if (text.endsWith(separator)) list.removeLast();
}

namespace {

// Compares a text with a pattern of ordinary wildcards, except that a "?" also fits behind the end. On a
// difference it goes back to the last "*".
bool matchesComponent(QStringView pattern, QStringView text) {
    qsizetype p = 0, t = 0, star = -1, starText = 0;
    while (t < text.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            starText = t;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == text[t])) {
            ++p;
            ++t;
        } else if (star >= 0) {
            p = star + 1;
            t = ++starText;
        } else {
            return false;
        }
    }
    return std::all_of(pattern.begin() + p, pattern.end(), [](QChar c) { return c == '*' || c == '?'; });
}

// The parts before and behind the first "^".
std::pair<QString, QString> nameComponents(const QString& name, const QString& secondIfNone) {
    const qsizetype caret = name.indexOf('^');
    if (caret < 0) return {name, secondIfNone};
    return {name.left(caret), name.mid(caret + 1)};
}

}  // namespace

bool MatchesPattern(const QString& pattern, const QString& text) {
    if (pattern.isEmpty()) return true;
    const QString upperText = text.toUpper();
    QString upperPattern = pattern.toUpper();
    if (upperPattern == upperText) return true;
    while (!upperPattern.isEmpty() && upperPattern.back() <= ' ') upperPattern.chop(1);

    const auto [patternFamily, patternOthers] = nameComponents(upperPattern, "*");
    const auto [textFamily, textOthers] = nameComponents(upperText, "");
    return matchesComponent(patternFamily, textFamily) && matchesComponent(patternOthers, textOthers);
}

QString VerifyCharacterSetString(const QString& characterSet, const QString& fallback) {
    static const QStringList single{"ISO_IR 6",   "ISO_IR 100", "ISO_IR 101", "ISO_IR 109", "ISO_IR 110",
                                    "ISO_IR 144", "ISO_IR 127", "ISO_IR 126", "ISO_IR 138", "ISO_IR 148",
                                    "ISO_IR 13",  "ISO_IR 166", "ISO_IR 192", "GB18030",    "GBK"};
    static const QStringList oneByte{"ISO 2022 IR 6",   "ISO 2022 IR 100", "ISO 2022 IR 101",
                                     "ISO 2022 IR 109", "ISO 2022 IR 110", "ISO 2022 IR 144",
                                     "ISO 2022 IR 127", "ISO 2022 IR 126", "ISO 2022 IR 138",
                                     "ISO 2022 IR 148", "ISO 2022 IR 13",  "ISO 2022 IR 166"};
    static const QStringList moreBytes{"ISO 2022 IR 87", "ISO 2022 IR 159", "ISO 2022 IR 149",
                                       "ISO 2022 IR 58"};

    QStringList values;
    SplitToStrings(values, characterSet, '\\');
    if (values.isEmpty()) return fallback;
    if (values.size() == 1) return single.contains(values[0]) ? characterSet : fallback;
    if (!values[0].isEmpty() && !oneByte.contains(values[0])) return fallback;
    const bool allKnown = std::all_of(values.begin() + 1, values.end(), [](const QString& value) {
        return oneByte.contains(value) || moreBytes.contains(value);
    });
    return allKnown ? characterSet : fallback;
}
