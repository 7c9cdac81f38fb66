/*
 * Runs the commands that undo, copy, insert and clear measurements. The measurements live in a
 * store that is shared with the views and follows the active study, while the clipboard is a list
 * of entries kept in this object. Copies to other images, and inserts of several entries, pass
 * through copiesFor, which fits and shifts them before they are added. Copying within a series
 * reads the headers in the background and adds the results afterwards. Undo and redo first bring
 * the image concerned to the screen and run once it has been painted.
 */
#include "viewer/display/MeasurementCommands.h"

#include <QKeySequence>
#include <algorithm>

#include "core/Background.h"
#include "database/SeriesSource.h"
#include "dicom/DcmHdrObj.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/HeaderData.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/ToolSet.h"

namespace {

// Size and colours of the images, by SOP Instance UID. Reads their headers.
QHash<QString, DICOMdata> imagesOf(const QList<SeriesEntry>& entries) {
    // Frames of one file share a SOP Instance UID, so its header is read once, for the first frame
    // listed.
    QHash<QString, DICOMdata> images;
    for (const SeriesEntry& entry : entries) {
        if (images.contains(entry.sopInstanceUid)) continue;
        // The entry is created before the file is read. After a failed read it stays in the table,
        // so further frames of the same file do not try again.
        DICOMdata& image = images[entry.sopInstanceUid];
        try {
            LoadHeaderData(TdcmHdrObj(FrameKey::parse(entry.key).file), entry.frame, image);
        } catch (const std::exception&) {  // an image without a size gets no copies
        }
    }
    return images;
}

}  // namespace

// The struct of parts is copied, but its members are references, so the copy works on the same
// parts as the window.
MeasurementCommands::MeasurementCommands(const ViewerParts& parts)
    : m_parts(parts),
      m_views(parts.views),
      m_store(parts.data.measurements),
      m_selected(parts.data.selected) {
    addCommands();
    // Keeps the store on the study that is active. copyTo departs from this for a moment and
    // restores it.
    connect(&parts.studies, &StudyModel::ActiveStudyChanged, this,
            [this] { m_store.SetStudy(m_parts.studies.ActiveStudyUid()); });
}

void MeasurementCommands::addCommands() {
    CommandTable& commands = m_parts.commands;
    const QString menu = "CopyMeasurement2";
    // Looks at the store each time it is asked, so the commands follow the image and its
    // measurements.
    const auto marked = [this] { return !ofShownImage().isEmpty(); };
    commands.AddMenu(menu, "Copy", {}, true);
    commands.Add({.names = {"OneStepBack1", "OneStepBack2"},
                  .caption = "Undo",
                  .icon = "undo",
                  .menu = menu,
                  .key = QKeySequence::Undo,
                  .run = [this] { Undo(); },
                  .enabled = [this] { return m_store.Undo().canUndo(); }});
    commands.Add({.names = {"CopyToSelectedSlicesOfSeries1", "CopyToSelectedSlicesOfSeries2"},
                  .caption = "Copy to selected slice(s) of series",
                  .menu = menu,
                  .run = [this] { copyTo(Target::SelectedImages); },
                  .enabled = [this, marked] { return marked() && !m_selected.IsEmpty(); }});
    commands.Add({.names = {"CopyToAllImagesOfSeries1", "CopyToAllImagesOfSeries2"},
                  .caption = "Copy to all images of series",
                  .menu = menu,
                  .run = [this] { copyTo(Target::WholeSeries); },
                  .enabled = marked});
    commands.Add({.names = {"CopyToClipboard1", "CopyToClipboard2"},
                  .caption = "Copy to clipboard",
                  .icon = "copy",
                  .menu = menu,
                  .run = [this] { FAnnoClipbrdList = ofShownImage(); },
                  .enabled = marked});
    commands.Add({.names = {"InsertFromClipboard1", "InsertFromClipboard2"},
                  .caption = "Insert from clipboard",
                  .icon = "paste",
                  .menu = menu,
                  .key = QKeySequence("Ctrl+V"),
                  .run = [this] { InsertFromClipboard(); },
                  .enabled = [this] { return !FAnnoClipbrdList.isEmpty() && shown()->HasImage(); }});
    commands.Add({.names = {"Clearallmeassurements1"},
                  .caption = "Clear measurements",
                  .run = [this] { clearAll(); },
                  .enabled = [this] { return !ofMeantStudy().isEmpty(); }});
    commands.Add({.names = {"Clearlastmeassurement1"},
                  .caption = "Clear last measurement",
                  .run = [this] { shown()->Marking().DeleteLastMeassurement(); },
                  .enabled = marked});
}

TdView* MeasurementCommands::shown() const {
    return m_views.ActiveView()->GetActiveView();
}

