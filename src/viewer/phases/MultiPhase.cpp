/*
 * Treats several series of a study as phases of one examination and links the regions measured in
 * them. A region drawn in one phase is copied to the matching images of the others, measured in
 * the background and handed to m_manager as one set; dragging the leading region moves the set,
 * and deleting one removes the rest. m_images remembers the images of each phase, so that the
 * group survives when series are divided anew. The background work gets copies, and its results
 * are checked against the store before they are used, since the reader can go on meanwhile.
 */
#include "viewer/phases/MultiPhase.h"

#include <QRegularExpression>

#include "core/Background.h"
#include "core/Error.h"
#include "core/Files.h"
#include "database/Archive.h"
#include "database/NewObjects.h"
#include "database/StudyElements.h"
#include "dicom/DcmPDFObj.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "picture/measuring/MeasurementValues.h"
#include "picture/measuring/RegionStatistics.h"
#include "picture/pixels/ImageReader.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/controls/SidePanel.h"
#include "ui/language/Language.h"
#include "viewer/CreatedObjects.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/ViewPool.h"
#include "viewer/phases/SeriesGroupSelectionForm.h"
#include "viewer/phases/TimeIntensityCurveForm.h"
#include "viewer/reading/SideBarModes.h"
#include "viewer/reading/SliceMath.h"

namespace {

constexpr double samePlace = 5;  // mm; slices further apart show other tissue

// When the image was made, with the date, since a study can go on over midnight.
QDateTime momentOf(const LoadedImage& image) {
    // Splits the text after the seconds: from ".250+0100" the part ".250" remains and adds 250 ms,
    // while the offset from UTC is dropped. Without a full date and time the result is invalid.
    const auto read = [](const QString& text) {
        const QDateTime seconds = QDateTime::fromString(text.left(14), "yyyyMMddHHmmss");
        const QString fraction = text.mid(14).section(QRegularExpression("[+-]"), 0, 0);
        return seconds.addMSecs(qRound64(fraction.toDouble() * 1000));
    };
    const QDateTime acquired = read(image.info.acquisitionTime);
    if (acquired.isValid() || !image.header) return acquired;
    return read(image.header->ReadTagValue(0x0008, 0x0023) + image.header->ReadTagValue(0x0008, 0x0033));
}

// A region in the images of several phases.
struct Sampling {
    struct Phase {
        SeriesEntry image;
        MeasurementEntry region;
    };
    QList<Phase> phases;
    QSize size{};  ///< images of another size are left out, as their pixels show other tissue; empty for any

    struct Sample {
        MeasurementEntry region;  ///< without text where it could not be measured
        QDateTime time;
        bool IsMeasured() const { return !region.text.isEmpty(); }
    };
    // Runs in the background and works on the copies in `phases` alone. The result has one sample
    // for each phase, in the same order, as the callers match them by index.
    QList<Sample> Run() const {
        ImageReader reader;
        QList<Sample> samples;
        for (const auto& [entry, region] : phases) {
            const LoadedImagePtr image = reader.Read(FrameKey::parse(entry.key));
            // The time is taken before the size and fit are tested, so that it is known even where
            // nothing can be measured.
            Sample sample{CopiedTo(entry.sopInstanceUid, entry.frame, region), momentOf(*image)};
            const PixelFramePtr& frame = image->frame;
            const QList<MeasurementEntry> fitted = FittedTo(image->data, {sample.region});
            const bool isAlike = frame && (size.isEmpty() || QSize(frame->columns, frame->rows) == size);
            if (isAlike && !fitted.isEmpty())
                sample.region =
                    Measured(Completed(fitted.first(), MeasurementScale(image->data, std::nullopt)), *image);
            samples << sample;
        }
        return samples;
    }
};

}  // namespace

