/*
 * Writes everything around and over the picture that is text, and the ruler. TextLayer keeps the
 * corner texts between paints and hands them to a TextPainter, which lives for one paint only.
 * That one first shares out the lines of the view, then paints from top and bottom towards the
 * middle, where notes, the left letter and the pointed pixel take what is left. The line counts
 * are shared by nearly all its steps, so the order in Paint() matters. PaintCalibrationNote uses
 * the same painter for its notes alone.
 */
#include <QFontMetrics>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "picture/MouseTool.h"
#include "picture/ViewMarks.h"
#include "picture/layers/CornerTexts.h"
#include "picture/layers/MarkLayers.h"
#include "picture/layers/OverlayTexts.h"
#include "picture/layers/Ruler.h"
#include "picture/layers/TextLine.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/RegionStatistics.h"
#include "ui/Colors.h"
#include "ui/language/Language.h"

namespace {

constexpr int margin = 8, selectBoxSize = 15, chainWidth = 16;
const QColor RulerColor(238, 127, 0);

QString text(const char* key, const char* english) {
    return TNyLocalize::Localize(key, english);
}

QStringList measuredSize(const char* key, const char* source) {
    return {text("MeasuredSize", "Measured size"), text(key, source)};
}

// Says where lengths come from, while one is shown or the print is in real size.
QStringList calibrationNote(const ViewState& state) {
    const ViewMarks marks = state.marks ? *state.marks : ViewMarks();
    // Only entries of a kind that is a length ask for the note; angles, for example, do not depend
    // on a calibration.
    const bool measured = std::any_of(marks.entries.begin(), marks.entries.end(),
                                      [](const auto& mark) { return KindOf(mark.entry).facts.isLength; });
    if (!measured && !state.realSize) return {};
    // A calibration by hand comes before anything that the file says about its spacing.
    if (CalibrationOf(marks)) return measuredSize("MeasuredByHand", "is calibrated by hand");
    // With ultrasound regions the general pixel spacing is not named as the source.
    if (!state.data.PixelSpacingPresent || state.data.HasUSRegion) return {};
    const QString& source = state.data.PixelSpacing.Identifier;
    if (source == QLatin1String("PixelSpacing")) return measuredSize("MeasuredCalibrated", "is calibrated");
    if (source == QLatin1String("ImagerPixelSpacing"))
        return measuredSize("MeasuredAtDetector", "is at detector");
    // Any other source gets no note, rather than a claim that may not fit.
    return {};
}

// Says in what the picture differs from the one that the device has made.
QStringList changeNotes(const ViewState& state) {
    QStringList notes;
    if (state.data.LossyCompression) notes += text("LossyCompression", "Lossy Compression!");
    // The pointers are compared, not the pixels: a picture that has been replaced counts as
    // filtered.
    if (state.picture != state.image->picture) notes += text("Filtered", "Filtered");
    const PixelFramePtr& frame = state.image->frame;
    // The note needs at least one set pixel, so a plane that is present but blank is not reported
    // as hidden.
    if (!state.showOverlay && frame && frame->overlay.contains(char(255)))
        notes += {text("DeviceMarks", "Marks of the device"), text("DeviceMarksHidden", "are hidden")};
    return notes;
}

// Lays out and paints the texts of one picture.
class TextPainter {
public:
    // Sizes are fixed here once for the whole paint. With a ratio of 2, m_edge is 16 and m_inset
    // 8. A line is at least 6 pixels higher than the size in points, even if the font needs less.
    TextPainter(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
                const CornerTexts& texts)
        : m_painter(painter),
          m_state(state),
          m_geometry(geometry),
          m_texts(texts),
          m_width(geometry.clientSize().width()),
          m_height(geometry.clientSize().height()),
          m_ratio(painter.device()->devicePixelRatioF()),
          m_edge(qRound(margin * m_ratio)),
          m_inset(m_edge - margin),
          m_size(GetOverlayFontSize(state.textStyle, geometry.clientSize(), m_ratio)),
          m_font(OverlayFont(m_size)) {
        painter.setFont(m_font);
        m_lineHeight = std::max(m_size + 6, painter.fontMetrics().height());
    }

