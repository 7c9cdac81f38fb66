#include "imageview/ViewMarking.h"

#include "imageview/View.h"

ViewMarking::ViewMarking(TdView& view) : view(view) {}

std::shared_ptr<const ViewMarks> ViewMarking::Snapshot() const {
    auto marks = std::make_shared<ViewMarks>();
    const ViewState& state = view.State();
    if (view.FMeasureList && state.image)
        marks->entries = MarksOf(*view.FMeasureList, state.sopInstanceUid(), state.frameNumber());
    return marks;
}

void ViewMarking::ImageChanged() {
    view.update();
}
