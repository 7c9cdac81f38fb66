/*
 * Marks and unmarks images in the shared store `data.selected`. Signals of the views lead to
 * select, deselect and selectRange; menu commands use select and selectSeries or clear the marks.
 * None of them paints: the store's Changed signal refreshes the visible views. FLastSelectedImage,
 * the image last marked or unmarked singly, is the fixed end of a range.
 */
#include "viewer/ImageSelection.h"

#include <QHash>
#include <algorithm>
#include <functional>

#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"

namespace {

// Returns a function that tells whether a file belongs to the patient of the active study. It compares the
// patients only once for each study.
std::function<bool(const QString& file)> isOfMeantPatient(const StudyModel& studies) {
    // The answers are kept inside the lambda, hence `mutable`. Both callers make a new function
    // for each call, so no answer outlives a change of the active study.
    return [&studies, known = QHash<QString, bool>()](const QString& file) mutable {
        const QString studyUid = studies.StudyOf(file);
        const auto found = known.constFind(studyUid);
        return found != known.cend() ? *found : *known.insert(studyUid, studies.IsOfMeantPatient(studyUid));
    };
}

}  // namespace

QList<FrameKey> MarkedImages(const ViewerParts& parts) {
    const auto isMeant = isOfMeantPatient(parts.studies);
    QList<FrameKey> images = parts.data.selected.Keys();
    // Only the returned copy is filtered. Marks on images of other patients remain in the store.
    images.removeIf([&](const FrameKey& image) { return !isMeant(image.file); });
    return images;
}

bool HasMarkedImages(const ViewerParts& parts) {
    // Uses the same patient test as MarkedImages, so that "Clear selection" is offered for the
    // same images that it removes.
    return parts.data.selected.AnyFile(isOfMeantPatient(parts.studies));
}

ImageSelection::ImageSelection(const ViewerParts& parts) : m_parts(parts) {
    addCommands();
    // Connects the views that the pool has now, so the pool must be filled before this feature is
    // made.
    for (TdView* view : parts.views.Views()) {
        connect(view, &TdView::OnSelectImage, this, &ImageSelection::select);
        connect(view, &TdView::OnDeselectImage, this, &ImageSelection::deselect);
    }
    connect(&parts.data.selected, &SelectedImages::Changed, this, [this] {
        // The handler does not look at which image has changed, so it refreshes every visible view
        // with its tiles.
        for (TdView* view : this->m_parts.views.VisibleViews()) {
            view->update();
            for (TdView* tile : view->Tiles()) tile->update();
        }
    });
}

void ImageSelection::addCommands() {
    const QString menu = "Auswahl1";
    CommandTable& commands = m_parts.commands;
    commands.AddMenu("Study1", "Study", menu);
    addEvery("Study1", "Study", "study", true);
    commands.AddMenu("Series", "Series", menu);
    addEvery("Series", "Series", "series", false);
    commands.Add({.names = {"Selectactiveimage1"},
                  .caption = "Select active image",
                  .menu = menu,
                  .key = Qt::Key_S,
                  .run = [this] { select(m_parts.active.View()->GetActiveView(), false); },
                  .enabled = [this] { return m_parts.active.View()->GetActiveView()->HasImage(); }});
    // Clears only the marks that MarkedImages returns; those of another patient stay.
    commands.Add({.names = {"GanzeStudieabwhlen1"},
                  .caption = "Clear selection",
                  .menu = menu,
                  .run = [this] { m_parts.data.selected.Remove(MarkedImages(m_parts)); },
                  .enabled = [this] { return HasMarkedImages(m_parts); }});
}