    void Paint() {
        const bool shown = m_state.showTexts && !m_state.cineTexts;
        // The calibration note is added even when texts are switched off, since it belongs to the
        // measured values. The change notes follow the corner texts.
        QStringList notes = calibrationNote(m_state);
        if (shown) notes += changeNotes(m_state);
        // Must come before the lines are painted, and after the notes are known, as they take room
        // from the corners. With texts off, the counts stay 0.
        if (m_state.showTexts) CountLines(int(notes.size()));
        TopLines(shown);
        BottomLines(shown);
        // Needs m_topLines and m_middleLines as TopLines() leaves them, because that may still
        // raise the first and sets the second.
        const int below = Notes(notes);
        const QString left = m_geometry.edgeLetters(m_state.data.PatientOrient).first;
        // The letter stands just below the middle, or below the notes if they reach further down,
        // but never lower than the last line of the view.
        const int y = std::max(below, m_height / 2 + m_lineHeight / 2 + 6);
        const QPoint at(m_edge, std::min(y, m_height - m_edge - m_lineHeight));
        Text(at, left, Qt::white);
        if (shown) PointedPixel(at + QPoint(WidthOf(left + ' '), m_lineHeight));
        Ruler();
    }

    // Paints notes above the left letter or as high at the right edge, in a low picture below the lines at
    // the top. Returns where they end.
    int Notes(const QStringList& notes, bool atRight = false) {
        // In a view of 600 pixels with lines of 20, an edge of 8, four lines at the top and two
        // notes, this is the larger of 88 and 244. The notes then end at 284, and the left letter
        // follows at 316.
        int y = std::max(m_edge + std::max(m_topLines, m_middleLines) * m_lineHeight,
                         m_height / 2 - m_lineHeight / 2 - 6 - int(notes.size()) * m_lineHeight);
        for (const QString& note : notes) {
            if (y + 2 * m_lineHeight > m_height - m_edge) break;  // the last line is that of the left letter
            Text({atRight ? m_width - m_edge - WidthOf(note) : m_edge, y}, note, Color());
            y += m_lineHeight;
        }
        return y;
    }

private:
    QColor Color() const { return ToQColor(m_state.textStyle.color); }

    void Text(QPoint at, const QString& text, const QColor& color, bool bold = false) {
        if (text.isEmpty()) return;
        // Bold is set on a copy. The plain font is put back at the end, because other steps rely
        // on finding it in the painter.
        QFont own = m_font;
        own.setBold(bold);
        m_painter.setFont(own);
        const QRect place(at, m_painter.fontMetrics().size(Qt::TextSingleLine, text));
        if (m_state.textStyle.solidBackground) m_painter.fillRect(place, Qt::black);
        DrawOutlinedText(m_painter, at, text, color);
        m_painter.setFont(m_font);
    }

    // Must measure with the same weight as Text() paints, or right-aligned texts would miss the
    // edge.
    int WidthOf(const QString& text, bool bold = false) const {
        QFont own = m_font;
        own.setBold(bold);
        return QFontMetrics(own).size(Qt::TextSingleLine, text).width();
    }

    // --- lines at the top and the bottom

    // In a low view the lines nearest to the middle fall away; the first one, with the patient's name, stays.
    void CountLines(int notes) {
        const int between = notes + 3;  // 3: the left letter, and value and place of the pointed pixel
        // Nobody can take texts away from a printed picture: there they cover a fifth of it at most.
        const int most = m_state.printPreview ? std::clamp(m_height / (5 * m_lineHeight), 1, 8) : 8;
        const int lines = std::clamp((m_height - 2 * m_edge) / m_lineHeight - between, 1, most);
        // An odd count favours the top: 5 lines become 3 above and 2 below, and a single one goes
        // to the top.
        m_topLines = (lines + 1) / 2;
        m_bottomLines = lines / 2;
    }

