// Tools that grab a measurement by its handles.

#include <QPointer>
#include <algorithm>

#include "imageview/ROIData.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "imageview/tools/AnnotationQuery.h"
#include "imageview/tools/ToolGesture.h"
#include "picture/measuring/MeasurementHandles.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/RegionStatistics.h"

namespace {

std::optional<GrabbedHandle> handleAt(const TdView& view, const ToolEvent& event) {
    return HitTestHandle(*view.Marking().Snapshot(), view.Geometry(), event.screen);
}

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

// While a point moves, the store shows the changed entries; the release makes one step of it.
class ModifyTool : public Tool {
public:
    bool press(TdView& view, const ToolEvent& event) override {
        const auto handle = handleAt(view, event);
        MeasurementStore* store = view.FMeasureList;
        if (!handle || !store) return false;
        m_grabbed = *handle;
        m_start = ToolGesture::ImagePoint(view, event);
        m_pressed = event.screen;
        m_ids = store->At(m_grabbed.id)->norbergPart ? store->GroupOf(m_grabbed.id) : QList{m_grabbed.id};
        m_original.clear();
        for (MeasurementStore::Id id : m_ids) m_original += *store->At(id);
        m_changed = m_original;
        view.Marking().SetActiveEntry(m_grabbed.id);
        if (m_original.first().IsRegion()) emit view.OnROIModify(WriteEntry(m_original.first()));
        return true;
    }

    void move(TdView& view, const ToolEvent& event) override {
        if (m_ids.isEmpty()) return;
        Change(view, ToolGesture::ImagePoint(view, event));
        Show(view, m_changed);
    }

    void release(TdView& view, const ToolEvent& event) override {
        if (m_ids.isEmpty()) return;
        const QList<MeasurementStore::Id> entries = std::exchange(m_ids, {});
        Show(view, entries, m_original);
        const QPointer<TdView> guard(&view);
        if (ToolGesture::IsDrag(m_pressed, event.screen))
            Store(view, entries);
        else if (m_original.first().kind == Measurement::Annotation)
            EditText(view, entries.first(), m_original.first());
        if (guard) ToolGesture::Finish(view);
    }

    void cancel(TdView& view) override {
        if (!m_ids.isEmpty()) Show(view, std::exchange(m_ids, {}), m_original);
    }

private:
    void Change(const TdView& view, QPoint to) {
        const MeasurementScale scale = view.Marking().Scale();
        m_changed = m_original;
        if (const int part = m_original[m_ids.indexOf(m_grabbed.id)].norbergPart) {
            if (m_original.size() == 4) MoveNorbergPoint(m_changed, part, m_grabbed.point, to, scale);
            return;
        }
        MeasurementEntry& entry = m_changed.first();
        entry = m_grabbed.point == MeasurementHandle::Whole
                    ? WithMovedPoints(entry, KeptInside(view, entry, to - m_start), scale)
                    : WithMovedPoint(entry, m_grabbed.point, to, scale);
        entry = Measured(entry, *view.State().image);
    }

    // The way that leaves the whole figure inside the image.
    static QPoint KeptInside(const TdView& view, const MeasurementEntry& entry, QPoint way) {
        const QSize size = view.Geometry().storedSize();
        int left = size.width(), top = size.height(), right = 0, bottom = 0;
        for (QPoint p : entry.points) {
            left = std::min(left, p.x());
            right = std::max(right, p.x());
            top = std::min(top, p.y());
            bottom = std::max(bottom, p.y());
        }
        const auto limit = [](int by, int low, int high, int end) {
            return std::max(-low, std::min(by, end - high));
        };
        return {limit(way.x(), std::max(0, left), std::min(right, size.width()), size.width()),
                limit(way.y(), std::max(0, top), std::min(bottom, size.height()), size.height())};
    }

    void Show(TdView& view, const QList<MeasurementEntry>& entries) const { Show(view, m_ids, entries); }
    static void Show(TdView& view, const QList<MeasurementStore::Id>& ids,
                     const QList<MeasurementEntry>& entries) {
        for (int i = 0; i < ids.size(); ++i) view.FMeasureList->FillIn(ids[i], entries[i]);
        view.Marking().Refresh();
    }

    // A click on an annotation asks for its text again.
    static void EditText(TdView& view, MeasurementStore::Id id, MeasurementEntry annotation) {
        const QPointer<TdView> guard(&view);
        TAnnotationQueryForm form(view.window());
        form.SetText(annotation.text);
        if (form.ShowModal() != QDialog::Accepted || form.Text().isEmpty() || !guard) return;
        annotation.text = form.Text();
        view.FMeasureList->Replace(id, annotation);
    }

    void Store(TdView& view, const QList<MeasurementStore::Id>& entries) const {
        MeasurementStore& store = *view.FMeasureList;
        const QList<MeasurementStore::Id> group = store.GroupOf(entries.first());
        const MeasurementEntry* calibration = group.size() == 2 ? store.At(group.last()) : nullptr;
        if (calibration && calibration->IsCalibration()) {
            const QList<QPoint>& line = m_changed.first().points;
            view.Marking().AskForLength(line[0], line[1], calibration->length);
            return;
        }
        store.Undo().beginMacro({});
        for (int i = 0; i < entries.size(); ++i) store.Replace(entries[i], m_changed[i]);
        store.Undo().endMacro();

        const MeasurementEntry& region = m_changed.first();
        if (TROIData* sample = std::exchange(view.Marking().FLastModifiedROIData, nullptr);
            sample && region.IsRegion())
            sample->UpdateMeasurement(int(std::nearbyint(region.text.toDouble())), WriteEntry(region));
    }

    GrabbedHandle m_grabbed;
    QPoint m_start, m_pressed;
    QList<MeasurementStore::Id> m_ids;  // empty: nothing is grabbed
    QList<MeasurementEntry> m_original, m_changed;
};

}  // namespace

std::unique_ptr<Tool> MakeEraseTool() {
    return std::make_unique<EraseTool>();
}
std::unique_ptr<Tool> MakeModifyTool() {
    return std::make_unique<ModifyTool>();
}
