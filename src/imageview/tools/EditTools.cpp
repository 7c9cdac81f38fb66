// Tools that grab a measurement by its handles.

#include <QPointer>
#include <QPolygonF>
#include <algorithm>

#include "imageview/ROIData.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "imageview/tools/AnnotationQuery.h"
#include "imageview/tools/ToolGesture.h"
#include "picture/measuring/MeasurementHandles.h"
#include "picture/measuring/RegionStatistics.h"

namespace {

// Looks up the handle under the mouse in the present snapshot; the result is empty if there is
// none.
std::optional<GrabbedHandle> handleAt(const TdView& view, const ToolEvent& event) {
    return HitTestHandle(*view.Marking().Snapshot(), view.Geometry(), event.screen, view.devicePixelRatioF());
}

// Deletes a measurement by a click on one of its handles. The press only marks it as active. The
// release deletes it if the mouse is over the same point of the same measurement, so dragging away
// before letting go spares it.
class EraseTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        m_grabbed = handleAt(view, event);
        view.Marking().SetActiveEntry(m_grabbed ? m_grabbed->id : 0);
        return m_grabbed.has_value();
    }

    void release(TdView& view, const ToolEvent& event) override {
        const auto there = handleAt(view, event);
        const bool same =
            m_grabbed && there && there->id == m_grabbed->id && there->point == m_grabbed->point;
        // The id and the comparison above are taken before cancel, which empties m_grabbed.
        const auto id = m_grabbed ? m_grabbed->id : 0;
        cancel(view);
        if (same) view.Marking().Delete(id);
        ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        m_grabbed.reset();
        view.Marking().SetActiveEntry(0);
    }

private:
    std::optional<GrabbedHandle> m_grabbed;
};

// Moves a measurement or one of its points. Views show the change during the drag; undo takes it back as one
// step.
class ModifyTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        const auto handle = handleAt(view, event);
        MeasurementStore* store = view.FMeasureList;
        if (!handle || !store) return false;
        // A handle may belong to a measurement made of several entries. The whole group is copied
        // in the order of its ids, so m_member serves as index into m_group, m_original and
        // m_changed alike.
        m_group = store->GroupOf(handle->id);
        m_member = int(m_group.indexOf(handle->id));
        m_point = handle->point;
        m_start = ToolGesture::ImagePoint(view, event);
        m_pressed = event.screen;
        m_original.clear();
        for (MeasurementStore::Id id : m_group) m_original += *store->At(id);
        m_changed = m_original;
        view.Marking().SetActiveEntry(handle->id);
        // Listeners get the region as it was before the drag.
        if (Grabbed().IsRegion()) emit view.OnROIModify(WriteEntry(Grabbed()));
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (m_group.isEmpty()) return;
        Change(view, event);
        Show(view, m_group, m_changed);
    }

    void release(TdView& view, const ToolEvent& event) override {
        if (m_group.isEmpty()) return;
        // Emptying m_group first ends the drag: a move or cancel that arrives while one of the
        // dialogs below is open finds nothing grabbed. The guard tells afterwards whether the view
        // still exists.
        const QList<MeasurementStore::Id> group = std::exchange(m_group, {});
        const QPointer<TdView> guard(&view);
        if (!ToolGesture::IsDrag(m_pressed, event.screen)) {
            // A click may have shifted the figure by a few pixels during small moves, so the
            // original goes back.
            Show(view, group, m_original);
            if (KindOf(Grabbed()).facts.gesture == Gesture::Text) EditText(view, group[m_member], Grabbed());
        } else if (m_original.last().IsCalibration()) {
            CalibrateAnew(view, group, m_original, m_changed.first().points);
        } else {
            // The originals go back before Store, so that Replace leads from the untouched entries
            // to the final ones in one step. These come from the last move; the release position
            // only tells a drag from a click.
            Show(view, group, m_original);
            Store(view, group);
        }
        if (guard) ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (!m_group.isEmpty()) Show(view, std::exchange(m_group, {}), m_original);
    }

