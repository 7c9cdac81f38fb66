/*
 * Fills the command table with the switches, tilings, scope and resets of the views, and keeps the
 * choice behind the shared switches. That choice has two sources: the reader's own, held partly
 * here and partly in the custom settings, and a rule that can replace it for one study. The
 * setters write both and call apply, which works out the choice for every view in the pool and
 * hands it to applyTo. A study that comes into a view later gets its choice through the StudyComes
 * signal.
 */
#include "viewer/display/ViewCommands.h"

#include <QSet>

#include "core/Config.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "picture/states/PresentationState.h"
#include "ui/CommandTable.h"
#include "ui/controls/QuietNotice.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SortTypes.h"
#include "viewer/ViewPool.h"
#include "viewer/display/PictureCommands.h"

namespace {

struct Tiles {
    const char* name;
    int columns, rows;
};
// Caption and tick are built from columns and rows, so the entry with 3 and 2 reads "3X2". The
// name only identifies the command and is not parsed.
constexpr Tiles tileEntries[] = {{"N1X11", 1, 1}, {"N2X11", 2, 1}, {"N1X21", 1, 2}, {"N2X21", 2, 2},
                                 {"N3X11", 3, 1}, {"N1X31", 1, 3}, {"N3X21", 3, 2}, {"N2X31", 2, 3},
                                 {"N3X31", 3, 3}, {"N4X11", 4, 1}, {"N4X31", 4, 3}, {"N3X41", 3, 4},
                                 {"N4X41", 4, 4}, {"N5x52", 5, 5}};

TCustomSettings& settings() {
    return *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
}

}  // namespace

ViewCommands::ViewCommands(CommandTable& commands, ViewPool& views, StudyModel& studies,
                           SeriesPlacement& placement, ReadingData& data)
    : m_views(views), m_studies(studies), m_placement(placement), m_data(data) {
    addSwitches(commands);
    addTiles(commands);
    addScope(commands);
    addResets(commands);
    // Only the field is set here; a view takes it over when applyTo next runs for it. A rule is
    // left alone, so a ruled study keeps its own setting for texts.
    connect(&studies, &StudyModel::Opened, this, [this] { m_texts = true; });
    connect(&placement, &SeriesPlacement::StudyComes, this, &ViewCommands::applyTo);
    // The scope "Image" holds only for the study for which it was chosen.
    connect(&placement, &SeriesPlacement::MainStudyChanged, this, [this] { m_scope = 0; });
}

// --- texts, overlays, shutters, and windows from the file

void ViewCommands::addSwitches(CommandTable& commands) {
    // The click inverts what the active study shows, not the reader's own choice. With own texts
    // on and a rule that turns them off, shown() gives false, so the click sets true in both.
    commands.Add({.names = {"Overlay1", "OverlayBtn"},
                  .caption = "Text Overlay",
                  .icon = "texts",
                  .run = [this] { SetTexts(!shown().texts); },
                  .checked = [this] { return shown().texts; },
                  .shortCaption = "Texts"});
    commands.Add({.names = {"BitmapOverlay1"},
                  .caption = "Bitmap Overlay",
                  .run = [this] { SetBitmapOverlay(!shown().bitmapOverlay); },
                  .checked = [this] { return shown().bitmapOverlay; }});
    commands.Add({.names = {"miEmbeddedShutters"},
                  .caption = "Embedded Shutters",
                  .run =
                      [this] {
                          // A reference into the settings, so the flip changes the value there.
                          // This switch is not part of ViewChoice: no rule covers it, and it goes
                          // to the views directly instead of through apply.
                          bool& show = settings().ShowEmbeddedShutters;
                          show = !show;
                          for (TdView* view : m_views.Views()) view->Display().SetShowEmbeddedShutters(show);
                      },
                  .checked = [] { return settings().ShowEmbeddedShutters; }});
    commands.Add({.names = {"VOILUT1"},
                  .caption = "VOI LUT",
                  .run = [this] { SetVoiLut(!shown().voiLut); },
                  .checked = [this] { return shown().voiLut; }});
    // Auto contrast is not part of ViewChoice either, so click and tick read the flag of the
    // active view.
    commands.Add({.names = {"Autokontrast1"},
                  .caption = "Auto Contrast",
                  .run = [this] { setAutoContrast(!m_views.ActiveView()->FAutoContrast); },
                  .checked = [this] { return m_views.ActiveView()->FAutoContrast; }});
}

// The values are given by position, so their order must match the members of ViewChoice. Texts and
// scope live in this object, the other two in the custom settings.
ViewChoice ViewCommands::Own() const {
    return {m_texts, settings().ShowBitmapOverlays, settings().ApplyEmbeddedVOILut, m_scope};
}