    void TopLines(bool shown) {
        // Five, because the study date can add one to the four lines at the top.
        QList<TextLine> lines(5);
        int next = 0;  // the line for the letter of the upper edge
        if (m_state.cineTexts && m_state.showTexts) {
            const QStringList texts = MakeCineTexts(m_state);
            m_topLines = std::min(int(texts.size()), m_topLines + m_bottomLines);  // none is at the bottom
            for (int line = 0; line < m_topLines; ++line) lines[line].left.text = texts[line];
        } else if (shown) {
            QList<int> right{CornerTexts::RightTop1, CornerTexts::RightTop2, CornerTexts::RightTop3,
                             CornerTexts::RightTop4};
            if (!m_texts.Text(CornerTexts::StudyDate).isEmpty()) {
                // The date becomes the third line at the right and pushes the others down. With
                // four lines a fifth is opened for the last one; with three, the date is the last
                // that is shown.
                right.insert(2, CornerTexts::StudyDate);
                if (m_topLines == 4) ++m_topLines;
            }
            for (int line = 0; line < m_topLines; ++line) {
                // The left corner has only four labels, so a fifth line stays empty there.
                if (line < 4) lines[line].left = Corner(CornerTexts::LeftTop1 + line);
                lines[line].right = Corner(right[line]);
            }
            lines[0].middle = Corner(CornerTexts::MiddleTop);
            // The letter of the upper edge moves down a line when the first already has a text in
            // the middle.
            if (!lines[0].middle.text.isEmpty()) next = 1;
        }
        lines[0].keepsLeft = true;
        const QString above = m_geometry.edgeLetters(m_state.data.PatientOrient).second;
        if (!above.isEmpty()) {
            lines[next].middle = {above};
            // Advances so that the warning gets the line below the letter. Without a letter, the
            // warning takes the line itself.
            lines[next++].keepsMiddle = true;
        }
        const bool warns =
            m_state.patientMix.ShowWarning && m_state.patientMix.PatientDiffers && !m_state.printPreview;
        if (warns) {
            lines[next].middle = {m_state.patientMix.Caption, true};
            lines[next].keepsMiddle = true;
        }
        // Notes() starts below these lines too, even if the corners have fewer.
        m_middleLines = next + int(warns);
        // Width that the first line leaves free for the box and the chain: 15 + 18 = 33 pixels
        // with both, or 66 at a ratio of 2.
        const int marks =
            qRound(((m_state.selectBox ? selectBoxSize : 0) + (m_state.synchronized ? chainWidth + 2 : 0)) *
                   m_ratio);
        const QColor color = m_state.cineTexts ? Qt::white : Color();
        // Goes through all five lines and not just m_topLines, since a letter or warning may stand
        // where the corners are empty.
        for (int line = 0; line < lines.size(); ++line)
            Line(m_edge + line * m_lineHeight,
                 Fitted(lines[line], m_font, m_width - 2 * m_inset, line == 0 ? marks : 0), color,
                 warns && line == next     ? Qt::red
                 : lines[line].keepsMiddle ? QColor(Qt::white)
                                           : color);
    }

    void BottomLines(bool shown) {
        for (int line = 0; line < 4; ++line) {
            const int left = CornerTexts::LeftBottom1 + line, right = CornerTexts::RightBottom1 + line;
            TextLine texts;
            if (shown && line < m_bottomLines) {
                texts = {Corner(left), {}, Corner(right)};
                if (line == 0) texts.middle = Corner(CornerTexts::MiddleBottom);
                if (line == 1) texts.middle = Corner(CornerTexts::MiddleDiagnosis);
            } else if (!m_state.showTexts && !m_state.cineTexts && m_state.tool == MouseTool::Window) {
                if (left == m_texts.windowLabel) texts.left = Corner(left);
                if (right == m_texts.windowLabel) texts.right = Corner(right);
            }
            Line(m_height - (line + 1) * m_lineHeight - m_edge, Fitted(texts, m_font, m_width - 2 * m_inset),
                 Color(), Color());
        }
    }

    // The positions in a TextLine refer to a width already reduced by m_inset on both sides, so it
    // is added back here.
    void Line(int y, const TextLine& line, const QColor& sides, const QColor& middle) {
        Text({m_inset + line.left.x, y}, line.left.text, sides, line.left.bold);
        Text({m_inset + line.middle.x, y}, line.middle.text, middle, line.middle.bold);
        Text({m_inset + line.right.x, y}, line.right.text, sides, line.right.bold);
    }