MultiPhase::MultiPhase(const ViewerParts& parts) : m_parts(parts), m_manager(parts.data.measurements) {
    const QString menu = "MultiPhase1";
    const auto hasStudy = [this] { return m_parts.studies.Count() > 0; };
    parts.commands.AddMenu(menu, "Multi-Phase", "ools1");
    parts.commands.Add({.names = {"GroupSeries1"},
                        .caption = "Group series",
                        .icon = "phases",
                        .menu = menu,
                        .run = [this] { GroupSeries1Click(); },
                        .enabled = hasStudy});
    parts.commands.Add({.names = {"TimeIntensityCurve1"},
                        .caption = "Time intensity curve (TIC)",
                        .menu = menu,
                        .run = [this] { TimeIntensityCurve1Click(); },
                        .enabled = hasStudy});
    const auto isPhase = [this] {
        return m_manager.IsSequenceGrouped(m_parts.placement.PlaceOf(m_parts.views.ActiveView()));
    };
    parts.commands.Add({.names = {"NextPhase1"},
                        .caption = "Next phase",
                        .menu = menu,
                        .key = Qt::Key_Plus,
                        .run = [this] { step(1); },
                        .enabled = isPhase});
    parts.commands.Add({.names = {"PreviousPhase1"},
                        .caption = "Previous phase",
                        .menu = menu,
                        .key = Qt::Key_Minus,
                        .run = [this] { step(-1); },
                        .enabled = isPhase});
    connect(&parts.thumbnails, &SeriesThumbnails::PhasesWanted, this, &MultiPhase::layOut);
    for (const TdView* view : parts.views.Views()) {
        connect(view, &TdView::OnROICreate, this, &MultiPhase::RegionCreated);
        // The MeasurementStore sends no signal while a region is dragged, so the curve is updated when the
        // mouse moves.
        connect(view, &TdView::OnMouseMove, this, [this](const TdView*, const QMouseEvent* event) {
            // The window is created at its first use, so m_form can be null here.
            if (m_form && event->buttons() & Qt::LeftButton) m_form->Refresh();
        });
        // Keeps a copy of the region as it was, from which regionDragged later computes how far
        // each point has moved.
        connect(view, &TdView::OnROIModify, this, [this](const QString& region) {
            const MeasurementStore& store = m_parts.data.measurements;
            const MeasurementStore::Id id = store.Find(region);
            if (id) m_grabbed = {id, *store.At(id)};
        });
        connect(view, &TdView::OndViewMouseUp, this, &MultiPhase::regionDragged);
        // The regions of a set stand for one place, so the counterparts in the other phases go
        // too.
        connect(view, &TdView::OnROIDelete, this, [this](const QString& region) {
            m_parts.data.measurements.Remove(m_manager.OthersOf(region));
        });
    }
    connect(&parts.studies, &StudyModel::ActiveStudyChanged, this, &MultiPhase::showStudy);
    connect(&parts.studies, &StudyModel::Opened, this, &MultiPhase::showStudy);
    connect(&parts.studies, &StudyModel::StudyChanged, this, &MultiPhase::followImages);
    connect(&parts.studies, &StudyModel::StudyAdded, this, &MultiPhase::followImages);
    connect(&parts.studies, &StudyModel::Opened, this, [this] {
        for (int study = 0; study < m_parts.studies.Count(); ++study) followImages(study);
    });
}

void MultiPhase::GroupSeries1Click() {
    const int study = m_parts.studies.ActiveIndex();
    // Kept before the dialog opens, so that the choice goes to the study whose series were listed.
    const QString studyUid = m_parts.studies.StudyUid(study);
    TSeriesGroupSelectionForm form(&m_parts.window);
    for (const SeriesPlace& place : m_parts.studies.Places(study)) {
        const SeriesDescription series = m_parts.studies.Description(place);
        if (series.pdf || series.report) continue;
        form.AddSelectionItem(place, m_parts.thumbnails.Caption(place), m_manager.IsSequenceGrouped(place));
    }
    if (form.ShowModal() != QDialog::Accepted) return;
    // joinRegions reads the new group, so it must be set first.
    setGroup(studyUid, form.Chosen());
    joinRegions(studyUid);
}

void MultiPhase::setGroup(const QString& studyUid, const QList<SeriesPlace>& phases) {
    // The image lists are renewed even for an unchanged group, since images may have arrived or
    // gone, and followImages searches by them.
    m_images[studyUid].clear();
    for (const SeriesPlace& phase : phases) m_images[studyUid] << m_parts.studies.Files(phase);
    if (phases == m_manager.Group(studyUid)) return;
    m_manager.SetGroup(studyUid, phases);
    m_parts.thumbnails.MarkPhases(studyUid, phases);
}

