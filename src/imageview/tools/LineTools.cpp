// Tools that measure along lines, and the annotation with its arrow.

#include <QPointer>

#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "imageview/tools/AnnotationQuery.h"
#include "imageview/tools/ToolGesture.h"
#include "picture/measuring/MeasurementValues.h"

namespace {

constexpr int norbergTool = 22;

struct DrawnLine {
    QPoint from, to;
};

// One line or two, each a drag.
class LinesTool : public Tool {
public:
    explicit LinesTool(int kind) : m_kind(kind), m_wanted(kind == Measurement::Distance ? 1 : 2) {}

    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture) return false;
        m_pressed = event.screen;
        const QPoint start = ToolGesture::ImagePoint(view, event);
        // The second arm of an interior angle begins at the vertex, wherever the press was.
        const bool fromVertex = m_kind == Measurement::InteriorAngle && m_lines.size() == 1;
        m_lines += DrawnLine{fromVertex ? m_lines.first().to : start, start};
        m_drawing = true;
        view.update();
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_lines.last().to = ToolGesture::ImagePoint(view, event);
        view.update();
    }

    void release(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_drawing = false;
        m_lines.last().to = ToolGesture::ImagePoint(view, event);
        const bool clickIsEnough =
            view.FPointToLineMode && m_kind == Measurement::Perpendicular && m_lines.size() == 2;
        if (!ToolGesture::IsDrag(m_pressed, event.screen) && !clickIsEnough) {
            m_lines.removeLast();
            view.update();
            return;
        }
        if (m_lines.size() < m_wanted) return;
        const QList<MeasurementEntry> entries = Entries(view);
        const DrawnLine first = m_lines.first();
        m_lines.clear();
        if (m_kind == Measurement::Distance && view.Marking().IsCalibrating()) {
            QPointer<TdView> guard(&view);
            view.Marking().AskForLength(first.from, first.to);
            if (guard) ToolGesture::Finish(view);
            return;
        }
        ToolGesture::Finish(view, entries);
    }

    void cancel(TdView& view) override {
        m_lines.clear();
        m_drawing = false;
        view.update();
    }

    bool isBusy() const override { return !m_lines.isEmpty(); }

    void paint(QPainter& painter, const TdView& view) const override {
        if (m_lines.size() == m_wanted) {
            for (const MeasurementEntry& entry : Entries(view)) ToolGesture::Preview(painter, view, entry);
        } else {
            for (const DrawnLine& line : m_lines) ToolGesture::PreviewLine(painter, view, line.from, line.to);
        }
    }

private:
    QList<MeasurementEntry> Entries(const TdView& view) const {
        const MeasurementScale scale = view.Marking().Scale();
        MeasurementEntry entry = ToolGesture::NewEntry(view, m_kind);
        const DrawnLine a = m_lines[0], b = m_lines.value(1);
        const QPoint none;
        switch (m_kind) {
            case Measurement::Distance:
                entry.points = {a.from, a.to};
                break;
            case Measurement::CobbAngle:
                entry.points = {a.from, a.to, b.from, b.to, none, none, none, none, none, none};
                break;
            case Measurement::Ratio:
                entry.points = {a.from, a.to, b.to, b.from};
                break;
            case Measurement::InteriorAngle:
                entry.points = {a.from, a.to, b.to, none, none};
                break;
            case Measurement::Perpendicular:
                entry.pointToLine = view.FPointToLineMode;
                entry.points = entry.pointToLine ? QList<QPoint>{a.from, a.to, none, b.to, none}
                                                 : QList<QPoint>{a.from, a.to, b.to, b.from, none};
                break;
            case norbergTool:
                return MakeNorbergAngle(entry, {a.from, a.to}, {b.from, b.to}, scale);
            default:
                entry.points = {a.from, a.to, b.to, b.from, none};
                break;
        }
        return {Completed(entry, scale)};
    }

    const int m_kind, m_wanted;
    QList<DrawnLine> m_lines;  // the last one follows the mouse while it is drawn
    QPoint m_pressed;
    bool m_drawing = false;
};

// From the text to the thing meant; a click alone gives a text without arrow.
class AnnotationTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture) return false;
        m_pressed = event.screen;
        m_line.from = m_line.to = ToolGesture::ImagePoint(view, event);
        m_drawing = true;
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_line.to = ToolGesture::ImagePoint(view, event);
        view.update();
    }

    void release(TdView& view, const ToolEvent& event) override {
        if (!m_drawing) return;
        m_drawing = false;
        MeasurementEntry entry = ToolGesture::NewEntry(view, Measurement::Annotation);
        const QPoint head =
            ToolGesture::IsDrag(m_pressed, event.screen) ? ToolGesture::ImagePoint(view, event) : m_line.from;
        entry.points = {m_line.from, head};

        const QPointer<TdView> guard(&view);
        TAnnotationQueryForm form(view.window());
        const bool accepted = form.ShowModal() == QDialog::Accepted;
        entry.text = form.Text();
        if (!guard) return;
        // The image may have changed behind the dialog: the entry names the one that was pointed at.
        if (accepted && !entry.text.isEmpty())
            ToolGesture::Finish(view, {entry});
        else
            ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        m_drawing = false;
        view.update();
    }

    void paint(QPainter& painter, const TdView& view) const override {
        if (m_drawing) ToolGesture::PreviewLine(painter, view, m_line.from, m_line.to);
    }

private:
    DrawnLine m_line;
    QPoint m_pressed;
    bool m_drawing = false;
};

}  // namespace

std::unique_ptr<Tool> MakeLinesTool(int kind) {
    return std::make_unique<LinesTool>(kind);
}
std::unique_ptr<Tool> MakeAnnotationTool() {
    return std::make_unique<AnnotationTool>();
}