    // The text of a label, cut to the free margin beside the picture if it is to be trimmed.
    TextLine::Part Corner(int label) const {
        const CornerText& caption = m_texts.labels[size_t(label)];
        if (!caption.trim || caption.text.isEmpty()) return {caption.text, caption.bold};
        // In a view of 1000 pixels, a picture 800 wide leaves 100 at each side. If 20 letters take
        // 200 pixels, the average letter has 10, and 10 letters are kept. A picture wider than the
        // view gives a negative margin, and no letter remains.
        const double margin = std::nearbyint((m_width - m_geometry.pictureRect().width()) / 2.0);
        const double letter = double(WidthOf(caption.text, caption.bold)) / double(caption.text.size());
        const int letters =
            letter > 0 ? std::max(0, int(std::nearbyint(margin / letter))) : int(caption.text.size());
        return {caption.text.left(letters), caption.bold};
    }

    // --- beside the picture

    // The value and the place of the pixel under the pointer. In a low picture the place is beside the left
    // letter, which ends at `letterEnd`.
    void PointedPixel(QPoint letterEnd) {
        const QPoint pixel(m_state.data.ScrPosX, m_state.data.ScrPosY);
        const PixelFramePtr& frame = m_state.image->frame;
        if (m_state.printPreview || pixel.x() < 0 || pixel.y() < 0 || !frame || !m_state.data.HasGreyValues())
            return;
        // Must precede the access to the frame: the position may lie beyond this image.
        if (pixel.x() >= frame->columns || pixel.y() >= frame->rows) return;
        const int y = m_height - (m_bottomLines + 1) * m_lineHeight - m_edge;
        // The place has the line above the bottom texts. If that line would start before the left
        // letter ends, only x changes, so that the two stand side by side.
        Text({y < letterEnd.y() ? letterEnd.x() : m_edge, y},
             QStringLiteral("X/Y: %1/%2").arg(pixel.x()).arg(pixel.y()), Color());
        const double value = ModalityValue(*frame, m_state.image->info, frame->value(pixel.x(), pixel.y()));
        Text({m_edge, m_height / 2 - m_lineHeight / 2}, ShownNumbers(ValueText(value, *m_state.image)),
             Color());
    }

    // --- ruler

    void Ruler() {
        const PixelUnit unit = MeasurementScale(m_state).For({});
        if (!m_state.showRuler || m_state.data.HasUSRegion || unit.name != QLatin1String("mm")) return;
        // How tall a millimetre of the image is on the screen.
        const bool upright = std::fmod(m_geometry.degrees(), 180) == 90;
        const QPointF step = upright ? QPointF(1 / unit.x, 0) : QPointF(0, 1 / unit.y);
        const QPointF screen = m_geometry.screenFromImage(step) - m_geometry.screenFromImage({0, 0});
        // The ruler has the room between the lines at the right, with its caption below.
        const int lines = std::max(m_topLines, m_bottomLines + 1),
                  room = m_height - 2 * (m_edge + lines * m_lineHeight + 5);
        // For() fills at most half the height it is given; twice the room therefore means the room
        // itself. A view of 300 with a room of 74 passes 148, so the ruler gets 74 pixels at most.
        // A negative room yields no ruler.
        const auto ruler = TRuler::For(std::hypot(screen.x(), screen.y()), std::min(m_height, 2 * room));
        if (!ruler) return;

        const int across = std::max(6, m_width / 30), right = m_width - qRound(10 * m_ratio);
        const double top = (m_height - ruler->pixels) / 2;
        m_painter.setRenderHint(QPainter::Antialiasing, false);
        m_painter.setPen(QPen(RulerColor, m_ratio));
        m_painter.drawLine(QPointF(right, top), QPointF(right, top + ruler->pixels));
        for (int i = 0; i <= ruler->Marks(); ++i) {
            const double y = top + ruler->pixels * i / ruler->Marks();
            // The ends and the middle get long strokes. With 5 or 1 parts no stroke is in the
            // middle, and only the ends are long.
            const bool longer = i == 0 || 2 * i == ruler->Marks() || i == ruler->Marks();
            m_painter.drawLine(QPointF(right - (longer ? across : across / 2), y), QPointF(right, y));
        }
        const QString caption = ruler->Caption();
        Text({m_width - WidthOf(caption) - m_edge, int(top + ruler->pixels) + 5}, caption, RulerColor);
    }