// Finds the phases again by their images, since the numbers of sub-sequences can change when images arrive.
void MultiPhase::followImages(int study) {
    const QString studyUid = m_parts.studies.StudyUid(study);
    if (m_manager.Group(studyUid).isEmpty()) return;
    QList<SeriesPlace> phases;
    // The first remembered image that still exists decides where its phase is now. If the first of
    // 20 was deleted, the second is tried; a phase with no image left drops out.
    for (const auto& images : m_images.value(studyUid))
        for (const SeriesEntry& image : images->entries) {
            const auto place = m_parts.studies.Find(image.sopInstanceUid, image.frame);
            if (!place) continue;  // the image was deleted
            if (!phases.contains(place->series)) phases << place->series;
            break;
        }
    setGroup(studyUid, phases);
}

// The phases that still exist. Sub-sequences disappear when their series is no longer divided.
QList<SeriesPlace> MultiPhase::presentPhases(const QString& studyUid) const {
    const QList<SeriesPlace> present = m_parts.studies.Places(m_parts.studies.IndexOf(studyUid));
    QList<SeriesPlace> phases = m_manager.Group(studyUid);
    phases.removeIf([&](const SeriesPlace& phase) { return !present.contains(phase); });
    return phases;
}

// Goes to another phase and shows its image of the same number. After the last phase comes the first one.
void MultiPhase::step(int by) {
    TdView* view = m_parts.views.ActiveView();
    const SeriesPlace place = m_parts.placement.PlaceOf(view);
    const QList<SeriesPlace> phases = presentPhases(place.studyUid);
    const qsizetype index = phases.indexOf(place);
    // Nothing to do when the view shows none of the phases or there is no other one.
    if (index < 0 || phases.size() < 2) return;
    // Adding the size keeps the remainder from being negative: with 3 phases, one step back from 0
    // gives (0 - 1 + 3) % 3 = 2, the last one.
    const SeriesPlace& next = phases[(index + by + phases.size()) % phases.size()];
    m_parts.placement.LoadSeriesIntoView(view, next, view->LoadedImageNumber());
}

// Shows all phases side by side and couples their views.
void MultiPhase::layOut(const QString& studyUid) {
    const QList<SeriesPlace> phases = presentPhases(studyUid);
    const QPoint grid = m_parts.placement.GetAutoSplitLayout(1, int(phases.size()));
    m_parts.placement.SetSplitView(grid.x(), grid.y(), 1);
    const QList<TdView*> views = m_parts.views.VisibleViews(1);
    for (int i = 0; i < views.size(); ++i) {
        // A grid can have more fields than there are phases, and the surplus views must not keep
        // their old series.
        if (i < phases.size())
            m_parts.placement.LoadSeriesIntoView(views[i], phases[i]);
        else
            m_parts.placement.ClearView(views[i]);
    }
    m_parts.views.SetActiveView(views.first());
    m_parts.sideBar.SetToolbarMode(SideBarModes::Sync);
}

void MultiPhase::TimeIntensityCurve1Click() {
    // Created and connected once; a second connection would store the page twice.
    if (!m_form) {
        m_form = new TTimeIntensityCurveForm(m_manager, &m_parts.window);
        connect(m_form, &TTimeIntensityCurveForm::ExportWanted, this, &MultiPhase::store);
    }
    showStudy();
    if (!m_form->isVisible()) m_form->CenterOnMonitorFromMousePosition();
    m_form->showNormal();
    m_form->raise();
    m_form->activateWindow();
}

void MultiPhase::showStudy() {
    if (!m_form) return;
    const int index = m_parts.studies.ActiveIndex();
    const SeriesSource* source = m_parts.studies.Source(index);
    m_form->LoadROIDataIntoDiagram(m_parts.studies.Study(index), source && source->CanStore());
}