// An empty UID must not match. EndRule leaves m_ruledStudy empty and m_rule at its defaults;
// without the first test, an empty UID would get those defaults instead of the reader's own
// choice.
ViewChoice ViewCommands::ChoiceFor(const QString& studyUid) const {
    return !studyUid.isEmpty() && studyUid == m_ruledStudy ? m_rule : Own();
}

ViewChoice ViewCommands::shown() const {
    return ChoiceFor(m_studies.ActiveStudyUid());
}

// Writes the rule as well, or the click would not change a ruled study. While no rule is set, the
// value in m_rule has no effect, since ChoiceFor skips it and Rule replaces it as a whole. The
// three setters below work the same way.
void ViewCommands::SetTexts(bool show) {
    m_texts = m_rule.texts = show;
    apply();
}

void ViewCommands::SetBitmapOverlay(bool show) {
    settings().ShowBitmapOverlays = m_rule.bitmapOverlay = show;
    apply();
}

void ViewCommands::SetVoiLut(bool use) {
    settings().ApplyEmbeddedVOILut = m_rule.voiLut = use;
    apply();
}

// Any value but 1 counts as 0, so 2 or -1 mean the series.
void ViewCommands::SetScope(int scope) {
    m_scope = m_rule.scope = scope == 1 ? 1 : 0;
    apply();
}

// There is one rule at a time. A rule for a second study replaces the first, and apply then takes
// the views of the first study back to the reader's own choice.
void ViewCommands::Rule(const QString& studyUid, const ViewChoice& choice) {
    m_ruledStudy = studyUid;
    m_rule = choice;
    apply();
}

void ViewCommands::apply() {
    for (TdView* view : m_views.Views()) {
        // A view without a study follows the active one, and so also its rule, instead of falling
        // back to Own().
        const QString studyUid = m_placement.PlaceOf(view).studyUid;
        applyTo(view, studyUid.isEmpty() ? m_studies.ActiveStudyUid() : studyUid);
    }
    // Sent after every apply, also when the scope is the same as before, so receivers must cope
    // with repeats.
    emit ScopeChanged(shown().scope);
}

void ViewCommands::applyTo(TdView* view, const QString& studyUid) {
    const ViewChoice choice = ChoiceFor(studyUid);
    ViewDisplay& display = view->Display();
    // Two flags with similar names: ShowOverlay() is compared with the choice for texts,
    // State().showOverlay with the one for the bitmap overlay.
    if (display.ShowOverlay() != choice.texts) display.SetShowOverlay(choice.texts);
    if (display.State().showOverlay != choice.bitmapOverlay)
        display.SetShowBitmapOverlay(choice.bitmapOverlay);
    display.SetUseVoiLut(choice.voiLut);
    // DynWindow is touched only when the scope really changes, so a value set elsewhere outlives a
    // repeated apply. A new setting has to go above this return, or it is skipped whenever the
    // scope stays the same.
    if (display.Scope() == choice.scope) return;
    display.SetScope(choice.scope);
    view->DynWindow = choice.scope == 0;
}

void ViewCommands::setAutoContrast(bool on) {
    m_data.autoContrast = on;
    // Only views that hold the active study are changed; the others keep their flag.
    const QString study = m_studies.ActiveStudyUid();
    for (TdView* view : m_views.Views()) {
        if (m_placement.PlaceOf(view).studyUid != study) continue;
        // The view and its tiles get the flag before the first update, so no update runs while
        // they disagree.
        view->FAutoContrast = on;
        for (TdView* tile : view->Tiles()) tile->FAutoContrast = on;
        view->UpdateView();
        for (TdView* tile : view->Tiles()) tile->UpdateView();
    }
}

// --- tiles

void ViewCommands::addTiles(CommandTable& commands) {
    const QString menu = "miTilesOfImage";
    commands.AddMenu(menu, "Images in the View", {}, true);
    // The lambdas copy the entry and the text, since they run long after the loop has ended.
    for (const Tiles& entry : tileEntries)
        commands.Add({.names = {entry.name},
                      .caption = QStringLiteral("%1X%2").arg(entry.columns).arg(entry.rows),
                      .menu = menu,
                      .run = [this, entry] { tile(entry.columns, entry.rows); },
                      .enabled = [this] { return !m_views.ActiveView()->Filename().isEmpty(); },
                      .checked =
                          [this, text = QStringLiteral("%1X%2").arg(entry.columns).arg(entry.rows)] {
                              // The tick compares texts, so the pattern above has to match what
                              // GetTilingAsString returns, capital X included.
                              return m_views.ActiveView()->GetTilingAsString() == text;
                          }});
}

