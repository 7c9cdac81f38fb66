/*
 * Turns the template of one corner text into a caption. The constructor cuts the template at ";"
 * and Parse takes the marks and conditions off each segment; Fill then tests the conditions for an
 * image and hands each segment that passes to a new Filling. Filling walks the segment from left
 * to right and appends values to a separate result, so inserted text is not read as template. Its
 * counters, used placeholders and current sequence item last for that one segment. GetTagText
 * supplies the values for segments and conditions alike.
 */
#include "picture/layers/CornerTextTemplate.h"

#include <QLocale>
#include <algorithm>
#include <cmath>
#include <optional>

#include "core/Texts.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "picture/layers/OverlayTexts.h"

namespace {

constexpr int maxTags = 6, maxBlocks = 6;
constexpr TTagArray instanceNumber{0x0020, 0x0013}, perFrameGroups{0x5200, 0x9230};
constexpr TTagArray sliceLocation{0x0020, 0x1041}, imageOrientation{0x0020, 0x0037};
const QString Empty = QStringLiteral("EMPTY"), Decimal = QStringLiteral("$DECIMAL("),
              SequenceBegin = QStringLiteral("$SEQ_BEG"), SequenceEnd = QStringLiteral("$SEQ_END");

// Reads two hexadecimal halves: "0018,0015" gives {0x0018, 0x0015}. The size is tested too,
// because a short text such as "0018,1" would also parse as two numbers.
std::optional<TTagArray> readTagText(const QString& text) {
    bool group = false, element = false;
    const TTagArray tag{text.left(4).toInt(&group, 16), text.mid(5, 4).toInt(&element, 16)};
    return text.size() >= 9 && group && element ? std::optional(tag) : std::nullopt;
}

QString between(const QString& text, QChar from, QChar to) {
    const auto begin = text.indexOf(from), end = text.indexOf(to, begin);
    return begin < 0 || end < 0 ? QString() : text.mid(begin + 1, end - begin - 1);
}

// The side that the image names, else that of the frame, else that of the series. "U" is a part without
// sides.
QString sideOf(const TdcmHdrObj& image, int frame) {
    // Candidates are gathered in order of precedence and the first usable one wins. Items count
    // from 1 here, so the frame number picks its own per-frame item directly.
    QStringList sides{image.ReadTagValue(Tag::ImageLaterality)};
    for (const auto& [groups, number] :
         {std::pair(perFrameGroups, frame), std::pair(Tag::SharedFunctionalGroupsSequence, 1)})
        if (const TdcmHdrObj* group = image.GetSubSequenceItem(groups, number))
            if (const TdcmHdrObj* anatomy = group->GetSubSequenceItem(Tag::FrameAnatomySequence, 1))
                sides << anatomy->ReadTagValue(Tag::FrameLaterality);
    sides << image.ReadTagValue(Tag::Laterality);
    sides.removeIf([](const QString& side) { return side.isEmpty() || side == "U"; });
    return sides.value(0);
}

struct Number {
    double value = 0;
    bool decimal = false;  // written with a decimal point or an exponent
};
// `decimal` is judged by the text, not by the value: "5.0" counts as decimal though it equals 5,
// so callers can leave whole numbers as they are stored.
std::optional<Number> readNumber(const QString& text) {
    const std::optional<double> value = ReadNumber(text);
    if (!value) return std::nullopt;
    return Number{*value,
                  text.contains('.') || text.contains(',') || text.contains('e', Qt::CaseInsensitive)};
}

// Cuts without rounding: "2.345" with 2 digits gives "2.34", with 0 digits "2". An exponent would
// be cut like decimals, so callers pass decimal values through WithoutExponent first.
QString cutDecimals(const QString& number, int digits) {
    const auto point = number.indexOf('.');
    if (point < 0 || number.size() - point - 1 <= digits) return number;
    const QString cut = number.left(digits == 0 ? point : point + 1 + digits);
    // "-0.004" cut to two digits is "-0.00"; such a rest is written as "0", without its sign.
    return cut.toDouble() == 0 ? QStringLiteral("0") : cut;
}

// Goes by the element's value representation, so a text element that merely looks like a number,
// such as an ID "1.50", keeps its form.
bool isDecimalElement(const TdcmHdrObj& dataset, const QString& tag) {
    const auto names = readTagText(tag);
    const TdcmTag* element = names ? dataset.GetObject(*names).tag : nullptr;
    const QString vr = element ? element->VR() : QString();
    return vr == QLatin1String("DS") || vr == QLatin1String("FL") || vr == QLatin1String("FD");
}

// Fills in the text of one segment.
class Filling {
public:
    explicit Filling(const CornerTextSource& source) : m_source(source), m_base(source.header) {}