private:
    const MeasurementEntry& Grabbed() const { return m_original[m_member]; }

    void Change(const TdView& view, const ToolEvent& event) {
        const MeasurementKind& kind = KindOf(Grabbed());
        QPointF from = m_start, to = ToolGesture::ImagePoint(view, event);
        // For kinds that end at pixels both ends of the way are whole numbers, so a moved corner
        // stays on the pixel grid.
        if (kind.EndsAtPixels()) {
            from = QPointF(from.toPoint());
            to = ToolGesture::PixelCorner(view, event);
        }
        if (m_point == MeasurementHandle::Whole) to = from + KeptInside(view, Grabbed(), to - from);
        // Each move starts again from the originals with the full way since the press, so rounding
        // and limits do not add up over a drag.
        m_changed = m_original;
        kind.Drag(m_changed, m_member, m_point, from, to, view.Marking().Scale());
        // Regions get new statistics for their new place; Measured returns other kinds unchanged.
        for (MeasurementEntry& entry : m_changed) entry = Measured(entry, *view.State().image);
    }

    // `way`, or as much of it as leaves the whole figure inside the image.
    static QPointF KeptInside(const TdView& view, const MeasurementEntry& entry, QPointF way) {
        const QSizeF size = view.Geometry().storedSize();
        const QRectF figure = QPolygonF(entry.points).boundingRect();
        // In an image 100 wide, a figure from 20 to 50 may move by -20 to 50, so a way of 70 is
        // cut to 50. Clamping low and high to the image keeps the lower limit at or below 0 and
        // the upper at or above it, even for a figure that already sticks out, which then cannot
        // move further out on that side.
        const auto limit = [](double by, double low, double high, double end) {
            return std::clamp(by, -std::clamp(low, 0.0, end), end - std::clamp(high, 0.0, end));
        };
        return {limit(way.x(), figure.left(), figure.right(), size.width()),
                limit(way.y(), figure.top(), figure.bottom(), size.height())};
    }

    static void Show(TdView& view, const QList<MeasurementStore::Id>& ids,
                     const QList<MeasurementEntry>& entries) {
        // Used for the changed entries during a drag and for the originals when it is taken back;
        // both lists must have the same order.
        for (int i = 0; i < ids.size(); ++i) view.FMeasureList->FillIn(ids[i], entries[i]);
        view.Marking().Refresh();
    }

    // Asks again for the text of an annotation that was clicked.
    static void EditText(TdView& view, MeasurementStore::Id id, MeasurementEntry annotation) {
        // The view may be destroyed while the dialog is open. The annotation is passed by value
        // because it would otherwise refer to a member of the tool, which may go as well.
        const QPointer<TdView> guard(&view);
        TAnnotationQueryForm form(view.window());
        form.SetText(annotation.text);
        if (form.ShowModal() != QDialog::Accepted || form.Text().isEmpty() || !guard) return;
        annotation.text = form.Text();
        view.FMeasureList->Replace(id, annotation);
    }

    // Asks for the true length of a moved line, which stays where it is meanwhile. The tool may have been
    // deleted afterwards.
    static void CalibrateAnew(TdView& view, const QList<MeasurementStore::Id>& group,
                              const QList<MeasurementEntry> original, const QList<QPointF> line) {
        const QPointer<TdView> guard(&view);
        // The dialog offers the former length, which is held by the last entry of the group. From
        // here on only the copies passed in are used, not the tool's members.
        const double length = view.Marking().AskForLength(original.last().length);
        if (!guard) return;
        // The old entries go back first; the new calibration then uses the length and the moved
        // line's two ends.
        Show(view, group, original);
        view.Marking().CalibrateFromLength(length, line[0], line[1]);
        emit view.OnCalibEnd(&view);
    }

    void Store(TdView& view, const QList<MeasurementStore::Id>& group) const {
        view.FMeasureList->Replace(group, m_changed);
        const MeasurementEntry& region = m_changed[m_member];
        // The exchange clears the pointer, so a sample is updated by one change only. The region's
        // text holds its mean, as written by Measured, and is passed on as a whole number: "12.6"
        // becomes 13.
        if (TROIData* sample = std::exchange(view.Marking().FLastModifiedROIData, nullptr);
            sample && region.IsRegion())
            sample->UpdateMeasurement(int(std::nearbyint(region.text.toDouble())), WriteEntry(region));
    }

    QList<MeasurementStore::Id> m_group;  // empty: nothing is grabbed
    // m_point is the handle's point, or Whole if the figure is moved as one.
    int m_member = 0, m_point = MeasurementHandle::Whole;
    QPointF m_start;
    QPoint m_pressed;
    QList<MeasurementEntry> m_original, m_changed;
};

}  // namespace

std::unique_ptr<Tool> MakeEraseTool() {
    return std::make_unique<EraseTool>();
}
std::unique_ptr<Tool> MakeModifyTool() {
    return std::make_unique<ModifyTool>();
}