void ViewCommands::tile(int columns, int rows) {
    TdView* view = m_views.ActiveView();
    view->SetTiling(columns, rows);
    view->Set_DCMtool(view->Tool());
    view->UpdateView();
}

// --- scope

void ViewCommands::addScope(CommandTable& commands) {
    const QString menu = "ScopePopup";
    commands.AddMenu(menu, "Scope", {}, true);
    const char* names[] = {"Series2", "Image4"};
    const char* captions[] = {"Series", "Image"};
    const char* icons[] = {"scope-series", "scope-image"};
    // The value is the index into the three arrays and also the scope itself, so the arrays must
    // keep the order 0 for the series, 1 for the image.
    for (const int value : {0, 1})
        commands.Add({.names = {names[value]},
                      .caption = captions[value],
                      .icon = icons[value],
                      .menu = menu,
                      .group = "scope",
                      .run = [this, value] { SetScope(value); },
                      .checked = [this, value] { return shown().scope == value; }});
}

// --- resets

void ViewCommands::addResets(CommandTable& commands) {
    // Looks up the active view each time it is asked, so the commands follow a change of the
    // active view.
    const auto possible = [this] { return !m_views.ActiveView()->Filename().isEmpty(); };
    commands.Add({.names = {"ClearPresentationState1"},
                  .caption = "Clear Presentation State",
                  .run =
                      [this] {
                          TdView* view = m_views.ActiveView();
                          clearPresentationState(*view);
                          // The same series may be open in other views and tiles. They are found
                          // by the series UID and drop their windows too, or they would go on
                          // showing the cleared ones.
                          const QString series = view->DicomData().SerInstUID;
                          for (TdView* other : m_views.Views())
                              for (TdView* part : QList{other} + other->Tiles()) {
                                  if (part->DicomData().SerInstUID != series) continue;
                                  part->FUseLastWindowValues = false;
                                  part->Display().SetWindows({});
                                  part->UpdateView();
                              }
                      },
                  .enabled = possible});
    commands.Add({.names = {"Rcksetzen1", "actReset", "ResetBtn"},
                  .caption = "Reset current View",
                  .icon = "reset",
                  .run = [this] { resetView(); },
                  .enabled = possible,
                  .shortCaption = "Reset"});
    commands.Add({.names = {"ClearView1"},
                  .caption = "Clear current View",
                  .run = [this] { m_placement.ClearView(m_views.ActiveView()); },
                  .enabled = possible});
}

// Removes windows, zoom, turns and measurements of the series. The filters stay.
void ViewCommands::clearPresentationState(TdView& view) {
    // The view may have no such object. Groups that are not in this mask stay as they are.
    if (TdcmPRObj* state = view.PR()) state->Clear(PRGroup::Area | PRGroup::Window | PRGroup::Turn);
    QSet<QString> images;
    // Without files the set stays empty, so no measurement matches and the method ends before the
    // notice.
    if (view.Files())
        for (const SeriesEntry& entry : view.Files()->entries) images.insert(entry.sopInstanceUid);
    // Measurements name their image, not their series, so they are matched by the image UIDs,
    // which also finds those on images not displayed. The ids are gathered first, so that the
    // store does not change while it is being walked.
    QList<MeasurementStore::Id> gone;
    for (const MeasurementStore::Id id : m_data.measurements.All())
        if (images.contains(m_data.measurements.At(id)->sopUid)) gone << id;
    if (gone.isEmpty()) return;
    m_data.measurements.Remove(gone);
    // The reader is told, since most of the deleted measurements may be on images out of sight.
    TellQuietly(&m_views, &view,
                FillPlaceholders(TNyLocalize::Localize("MeasurementsGone",
                                                       "Measurements removed: %d. “Undo” brings them back."),
                                 {QString::number(gone.size())}));
}

// Goes further than the command that clears the presentation state: sort order, flip, angle and
// zoom are reset too. The windows are reset in this view and its tiles, then the other views are
// refreshed once.
void ViewCommands::resetView() {
    TdView* view = m_views.ActiveView();
    const SeriesPlace place = m_placement.PlaceOf(view);
    clearPresentationState(*view);
    // The sort type is set for the place of the series, not for the view, and goes back to the one
    // from the settings.
    m_studies.SetSortType(place, SortTypeOfSettings());
    // Tiles have displays of their own, so resetting the view alone would leave them as they were.
    QList<TdView*> parts{view};
    parts += view->Tiles();
    for (TdView* part : parts) {
        part->Display().ResetFlipAndAngle();
        part->Display().ResetWindowValues();
        part->Display().SetFitInZoom(true);
        part->UpdateView();
    }
    RefreshOtherViews(m_views, *view->GetActiveView());
}
