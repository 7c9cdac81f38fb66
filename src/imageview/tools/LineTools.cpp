// Tools that measure along lines, and the annotation with its arrow.

#include <QPointer>

#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "imageview/tools/AnnotationQuery.h"
#include "imageview/tools/ToolGesture.h"
#include "picture/measuring/Kind.h"

namespace {

struct DrawnLine {
    QPointF from, to;
};

// Measures with one line or two, each drawn by a drag.
class LinesTool : public Tool {
public:
    explicit LinesTool(int number)
        : m_number(number), m_wanted(KindOfTool(number)->facts.gesture == Gesture::OneLine ? 1 : 2) {}

    bool press(TdView& view, const ToolEvent& event) override {
        if (!event.inPicture) return false;
        m_pressed = event.screen;
        const QPointF start = ToolGesture::ImagePoint(view, event);
        // The second arm begins at the vertex, wherever the press was.
        const bool fromVertex = GestureOn(view) == Gesture::TwoArms && m_lines.size() == 1;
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
        const bool clickIsEnough = GestureOn(view) == Gesture::LineAndPoint && m_lines.size() == 2;
        if (!ToolGesture::IsDrag(m_pressed, event.screen) && !clickIsEnough) {
            m_lines.removeLast();
            view.update();
            return;
        }
        if (m_lines.size() < m_wanted) return;
        if (m_wanted == 1 && view.Marking().IsCalibrating()) {
            Calibrate(view);
            return;
        }
        const QList<MeasurementEntry> entries = Entries(view);
        m_lines.clear();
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
    Gesture GestureOn(const TdView& view) const { return ToolGesture::KindOn(view, m_number).facts.gesture; }

    QList<MeasurementEntry> Entries(const TdView& view) const {
        const MeasurementKind& kind = ToolGesture::KindOn(view, m_number);
        const DrawnLine a = m_lines[0], b = m_lines.value(1);
        QList<QPointF> drawn{a.from, a.to};
        if (m_wanted == 2) drawn += b.to;
        if (kind.facts.gesture == Gesture::TwoLines) drawn += b.from;
        return ToolGesture::Made(view, kind, drawn);
    }

    // Asks for the true length of the line, which stays on the view meanwhile.
    void Calibrate(TdView& view) {
        const DrawnLine line = m_lines.first();
        const QPointer<TdView> guard(&view);
        const std::weak_ptr<void> alive = m_alive;
        const double length = view.Marking().AskForLength();
        if (!guard) return;
        if (!alive.expired()) m_lines.clear();
        view.Marking().CalibrateFromLength(length, line.from, line.to);
        emit view.OnCalibEnd(&view);
        if (guard) ToolGesture::Finish(view);
    }

    const int m_number, m_wanted;
    QList<DrawnLine> m_lines;  // the last line follows the mouse while it is drawn
    QPoint m_pressed;
    bool m_drawing = false;
    // Expires with the tool, which a dialog can outlive.
    const std::shared_ptr<void> m_alive = std::make_shared<char>();
};

// Adds a text with an arrow. The drag begins at the text and ends at the arrow's head. After a click there is
// no arrow.
class AnnotationTool : public Tool {
public:
    explicit AnnotationTool(int number) : m_number(number) {}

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
        const bool arrow = ToolGesture::IsDrag(m_pressed, event.screen);
        const QPointF head = arrow ? ToolGesture::ImagePoint(view, event) : m_line.from;
        // The entries are made before the dialog opens, since the image may change while it is open.
        QList<MeasurementEntry> entries =
            ToolGesture::Made(view, ToolGesture::KindOn(view, m_number), {m_line.from, head});

        const QPointer<TdView> guard(&view);
        TAnnotationQueryForm form(view.window());
        const bool accepted = form.ShowModal() == QDialog::Accepted && !form.Text().isEmpty();
        if (!guard) return;
        for (MeasurementEntry& entry : entries) entry.text = form.Text();
        ToolGesture::Finish(view, accepted ? entries : QList<MeasurementEntry>());
    }

    void cancel(TdView& view) override {
        m_drawing = false;
        view.update();
    }

    void paint(QPainter& painter, const TdView& view) const override {
        if (m_drawing) ToolGesture::PreviewLine(painter, view, m_line.from, m_line.to);
    }

private:
    const int m_number;
    DrawnLine m_line;
    QPoint m_pressed;
    bool m_drawing = false;
};

}  // namespace

std::unique_ptr<Tool> MakeLinesTool(int number) {
    return std::make_unique<LinesTool>(number);
}
std::unique_ptr<Tool> MakeAnnotationTool(int number) {
    return std::make_unique<AnnotationTool>(number);
}