    QString Segment(const QString& text) {
        QString result;
        int tags = 0;
        for (qsizetype i = 0; i < text.size();) {
            const QStringView rest = QStringView(text).mid(i);
            // A begin mark without an end mark, or behind the sixth block, is copied as text.
            if (rest.startsWith(SequenceBegin) && m_blocks < maxBlocks && m_base) {
                const auto end = text.indexOf(SequenceEnd, i);
                if (end >= 0) {
                    ++m_blocks;
                    result += Block(text.mid(i + SequenceBegin.size(), end - i - SequenceBegin.size()));
                    i = end + SequenceEnd.size();
                    continue;
                }
            }
            // Outside blocks, values come from the image itself, even after a block has moved
            // m_base to an item.
            if (!Filled(m_source.header, text, i, tags, result)) result += text[i++];
        }
        return result;
    }

private:
    // Tries each kind of placeholder at `i`; the first that fits appends its text, moves `i`
    // behind itself and ends the chain. On false, `i` and `result` are unchanged and the caller
    // copies one character.
    bool Filled(const TdcmHdrObj* dataset, const QString& text, qsizetype& i, int& tags, QString& result) {
        return Placeholder(text, i, "{WINWIDTH}", m_source.windowWidth, m_width, result) ||
               Placeholder(text, i, "{WINCEN}", m_source.windowCenter, m_center, result) ||
               Placeholder(text, i, "{ZOOMFACTOR}", m_source.zoom, m_zoom, result) ||
               Tag(dataset, text, i, tags, result);
    }

    // The `used` flags belong to the Filling, so each placeholder is filled once in a segment,
    // blocks included; a second "{ZOOMFACTOR}" stays as written.
    static bool Placeholder(const QString& text, qsizetype& i, const char* name, double value, bool& used,
                            QString& result) {
        const QLatin1String mark(name);
        if (used || !QStringView(text).mid(i).startsWith(mark)) return false;
        used = true;
        result += ShownNumbers(GeneralNumber(value));
        i += mark.size();
        return true;
    }

    // Fills a text from an item of a sequence. `text` begins with "([gggg,eeee],n)", which names the item.
    QString Block(QString text) {
        const auto open = text.indexOf('('), close = text.indexOf(')', open);
        if (open < 0 || close < 0) return {};
        const QString selector = text.mid(open, close - open + 1);
        // The selector must go before filling, or its own "[gggg,eeee]" would be taken for an
        // element to show.
        text.remove(selector);
        const auto digit = selector.indexOf(QLatin1String("],"));
        const auto sequence = readTagText(between(selector, '[', ']'));
        if (!sequence || digit < 0) return {};
        // Templates count items from 0 and GetSubSequenceItem from 1, so a written 0 asks for item
        // 1. For the per-frame groups the written number is ignored.
        const int number =
            *sequence == perFrameGroups ? m_source.frame : selector.mid(digit + 2, 1).toInt() + 1;
        // The item found last is searched first, so successive blocks can step down into nested
        // sequences. When neither it nor the image has the item, the block is empty and the next
        // one starts from the image again.
        const TdcmHdrObj* item = m_base->GetSubSequenceItem(*sequence, number);
        if (!item) item = m_source.header->GetSubSequenceItem(*sequence, number);
        m_base = item ? item : m_source.header;
        if (!item) return {};

        QString result;
        int tags = 0;
        for (qsizetype i = 0; i < text.size();)
            if (!Filled(m_base, text, i, tags, result)) result += text[i++];
        return result;
    }