// --- undo

void MeasurementCommands::Undo() {
    step(m_store.ImagesOfUndo(), &QUndoStack::undo);
}

void MeasurementCommands::Redo() {
    step(m_store.ImagesOfRedo(), &QUndoStack::redo);
}

// Runs the step at once when there is nothing to bring to the screen, that is when no image is
// named, one is visible already, or bringToScreen returns null. Otherwise the step waits for the
// view to paint, so that the reader sees the image before it changes.
void MeasurementCommands::step(const QList<MeasurementStore::Image>& images, void (QUndoStack::*way)()) {
    // A step that still waits for its image is dropped, so that one paint does not set off two
    // steps.
    disconnect(m_whenShown);
    QUndoStack* steps = &m_store.Undo();  // fetched first, as showing the image can change the active study
    TdView* view = images.isEmpty() || isShown(images) ? nullptr : bringToScreen(images);
    if (!view) return (steps->*way)();
    // The stack is the context object, so the connection ends with it. The single shot keeps later
    // paints from repeating the step.
    m_whenShown = connect(
        view, &TdView::Painted, steps, [steps, way] { (steps->*way)(); }, Qt::SingleShotConnection);
}

// One visible image of the list is enough. For a tiled view the tiles are looked at instead of the
// view itself.
bool MeasurementCommands::isShown(const QList<MeasurementStore::Image>& images) const {
    QList<TdView*> parts;
    for (TdView* view : m_views.VisibleViews())
        parts += view->Tiles().isEmpty() ? QList{view} : view->Tiles();
    return std::any_of(parts.cbegin(), parts.cend(), [&images](const TdView* part) {
        const QString sopUid = part->State().sopInstanceUid();
        // Frame 0 stands for all frames of a file. A step noted as frame 0 therefore counts as
        // shown when, for example, frame 7 of that file is on the screen.
        return images.contains({sopUid, 0}) || images.contains({sopUid, part->State().frameNumber()});
    });
}

// Shows the first of the images in a view that has its series, else in the active view. Returns this view.
// Null when no open study has the image, or when the step concerns several images and their series is on the
// screen already.
TdView* MeasurementCommands::bringToScreen(const QList<MeasurementStore::Image>& images) {
    const auto place = m_parts.studies.Find(images.first().first, images.first().second);
    if (!place) return nullptr;
    // The active view comes first, so it wins when several views show the series, and
    // views.first() is the fallback when none does.
    const QList<TdView*> views = QList{m_views.ActiveView()} + m_views.VisibleViews();
    const auto shows = [&](const TdView* view) { return m_parts.placement.PlaceOf(view) == place->series; };
    const auto found = std::find_if(views.cbegin(), views.cend(), shows);
    // True as soon as one image differs from the first: for A, A the count is 2 of 2, for A, B it
    // is 1 of 2.
    const bool several = images.count(images.first()) < images.size();
    if (several && found != views.cend()) return nullptr;
    TdView* view = found == views.cend() ? views.first() : *found;
    m_views.SetActiveView(view);
    // The series has to be in the view before the jump, since the image index counts within that
    // series.
    if (!shows(view)) m_parts.placement.LoadSeriesIntoView(view, place->series);
    m_parts.steps.Jump(view, place->image);
    return view;
}

// --- single measurements

void MeasurementCommands::DeleteGrabbed() {
    shown()->Marking().Delete(shown()->Marking().ActiveEntry());
}

void MeasurementCommands::CopyCurrent() {
    if (const auto entry = shown()->Marking().GetCurrentWidget()) FAnnoClipbrdList = {*entry};
}

void MeasurementCommands::clearAll() {
    m_store.Remove(ofMeantStudy());
}

// The ids in the store are narrowed to those whose image belongs to the active study, so that
// clearing leaves the measurements of other studies alone.
QList<MeasurementStore::Id> MeasurementCommands::ofMeantStudy() const {
    const QString studyUid = m_parts.studies.ActiveStudyUid();
    QList<MeasurementStore::Id> ids = m_store.All();
    ids.removeIf(
        [&](MeasurementStore::Id id) { return m_parts.studies.StudyOf(m_store.At(id)->sopUid) != studyUid; });
    return ids;
}

// --- copies

QList<MeasurementEntry> MeasurementCommands::ofShownImage() const {
    // Holds copies of the entries, not ids, so the clipboard keeps its content when the originals
    // are changed or deleted.
    QList<MeasurementEntry> entries;
    if (!shown()->HasImage()) return entries;
    const ViewState& state = shown()->State();
    for (const MeasurementStore::Id id : m_store.Of(state.sopInstanceUid(), state.frameNumber()))
        entries << *m_store.At(id);
    return entries;
}