    // Members are initialized in the order of their declaration, and some are computed from
    // earlier ones: m_edge from m_ratio, m_inset from m_edge, m_font from m_size. Keep that order.
    // The references must outlive the painter.
    QPainter& m_painter;
    const ViewState& m_state;
    const ViewGeometry& m_geometry;
    const CornerTexts& m_texts;
    const int m_width, m_height;
    const double m_ratio;               // painted pixels for each pixel of the desktop
    const int m_edge, m_inset, m_size;  // m_inset: pixels by which m_edge exceeds 8
    const QFont m_font;
    int m_lineHeight;
    int m_topLines = 0, m_bottomLines = 0;  // lines of text in each corner
    int m_middleLines = 0;                  // lines at the top that have a letter or warning in the middle
};

class TextLayer : public Layer {
public:
    TextLayer() : Layer(ViewLayer::Texts) {}

    void paint(QPainter& painter, const ViewState& state, const ViewGeometry& geometry,
               const QRect&) override {
        if (!state.image || !state.picture) return;
        // Texts are only made again when image, template, language, window or zoom has changed.
        const Key now{state.image,      state.texts,       LanguageFile(),
                      state.grey.width, state.grey.center, geometry.zoom()};
        // The first paint always gets here: the key starts without an image, and paint() has
        // already returned if the state has none.
        if (now != m_key) {
            // Zoom in whole percents.
            m_texts = MakeCornerTexts(state, std::nearbyint(geometry.zoom() * 100) / 100);
            m_key = now;
        }
        TextPainter(painter, state, geometry, m_texts).Paint();
    }

private:
    // Holding the shared objects and not just their addresses keeps a new one from being mistaken
    // for an old one at the same address. What changes more often, such as the pointed pixel, is
    // read from the state at painting and needs no entry.
    struct Key {
        LoadedImagePtr image;
        std::shared_ptr<const TdcmOverlayArray> templates;
        std::shared_ptr<const IniFile> language;
        double width = 0, center = 0, zoom = 0;
        bool operator==(const Key&) const = default;
    };
    Key m_key;
    CornerTexts m_texts;
};

}  // namespace

std::optional<TRuler> TRuler::For(double pixelsPerMillimetre, int viewHeight) {
    // Tried from the longest down, so the first that fits is the largest. At 3 pixels per
    // millimetre and a height of 500, 100 mm would need 300 of the 250 allowed; 50 mm with 150 is
    // taken. A scale of 0 would let any length fit, hence the second condition.
    for (int length : {100, 50, 20, 10, 5, 2, 1})
        if (length * pixelsPerMillimetre <= viewHeight / 2.0 && pixelsPerMillimetre > 0)
            return TRuler{length, length * pixelsPerMillimetre};
    return std::nullopt;
}

QString TRuler::Caption() const {
    // Division without remainder: the lengths from 10 mm on are all whole centimetres.
    return millimetres >= 10 ? QStringLiteral("%1 cm").arg(millimetres / 10)
                             : QStringLiteral("%1 mm").arg(millimetres);
}

std::unique_ptr<Layer> MakeTextLayer() {
    return std::make_unique<TextLayer>();
}

void PaintCalibrationNote(QPainter& painter, const ViewState& state, const ViewGeometry& geometry) {
    const QStringList note = calibrationNote(state);
    // The empty corner texts live until the end of this statement, which is as long as the painter
    // refers to them. No lines have been counted, so the note may start as high as the edge in a
    // low view.
    if (!note.isEmpty()) TextPainter(painter, state, geometry, CornerTexts()).Notes(note, true);
}