    // Replaces "[gggg,eeee]" at `i` by the element's value, with the decimals that a "$DECIMAL(n)" behind it
    // allows. False when nothing was replaced.
    bool Tag(const TdcmHdrObj* dataset, const QString& text, qsizetype& i, int& tags, QString& result) const {
        const auto end = text[i] == '[' ? text.indexOf(']', i) : -1;
        if (end < 0 || tags >= maxTags) return false;
        // "[EMPTY]" and elements without a value count as well. `i` moves on before the value is
        // known, so a missing element vanishes instead of showing its tag.
        ++tags;
        const QString tag = text.mid(i + 1, end - i - 1);
        i = end + 1;
        if (tag == Empty || !dataset) return true;
        QString value = GetTagText(tag, *dataset, m_source.frame);

        std::optional<int> digits;
        bool directive = false;
        // "$DECIMAL(2)" sets two digits; "$DECIMAL()" sets no limit but still asks for a number
        // without exponent. With other content, or without ")", `i` stays and the directive is
        // copied as text.
        if (QStringView(text).mid(i).startsWith(Decimal)) {
            const auto close = text.indexOf(')', i);
            const QString count =
                close < 0 ? QStringLiteral("?") : text.mid(i + Decimal.size(), close - i - Decimal.size());
            bool ok = false;
            const int number = count.toInt(&ok);
            directive = count.isEmpty() || (ok && number >= 0);
            if (directive) i = close + 1;
            if (ok && number >= 0) digits = number;
        }
        const auto number = readNumber(value);
        // A stored "1.25e1" with "$DECIMAL(0)" becomes "12.5" and then "12"; a whole number passes
        // unchanged.
        const bool isDecimal = number && number->decimal && (directive || isDecimalElement(*dataset, tag));
        if (isDecimal) value = WithoutExponent(number->value);
        if (number && digits) value = cutDecimals(value, *digits);
        result += isDecimal ? ShownNumbers(value) : value;
        return true;
    }

    const CornerTextSource& m_source;
    const TdcmHdrObj* m_base;  // the item or image in which the next block looks first
    int m_blocks = 0;
    bool m_width = false, m_center = false, m_zoom = false;  ///< placeholders that are filled in already
};

// A condition of unknown kind or without "[" counts as met, so it does not hide its segment. An
// empty value fails both known kinds.
bool holds(const QString& condition, const CornerTextSource& source) {
    const bool exists = condition.contains(QLatin1String("TAGEXISTS"));
    const bool contains = condition.contains(QLatin1String("TAGCONTAINS"));
    if (!(exists || contains) || !condition.contains('[') || !source.header) return true;
    const QString value = GetTagText(between(condition, '[', ']'), *source.header, source.frame);
    if (value.isEmpty()) return false;
    return !contains || value.contains(condition.section(']', 1), Qt::CaseInsensitive);
}

}  // namespace

CornerTextTemplate::CornerTextTemplate(const QString& text) : m_keeps(text == QLatin1String("[EMPTY]")) {
    if (m_keeps) return;
    m_window = text.contains(QLatin1String("{WINWIDTH}")) || text.contains(QLatin1String("{WINCEN}"));
    // The body part is shown with its side. Scripts of earlier versions name the side once more.
    QStringList parts = QString(text).replace("[0018,0015] [0020,0062]", "[0018,0015]").split(';');
    // A closing ";" does not begin another segment: "a;b;" gives two. An empty third one would
    // pass without conditions and blank the caption.
    if (parts.last().isEmpty()) parts.removeLast();
    for (const QString& part : parts) m_segments.push_back(Parse(part));
}