// Stores the page with the curves in the study.
void MultiPhase::store() {
    // Study and page are copied now, so what `write` stores does not depend on what the form shows
    // when it runs.
    const TStudyInfo study = m_form->Study();
    const QByteArray page = m_form->Page();
    const TdcmPDFObj::Place place{study.StudyInstanceUID, GenerateUID(3), GenerateUID(4),
                                  Archive::Instance().NextSeriesNumber(study.StudyInstanceUID)};
    const SeriesSource* source = m_parts.studies.Source(study.StudyInstanceUID);
    const auto write = [=, reference = source ? source->ReferenceFile() : QString()](const QString& file) {
        const TdcmHdrObj image(reference);
        if (!image.IsValid()) throw Error(reference + " cannot be read");
        TStudyInfo stored = study;  // the row has names for people; the file needs those of the image
        stored.PatientName = image.ReadTagValue(Tag::PatientName);
        stored.PhysiciansName = image.ReadTagValue(Tag::ReferringPhysiciansName);
        // Replaces a suffix of four characters, such as ".dcm". LoadPDF reads the page from a
        // file, so it is written beside the new object first.
        const QString pdf = file.chopped(4) + ".pdf";
        WriteFile(pdf, page);
        TdcmPDFObj document;
        document.CreateNewDocument(place, "Orv PDF IMPORT", true);
        WriteStudyElements(document.Dataset, stored);
        document.LoadPDF(pdf);
        if (!document.SaveAsDICOM(file)) throw Error(file + " cannot be written");
    };
    StoreNewObject(this, write, [this, study](const StoredObject& stored) {
        if (stored) {
            m_parts.created.Add(stored.path, study);
            // The index is looked up again, as it may have changed since the page was made.
            return m_parts.studies.Refresh(m_parts.studies.IndexOf(study.StudyInstanceUID));
        }
        ShowMessage(m_form, {.text = TNyLocalize::Localize("CurveFailed", "The curve could not be stored."),
                             .details = ReasonOrLog(stored.problem),
                             .type = QMessageBox::Critical});
    });
}

// The image of `phase` that shows the place in the patient where the reader has drawn. The image on the
// screen is preferred when it is near enough, otherwise the nearest one. Nothing when all are too far away.
// When positions cannot be compared, the image on the screen, else the one with the same number.
std::optional<int> MultiPhase::imageOf(const SeriesPlace& phase, const ImagePlace& drawn) const {
    const StudyModel& studies = m_parts.studies;
    // The number of the image on the screen. If several views show the phase, the last one counts;
    // views with tiles are passed over. It is -1 if the image is not in the list.
    std::optional<int> shown;
    for (const TdView* view : m_parts.views.VisibleViews())
        if (m_parts.placement.PlaceOf(view) == phase && view->Tiles().isEmpty() && view->HasImage())
            shown = studies.Files(phase)->indexOf(view->State().image->key);

    const FramePlane plane = studies.Planes(drawn.series)->at(drawn.image);
    const SlicePlanes& planes = *studies.Planes(phase);
    const auto nearest = SliceNearestTo(plane.position, planes);
    // Coordinates in different frames of reference have no common origin, so a distance between
    // them would mean nothing.
    const bool isComparable = studies.Description(phase).frameOfReferenceUid ==
                              studies.Description(drawn.series).frameOfReferenceUid;
    // The number is not checked against the length of `phase`; RegionCreated does that.
    if (!plane.valid || !nearest || !isComparable) return shown.value_or(drawn.image);
    const auto isSamePlace = [](const std::optional<NearestSlice>& slice) {
        return slice && slice->distance < samePlace;
    };
    // A list of one plane gives the distance of that image alone. An image on the screen 3 mm away
    // wins over one at 0.5 mm; at 8 mm it is passed over for the nearest.
    if (shown && *shown >= 0 && isSamePlace(SliceNearestTo(plane.position, {planes[*shown]}))) return shown;
    return isSamePlace(nearest) ? std::optional(nearest->index) : std::nullopt;
}

