/*
 * Makes view states for images that are read from their files, from a copied set of rules and
 * without a view. Both entry points lead to stateLike, which reads the image, applies its recorded
 * filters, lets NextState choose window and place, and adds the marks last. The rules are never
 * changed, so the state of one image does not depend on those made before it.
 */
#include "picture/DisplayRules.h"

#include "picture/measuring/RegionStatistics.h"
#include "picture/pixels/Filters.h"
#include "picture/pixels/ImageReader.h"
#include "picture/states/PrivatePRContainer.h"

namespace {

std::shared_ptr<const ViewMarks> marksFor(const LoadedImage& image, const DisplayRules& rules) {
    auto marks = std::make_shared<ViewMarks>();
    for (const ViewMarks::Mark& mark : rules.marks) {
        const MeasurementEntry& entry = mark.entry;
        // An entry with frame 0 counts for every frame of its image.
        if (entry.sopUid != image.data.SopInstUID || (entry.frame != 0 && entry.frame != image.key.frame))
            continue;
        marks->entries += mark;
    }
    MeasureNew(*marks, image);
    return marks;
}

// The state of an image that takes the place of the view or tile `like`.
ViewState stateLike(ViewState like, const FrameKey& key, const DisplayRules& rules) {
    like.rows = like.columns = 0;
    const LoadedImagePtr image = ImageReader().Read(key);
    like.client = rules.sizes.value(image->data.SerInstUID, like.client);
    const TdcmPRObj* recorded = rules.states ? rules.states->GetPRObj(image->data.SerInstUID) : nullptr;
    PixelFramePtr picture = image->picture;
    if (recorded && picture)
        picture = ApplyFilters(picture, RecordedFilters(*recorded, RecordedImage(*image)));
    // NextState writes to the memory, so each image gets its own copy.
    DisplayMemory memory = rules.memory;
    ViewState state = NextState(like, image, picture, recorded, memory);
    state.marks = marksFor(*image, rules);
    return state;
}

}  // namespace

ViewState StateOfFile(const FrameKey& key, const DisplayRules& rules) {
    return stateLike(rules.like.tiles.empty() ? rules.like : rules.like.tiles.front(), key, rules);
}

ViewState StateOfPage(const QList<FrameKey>& images, int first, const DisplayRules& rules) {
    if (rules.like.tiles.empty()) return StateOfFile(images.value(first), rules);
    ViewState page = rules.like;
    // With 4 tiles, 6 images and `first` 4, the first two tiles show images 4 and 5 and the other
    // two become empty. Each tile is the model for its own successor.
    for (ViewState& tile : page.tiles) {
        if (first < images.size())
            tile = stateLike(tile, images[first], rules);
        else
            tile = {};
        ++first;
    }
    return page;
}