CornerTextTemplate::Segment CornerTextTemplate::Parse(QString text) {
    Segment segment;
    const QString bold = QStringLiteral("$BOLD"), trim = QStringLiteral("$AUTOTRIM"),
                  test = QStringLiteral("$IF");
    // The marks for the look are read first, since the loop below drops what stands before a
    // condition.
    segment.bold = text.contains(bold);
    text.remove(bold);
    if (const auto place = text.indexOf(trim); place >= 0) {
        segment.trim = true;
        text.remove(place, trim.size());
    }
    // "$IF(TAGEXISTS[0010,0010])Name" leaves the condition "TAGEXISTS[0010,0010]" and the text
    // "Name". Each round removes at least the "$IF", so the loop also ends when brackets are
    // missing.
    for (auto place = text.indexOf(test); place >= 0; place = text.indexOf(test)) {
        text = text.mid(place + test.size());
        const auto open = text.indexOf('('), close = text.indexOf(')', open);
        if (open < 0 || close < 0) continue;
        segment.conditions << text.mid(open + 1, close - open - 1);
        text = text.mid(close + 1);
    }
    segment.text = text;
    return segment;
}

// A later segment replaces the text of earlier ones, so general texts go first and special cases
// behind them. Bold and trim are those of the last segment, whether its conditions hold or not.
CornerText CornerTextTemplate::Fill(const CornerTextSource& source) const {
    CornerText caption;
    for (const Segment& segment : m_segments) {
        caption.bold = segment.bold;
        caption.trim = segment.trim;
        const auto isMet = [&source](const QString& condition) { return holds(condition, source); };
        if (source.header && std::all_of(segment.conditions.cbegin(), segment.conditions.cend(), isMet))
            caption.text = Filling(source).Segment(segment.text);
    }
    return caption;
}

QString GetTagText(const QString& text, const TdcmHdrObj& dataset, int frame) {
    const auto tag = readTagText(text);
    if (!tag) return {};
    // Frame 5 gives "5"; frame 1 falls through to the stored number, so files with a single frame
    // keep theirs.
    if (*tag == instanceNumber && frame > 1) return QString::number(frame);
    if (*tag == Tag::ImageLaterality || *tag == Tag::Laterality) return sideOf(dataset, frame);
    QString value = dataset.ReadTagValue(*tag);
    while (value.endsWith('\\')) value.chop(1);  // removes the separators of empty values
    if (*tag == Tag::BodyPartExamined) return (value + ' ' + sideOf(dataset, frame)).trimmed();
    if (*tag == sliceLocation && value.isEmpty() && dataset.TagExists(imageOrientation))
        if (const FrameTable frames = dataset.Frames(); frames && !frames->empty())
            return frames->front().sliceLocation;
    const TdcmTag* element = dataset.GetObject(*tag).tag;
    const QString vr = element ? element->VR() : QString();
    if (vr == QLatin1String("PN")) return ShownName(value);
    if (vr == QLatin1String("DA")) return FormatDicomDate(value);
    if (vr == QLatin1String("TM")) return FormatDicomTime(value, QStringLiteral("HH:mm:ss"));
    return value;
}

// "2.5004" is cut to "2.500", and the second conversion drops the zeros left at the end: "2.5".
// Whole numbers and other texts come back as they were.
QString FormatDecimalText(const QString& text) {
    const auto number = readNumber(text);
    if (!number || !number->decimal) return text;
    return WithoutExponent(cutDecimals(WithoutExponent(number->value), 3).toDouble());
}

// Fifteen digits hide the noise of binary fractions: 0.1 + 0.2 gives "0.3".
QString GeneralNumber(double value) {
    return QString::number(value, 'g', 15);
}

QString WithoutExponent(double value) {
    constexpr double tooLong = 1e15;
    // Adding 0.0 turns a negative zero into a plain one, so "-0" does not appear. From 1e15 on the
    // general form is used, which may have an exponent.
    return std::abs(value) < tooLong ? QString::number(value + 0.0, 'f', QLocale::FloatingPointShortest)
                                     : GeneralNumber(value);
}
