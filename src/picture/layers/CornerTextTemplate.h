#pragma once

#include <QStringList>
#include <vector>

class TdcmHdrObj;

/// A caption that a template gives.
struct CornerText {
    QString text;
    bool bold = false;
    bool trim = false;  ///< cut to what fits beside the picture
};

/// What a template is filled from.
struct CornerTextSource {
    const TdcmHdrObj* header = nullptr;
    int frame = 1;
    double windowWidth = 0, windowCenter = 0, zoom = 1;
};

/// The template of one corner text, parsed once. It is a list of segments that end with ";"; the last one
/// that is shown gives the caption. A segment holds fixed text and
///
///   [gggg,eeee]                       the value of an element; [EMPTY] nothing
///   $DECIMAL(n)                       right behind a value: at most n decimals, the rest is cut off
///   $IF(TAGEXISTS[gggg,eeee])         shows the segment only when the element has a value
///   $IF(TAGCONTAINS[gggg,eeee]text)   ... when its value holds the text, in any case;
///                                     of several conditions all must hold
///   $SEQ_BEG([gggg,eeee],n)...$SEQ_END  elements of item n of a sequence, counted from 0; the next such
///                                     block looks in that item, and in the image when that has none. Of the
///                                     per-frame groups it is the item of the shown frame
///   {WINWIDTH} {WINCEN} {ZOOMFACTOR}  what the view shows
///   $BOLD $AUTOTRIM                   how the text looks
///
/// At most six elements and six blocks are filled in; further ones stay as written. What a value contains is
/// never taken for a part of the template.
class CornerTextTemplate {
public:
    explicit CornerTextTemplate(const QString& text = QStringLiteral("[EMPTY]"));

    /// Whether the template is "[EMPTY]", which leaves the caption as it was before.
    bool KeepsCaption() const { return m_keeps; }
    /// Whether the text shows the picture's window.
    bool ShowsWindow() const { return m_window; }
    CornerText Fill(const CornerTextSource& source) const;

private:
    struct Segment {
        QStringList conditions;  ///< the segment is shown when all of them hold
        QString text;
        bool bold = false, trim = false;
    };
    static Segment Parse(QString text);

    std::vector<Segment> m_segments;
    bool m_keeps = false, m_window = false;
};

/// The value of an element as corner texts show it: names, dates and times for people, the frame in place of
/// the image number in a file of several frames, and a slice's location also where only its position is
/// stored. Image, frame and series can each name a side: "0020,0062" gives the first of these, and so does
/// "0020,0060"; "U" (no sides) counts as none. The body part has its side behind it. The tag is written
/// "gggg,eeee"; anything else gives nothing.
QString GetTagText(const QString& tag, const TdcmHdrObj& dataset, int frame);
/// A decimal text without exponent and with at most three digits after the point; further digits are cut off.
QString FormatDecimalText(const QString& text);
/// The number in its shortest form, with up to 15 digits.
QString GeneralNumber(double value);
/// The number as people write it: "0.00003", not "3e-05".
QString WithoutExponent(double value);
