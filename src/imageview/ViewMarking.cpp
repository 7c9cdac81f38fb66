#include "imageview/ViewMarking.h"

#include "imageview/View.h"

ViewMarking::ViewMarking(TdView& view) : view(view) {}

std::shared_ptr<const ViewMarks> ViewMarking::Snapshot() const {
    auto marks = std::make_shared<ViewMarks>();
    const ViewState& state = view.State();
    if (!view.FMeasureList || !state.image) return marks;
    for (MeasurementStore::Id id : view.FMeasureList->Of(state.sopInstanceUid(), state.frameNumber()))
        if (const MeasurementEntry* entry = view.FMeasureList->At(id))
            marks->measurements.append({id, *entry});
    return marks;
}

void ViewMarking::ImageChanged() {
    view.update();
}
