#include "viewer/display/MeasurementCommands.h"

#include <QKeySequence>

#include "database/SeriesSource.h"
#include "imageview/SelectedImages.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "ui/CommandTable.h"
#include "viewer/ViewPool.h"

MeasurementCommands::MeasurementCommands(CommandTable& commands, ViewPool& views, MeasurementStore& store,
                                         const SelectedImages& selected)
    : m_views(views), m_store(store), m_selected(selected) {
    addCommands(commands);
}

void MeasurementCommands::addCommands(CommandTable& commands) {
    const QString menu = "CopyMeasurement2";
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
                  .run = [this] { InsertFromClipboard(); },
                  .enabled = [this] { return !FAnnoClipbrdList.isEmpty() && shown()->HasImage(); }});
    commands.Add({.names = {"Clearallmeassurements1"},
                  .caption = "Clear measurements",
                  .run = [this] { clearAll(); },
                  .enabled = [this] { return !m_store.IsEmpty(); }});
    commands.Add({.names = {"Clearlastmeassurement1"},
                  .caption = "Clear last measurement",
                  .run = [this] { shown()->Marking().DeleteLastMeassurement(); },
                  .enabled = marked});
}

TdView* MeasurementCommands::shown() const {
    return m_views.ActiveView()->GetActiveView();
}

void MeasurementCommands::Undo() {
    m_store.Undo().undo();
}

void MeasurementCommands::Redo() {
    m_store.Undo().redo();
}

void MeasurementCommands::DeleteGrabbed() {
    shown()->Marking().Delete(shown()->Marking().ActiveEntry());
}

void MeasurementCommands::CopyCurrent() {
    FWidget = shown()->Marking().GetCurrentWidget();
}

void MeasurementCommands::PasteCurrent() {
    if (FWidget) shown()->Marking().SetWidget(*FWidget);
}

void MeasurementCommands::clearAll() {
    m_store.Remove(m_store.All());
}

// --- copies

QList<MeasurementEntry> MeasurementCommands::ofShownImage() const {
    QList<MeasurementEntry> entries;
    if (!shown()->HasImage()) return entries;
    const ViewState& state = shown()->State();
    for (const MeasurementStore::Id id : m_store.Of(state.sopInstanceUid(), state.frameNumber()))
        entries << *m_store.At(id);
    return entries;
}

void MeasurementCommands::insert(const QList<MeasurementEntry>& entries, const QString& sopUid, int frame) {
    for (const MeasurementEntry& entry : entries)
        m_store.Add(
            ShiftDuplicateMeasurement(CopiedTo(sopUid, entry.frame == 0 ? 0 : frame, entry), m_store));
}

void MeasurementCommands::InsertFromClipboard() {
    const ViewState& state = shown()->State();
    m_store.Undo().beginMacro({});
    insert(FAnnoClipbrdList, state.sopInstanceUid(), state.frameNumber());
    m_store.Undo().endMacro();
}

void MeasurementCommands::copyTo(Target target) {
    const QList<MeasurementEntry> entries = ofShownImage();
    const std::shared_ptr<const SeriesFiles> files = m_views.ActiveView()->Files();
    if (entries.isEmpty() || !files) return;
    const FrameKey source = shown()->Key();
    m_store.Undo().beginMacro({});
    for (const SeriesEntry& entry : files->entries) {
        const FrameKey picture = FrameKey::parse(entry.key);
        if (picture == source || (target == Target::SelectedImages && !m_selected.Contains(picture)))
            continue;
        insert(entries, entry.sopInstanceUid, entry.frame);
    }
    m_store.Undo().endMacro();
}