// Makes entries for one target image. Those that FittedTo leaves out get no copy, so the result
// can be shorter than the input or empty. The parts of a measurement must follow its first part in
// the list, because they reuse the distance found for it.
QList<MeasurementEntry> MeasurementCommands::copiesFor(const QList<MeasurementEntry>& entries,
                                                       const DICOMdata& image, const QString& sopUid,
                                                       int frame) const {
    QList<MeasurementEntry> copies;
    QPointF way;  // all parts of a measurement are moved by this distance
    for (const MeasurementEntry& entry : FittedTo(image, entries)) {
        const bool isOfImage = entry.frame == 0;  // a calibration holds for all frames already
        // A calibration is not copied onto the image that it came from, where it would only be
        // doubled.
        if (isOfImage && entry.sopUid == sopUid) continue;
        copies << CopiedTo(sopUid, isOfImage ? 0 : frame, entry);
        QList<QPointF>& points = copies.last().points;
        // Parts 0 and 1 start a measurement and set the distance; higher parts keep it. If the
        // first point moves from (10, 10) to (20, 15), the distance is (10, 5), and a point of the
        // next part at (30, 10) goes to (40, 15).
        if (entry.norbergPart < 2 && !points.isEmpty())
            way = ShiftDuplicateMeasurement(copies.last(), m_store, {image.XYZori[0], image.XYZori[1]})
                      .points.first() -
                  points.first();
        for (QPointF& point : points) point += way;
    }
    // Checked a second time, because the shift can move a copy that fitted before.
    return FittedTo(image, copies);
}

void MeasurementCommands::InsertFromClipboard() {
    if (!shown()->HasImage() || FAnnoClipbrdList.isEmpty()) return;
    const ViewState& state = shown()->State();
    // Entries are counted before anything is inserted. If two of three fit, those two go on to
    // copiesFor, and the message about the rest follows at the end.
    const bool fits = FittedTo(state.data, FAnnoClipbrdList).size() == FAnnoClipbrdList.size();
    if (FAnnoClipbrdList.size() == 1)
        shown()->Marking().SetWidget(FAnnoClipbrdList.first());
    else
        m_store.Add(copiesFor(FAnnoClipbrdList, state.data, state.sopInstanceUid(), state.frameNumber()));
    if (!fits) refuse(state.data);
}

// Chooses the message: regions on an image without grey values have their own, and in other cases
// the size is given as the reason.
void MeasurementCommands::refuse(const DICOMdata& image) {
    const auto isRegion = [](const MeasurementEntry& entry) { return entry.IsRegion(); };
    if (!image.HasGreyValues() && std::any_of(FAnnoClipbrdList.cbegin(), FAnnoClipbrdList.cend(), isRegion))
        return m_parts.tools.TellNoRegions();
    ShowMessage(&m_parts.window,
                {.text = TNyLocalize::Localize("CopyTooLarge", "This image is smaller than the measurement."),
                 .type = QMessageBox::Warning});
}

// Copies the measurements of the shown image to others of its series. Entries, targets and study
// are fixed before the background work starts, so the reader can move on meanwhile without
// changing what is copied.
void MeasurementCommands::copyTo(Target target) {
    const QList<MeasurementEntry> entries = ofShownImage();
    const std::shared_ptr<const SeriesFiles> files = m_views.ActiveView()->Files();
    if (entries.isEmpty() || !files) return;
    const FrameKey source = shown()->Key();
    QList<SeriesEntry> targets;
    for (const SeriesEntry& entry : files->entries) {
        const FrameKey picture = FrameKey::parse(entry.key);
        // The source is left out, even if it is selected, as it has these measurements already.
        if (picture != source && (target == Target::WholeSeries || m_selected.Contains(picture)))
            targets << entry;
    }
    const QString study = m_parts.placement.PlaceOf(m_views.ActiveView()).studyUid;
    // The work in the background gets its own list of targets and uses no member of this object.
    RunInBackground(
        this, [targets] { return imagesOf(targets); },
        [=, this](const auto& images) {
            // The study can be closed while the headers are read, and then nothing is added. The
            // same holds when the background work gave no result.
            if (!images || m_parts.studies.IndexOf(study) < 0) return;
            QList<MeasurementEntry> copies;
            for (const SeriesEntry& entry : targets)
                copies += copiesFor(entries, images->value(entry.sopInstanceUid), entry.sopInstanceUid,
                                    entry.frame);
            m_store.SetStudy(study);  // the reader may have gone to another study
            // All copies go into the store in one call, which lets a single undo take them back.
            m_store.Add(copies);
            // Returns to the active study, or the following commands would work on the study of
            // the copies.
            m_store.SetStudy(m_parts.studies.ActiveStudyUid());
        });
}