void MultiPhase::RegionCreated(const TdView* view) {
    const SeriesPlace place = m_parts.placement.PlaceOf(view->isTileView() ? view->ParentView() : view);
    if (!m_manager.IsSequenceGrouped(place)) return;
    MeasurementStore& store = m_parts.data.measurements;
    const ViewState& state = view->State();
    const ImagePlace drawn{place, m_parts.studies.Files(place)->indexOf(state.image->key)};
    const QList<MeasurementStore::Id> present = store.Of(state.sopInstanceUid(), state.frameNumber());
    if (drawn.image < 0 || present.isEmpty()) return;
    // The region just drawn is taken to be the last one in the image's list.
    const MeasurementStore::Id region = present.last();

    const PixelFrame& frame = *state.image->frame;
    Sampling sampling{{}, QSize(frame.columns, frame.rows)};
    // Index in sampling.phases, not in the group, since phases without a matching image are
    // skipped. If the first of three is skipped and the reader drew in the second, it is 0.
    qsizetype drawnPhase = 0;
    for (const SeriesPlace& phase : m_manager.Group(place.studyUid)) {
        const bool isDrawnOn = phase == place;
        const std::optional<int> image = isDrawnOn ? drawn.image : imageOf(phase, drawn);
        const auto files = m_parts.studies.Files(phase);
        // Covers the fallback of imageOf: with 30 images in one phase and 20 in another, number 25
        // does not exist there.
        if (!image || *image < 0 || *image >= files->entries.size()) continue;
        if (isDrawnOn) drawnPhase = sampling.phases.size();
        sampling.phases << Sampling::Phase{files->entries[*image], *store.At(region)};
    }
    // The step is noted now, so that the copies join the step in which the region was drawn, even
    // if the reader has done more since.
    RunInBackground(
        this, [sampling] { return sampling.Run(); },
        [=, this, &store, step = store.LastStep()](const auto& outcome) {
            const QList<Sampling::Sample> samples = outcome.ValueOr();
            // The region may have been deleted meanwhile, or its study closed.
            if (!store.At(region)) return;
            TROIDataSeries series;
            QList<MeasurementEntry> others;
            for (int i = 0; i < samples.size(); ++i) {
                if (!samples[i].IsMeasured()) continue;
                series << PhaseRegion{.id = i == drawnPhase ? region : 0,
                                      .time = samples[i].time,
                                      .isDrawnByReader = i == drawnPhase};
                if (i != drawnPhase) others << samples[i].region;
            }
            // One point makes no curve, so the copies are dropped and the region stays single.
            if (series.size() < 2) return;
            // The ids must come back in the order of `others`, as they are dealt out one by one to
            // the entries without an id.
            QList<MeasurementStore::Id> added = store.Join(step, {}, others);
            for (PhaseRegion& one : series)
                if (!one.id) one.id = added.takeFirst();
            m_manager.AddROIDataSeries(place.studyUid, series);
        });
}

// When the region that the reader drew was dragged, moves its copies in the other phases by the same
// distance. A copy that is dragged moves alone, since organs move from phase to phase.
void MultiPhase::regionDragged() {
    // Emptied at once, so that a later release of the mouse does not move the copies again.
    const auto [region, before] = std::exchange(m_grabbed, {});
    MeasurementStore& store = m_parts.data.measurements;
    const MeasurementEntry* now = store.At(region);
    // Equal points mean a click without a drag. With another number of points there is no
    // counterpart for each point.
    if (!now || now->points == before.points || now->points.size() != before.points.size()) return;
    const TROIDataSeries series = m_manager.SeriesOf(region);
    const auto leader = std::find_if(series.begin(), series.end(),
                                     [](const PhaseRegion& one) { return one.isDrawnByReader; });
    // Sets made by joinRegions have no region marked as drawn; there the first one leads.
    if (series.isEmpty() || (leader == series.end() ? series.first() : *leader).id != region) return;

    Sampling sampling;
    QList<MeasurementStore::Id> others;
    for (const PhaseRegion& one : series) {
        const MeasurementEntry* other = store.At(one.id);
        const auto place =
            other && one.id != region ? m_parts.studies.Find(other->sopUid, other->frame) : std::nullopt;
        // Deleted copies, images that are gone and the dragged region itself are left out here.
        if (!place || other->points.size() != now->points.size()) continue;
        Sampling::Phase phase{m_parts.studies.Files(place->series)->entries[place->image], *other};
        // Each point moves by its own difference: if a corner went from (10, 10) to (13, 8), the
        // same corner of a copy goes from (20, 15) to (23, 13). A copy that was moved alone keeps
        // its offset, and changes of shape are carried over.
        for (int i = 0; i < now->points.size(); ++i)
            phase.region.points[i] += now->points[i] - before.points[i];
        sampling.phases << phase;
        // Grows in step with sampling.phases, so that others[i] belongs to samples[i].
        others << one.id;
    }
    // `moved` is a copy, because `now` points into the store and may not be valid later.
    RunInBackground(
        this, [sampling] { return sampling.Run(); },
        [=, &store, moved = now->points, step = store.LastStep()](const auto& outcome) {
            const QList<Sampling::Sample> samples = outcome.ValueOr();
            if (samples.isEmpty() || !store.At(region) || store.At(region)->points != moved)
                return;  // the drag was undone, or has gone on
            QList<MeasurementStore::Id> ids;
            QList<MeasurementEntry> entries;
            for (int i = 0; i < samples.size(); ++i) {
                if (!samples[i].IsMeasured()) continue;
                ids << others[i];
                entries << samples[i].region;
            }
            // Joined to the step of the drag instead of making a new one. Copies that could not be
            // measured stay where they were.
            store.Join(step, ids, entries);
        });
}