void ImageSelection::addEvery(const QString& menu, const QString& name, const QString& what,
                              bool wholeStudy) {
    // The two lists belong together by position, which is the step minus one: index 2 holds
    // "SelectThird" and its caption, and runs with step 3.
    const QStringList names{"Select" + name, name + "SelectSecond", name + "SelectThird",
                            name + "SelectFourth"};
    const QStringList captions{"Select whole " + what, "Select every second image",
                               "Select every third image", "Select every fourth image"};
    for (int step = 1; step <= names.size(); ++step)
        m_parts.commands.Add(
            {.names = {names[step - 1]},
             .caption = captions[step - 1],
             .menu = menu,
             .key = wholeStudy && step == 1 ? QKeySequence("Ctrl+S") : QKeySequence(),
             .run =
                 [this, step, wholeStudy] {
                     // Looked up when the command runs, so it acts on the view that is active
                     // then, not on the one at construction.
                     const SeriesPlace place = m_parts.placement.PlaceOf(m_parts.active.View());
                     selectSeries(place.studyUid, wholeStudy ? QString() : place.seriesUid, step);
                 },
             .enabled = [this] { return !m_parts.placement.PlaceOf(m_parts.active.View()).IsEmpty(); }});
}

// Marks every `step`-th image of the series or, when `seriesUid` is empty, of the whole study. Other images
// there lose their marks.
void ImageSelection::selectSeries(const QString& studyUid, const QString& seriesUid, int step) {
    QList<FrameKey> before, chosen;
    for (const SeriesPlace& place : m_parts.studies.Places(m_parts.studies.IndexOf(studyUid))) {
        if (!seriesUid.isEmpty() && place.seriesUid != seriesUid) continue;
        const std::shared_ptr<const SeriesFiles> files = m_parts.studies.Files(place);
        // The count starts anew in each series, so the first image of each is marked. With 7
        // images and step 3, images 0, 3 and 6 are marked, while 1, 2, 4 and 5 lose their marks.
        for (qsizetype i = 0; i < files->entries.size(); ++i)
            (i % step == 0 ? chosen : before) << FrameKey::parse(files->entries[i].key);
    }
    // Marks in series that the loop has skipped, and in other studies, are not touched.
    m_parts.data.selected.Remove(before);
    for (const FrameKey& image : std::as_const(chosen)) m_parts.data.selected.Add(image);
}

void ImageSelection::select(TdView* view, bool range) {
    if (range) {
        selectRange(view);
        return;
    }
    m_parts.data.selected.Add(view->Key());
    // A later range starts from this image.
    FLastSelectedImage = view->Key();
}

void ImageSelection::deselect(TdView* view, bool range) {
    if (range) {
        // The same path as in select: the state of the anchor decides whether the range is marked,
        // not the signal that came.
        selectRange(view);
        return;
    }
    m_parts.data.selected.Remove(view->Key());
    FLastSelectedImage = view->Key();
}

void ImageSelection::selectRange(TdView* view) {
    // For a tile, the file list comes from its parent view, so that the range can reach beyond the
    // tile.
    const TdView* whole = view->isTileView() ? view->ParentView() : view;
    const std::shared_ptr<const SeriesFiles> files = whole->Files();
    const int anchor = files ? files->indexOf(FLastSelectedImage) : -1,
              here = files ? files->indexOf(view->Key()) : -1;
    // Without a file list, or when the anchor is not in this one, the image is marked singly and
    // becomes the new anchor. This also applies to a call from deselect. Past this check `files`
    // cannot be null.
    if (anchor < 0 || here < 0) {
        select(view, false);
        return;
    }
    // The whole range takes the state of the anchor, with both ends included. With a marked anchor
    // at 7 and the view at 4, images 4 to 7 are marked; with an unmarked one they lose their
    // marks. The anchor does not move, so the next range starts from 7 again.
    const bool on = m_parts.data.selected.Contains(FLastSelectedImage);
    for (int i = std::min(anchor, here); i <= std::max(anchor, here); ++i) {
        const FrameKey key = FrameKey::parse(files->entries[i].key);
        if (on)
            m_parts.data.selected.Add(key);
        else
            m_parts.data.selected.Remove(key);
    }
}
