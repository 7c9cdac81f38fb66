/*
 * Renders pictures from a copy of a view's display rules, taken in the constructor together with
 * the size and the dialog's choice. Page and Single turn images into a view state with these
 * rules, and both end in Render, which picks the resolution.
 */
#include "viewer/output/OutputPicture.h"

#include "imageview/View.h"
#include "ui/dialogs/ExportDialog.h"

OutputPictures::OutputPictures(const TdView& view) : rules(view.Display().Rules()) {
    // Some programs only take widths that are multiples of 8.
    const QSize client = view.Display().State().client;
    // The width becomes a multiple of 8 near the client width: 1001 gives 1000, 1002 gives 1008.
    size = {(client.width() + 6) / 8 * 8, client.height() + 6};
    TakeChoice();
    rules.memory.forceFit = true;
    rules.like.selectBox = rules.like.synchronized = false;
    for (ViewState& tile : rules.like.tiles) tile.selectBox = tile.synchronized = false;
}

void OutputPictures::TakeChoice() {
    layers = ViewLayer::All;
    layers.setFlag(ViewLayer::Texts, TExportDialog::GetInstance().ShowOverlay());
    isNative = TExportDialog::GetInstance().ResolutionSelection() == TExportDialog::Native;
}

int OutputPictures::ImagesOnPage() const {
    return qMax(1, int(rules.like.tiles.size()));
}

QImage OutputPictures::Page(const QList<FrameKey>& images, int first) const {
    return Render(StateOfPage(images, first, rules));
}

QImage OutputPictures::Single(const FrameKey& image) const {
    return Render(StateOfFile(image, rules));
}

QImage OutputPictures::Render(const ViewState& given) const {
    ViewState state = given;
    state.fitInZoom = true;
    for (ViewState& tile : state.tiles) tile.fitInZoom = true;
    // A state with tiles has no resolution of its own, so it gets `size` even when native is
    // chosen.
    return isNative && state.tiles.empty() ? RenderWhole(state, layers) : RenderView(state, size, layers);
}