// Stored regions do not say which of them belong together. So regions at the same place in several phases are
// taken as one.
void MultiPhase::joinRegions(const QString& studyUid) {
    // `number` is the index in the phase, used when positions are missing.
    struct Found {
        MeasurementStore::Id id;
        SeriesEntry image;
        FramePlane plane;
        int number;
    };
    const MeasurementStore& store = m_parts.data.measurements;
    QList<QList<Found>> phases;
    for (const SeriesPlace& phase : presentPhases(studyUid)) {
        phases.emplaceBack();
        const auto files = m_parts.studies.Files(phase);
        const auto planes = m_parts.studies.Planes(phase);
        // Regions that already belong to a set are passed over, so grouping again does not join
        // them twice.
        for (int i = 0; i < files->entries.size(); ++i)
            for (const MeasurementStore::Id id :
                 store.Of(files->entries[i].sopInstanceUid, files->entries[i].frame))
                if (store.At(id)->IsRegion() && m_manager.SeriesOf(id).isEmpty())
                    phases.last() << Found{id, files->entries[i], planes->at(size_t(i)), i};
    }
    const auto isSame = [&store](const Found& a, const Found& b) {
        // The points must be exactly equal, so a copy that was moved alone is not recognised.
        if (store.At(a.id)->kind != store.At(b.id)->kind || store.At(a.id)->points != store.At(b.id)->points)
            return false;
        const auto distance = SliceNearestTo(a.plane.position, {b.plane});
        // The distance needs both positions; otherwise equal numbers must do.
        return a.plane.valid && distance ? distance->distance < samePlace : a.number == b.number;
    };
    // Searches only the phases after `first` and removes what it finds, so a region belongs to at
    // most one set and the list being walked is not changed. With the same region in phases 0, 1
    // and 2, the first pass takes all three and leaves none to start another set.
    for (int first = 0; first < phases.size(); ++first)
        for (const Found& region : phases[first]) {
            QList<Found> series{region};
            for (int other = first + 1; other < phases.size(); ++other) {
                const auto same = std::find_if(phases[other].begin(), phases[other].end(),
                                               [&](const Found& one) { return isSame(region, one); });
                if (same == phases[other].end()) continue;
                series << *same;
                phases[other].erase(same);
            }
            if (series.size() < 2) continue;
            // Run for the times alone; the values already stored are not replaced.
            Sampling sampling;
            for (const Found& one : series) sampling.phases << Sampling::Phase{one.image, *store.At(one.id)};
            RunInBackground(
                this, [sampling] { return sampling.Run(); },
                [=, this](const auto& outcome) {
                    const QList<Sampling::Sample> samples = outcome.ValueOr();
                    TROIDataSeries joined;
                    // Regions deleted meanwhile are left out. When the run gives no samples,
                    // value(i) yields an empty time and the regions are still linked.
                    for (int i = 0; i < series.size(); ++i)
                        if (m_parts.data.measurements.At(series[i].id))
                            joined << PhaseRegion{.id = series[i].id, .time = samples.value(i).time};
                    if (joined.size() > 1) m_manager.AddROIDataSeries(studyUid, joined);
                });
        }
}
