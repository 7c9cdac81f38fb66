/*
 * Marks in the other visible views where the active view's image lies. Draw does the whole work:
 * it takes the image from the active view or its active tile and hands the DICOM data to the scout
 * panel and to each view's marking, or clears the marking. Changes of view, series or grid call it
 * directly, while StateChanged and Painted pass through imageChanged, which compares the image
 * with m_drawn. Mode and thickness live in the settings and are copied to the views after each
 * change.
 */
#include "viewer/reading/ScoutLines.h"

#include "core/Config.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "ui/CommandTable.h"
#include "viewer/ActiveView.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/reading/ScoutPanel.h"

namespace {

constexpr int defaultThickness = 2, largestThickness = 4;

TAdditionalSettings& settings() {
    return *TConfig::GetInstance()->GetInfo()->GetAdditionalSettings();
}

// The setting ScoutLineMode counts the modes from 1, TScoutLineMode counts them from 0.
TScoutLineMode modeOfSettings() {
    const int mode = settings().ScoutLineMode;
    // Every value other than 1 and 2 gives slBoth, so an unknown setting still draws lines.
    return mode == 1 ? slPlaneProjection : mode == 2 ? slPlaneIntersection : slBoth;
}

int thicknessOfSettings() {
    const int pixels = settings().ScoutLineThickness;
    // A value out of range becomes the default and not the nearest limit: 7 gives 2, not 4.
    return pixels >= 1 && pixels <= largestThickness ? pixels : defaultThickness;
}

}  // namespace

ScoutLines::ScoutLines(CommandTable& commands, ViewPool& views, ActiveView& active,
                       SeriesPlacement& placement, ScoutPanel& panel)
    : m_views(views), m_active(active), m_panel(panel) {
    addCommands(commands);
    applySettings();
    connect(&active, &ActiveView::Changed, this, &ScoutLines::Draw);
    connect(&active, &ActiveView::StateChanged, this, &ScoutLines::imageChanged);
    // Tiles can get their images after their view has sent StateChanged.
    connect(&active, &ActiveView::Painted, this, &ScoutLines::imageChanged);
    connect(&placement, &SeriesPlacement::SeriesShown, this, &ScoutLines::Draw);
    connect(&views, &ViewPool::GridChanged, this, &ScoutLines::Draw);
}

void ScoutLines::addCommands(CommandTable& commands) {
    const QString menu = "Scoutlines1";
    commands.AddMenu(menu, "Scoutlines", {}, true);
    const char* modes[] = {"Mode: Plane Projection", "Mode: Plane Intersection",
                           "Mode: Projection and Intersection"};
    // The mode is also the index of its caption, so the captions must keep the order of the enum.
    // Mode 1 gets the name ModePlane2 and is stored as 2, which modeOfSettings reads back as
    // slPlaneIntersection.
    for (int mode = slPlaneProjection; mode <= slBoth; ++mode)
        commands.Add({.names = {"ModePlane" + QString::number(mode + 1)},
                      .caption = modes[mode],
                      .menu = menu,
                      .group = "scoutLineMode",
                      .run = [this, mode] { setMode(mode); },
                      .checked = [mode] { return modeOfSettings() == mode; }});
    commands.AddSeparator(menu);
    const char* widths[] = {"Line Thickness 1 (light)", "Line Thickness 2 (medium)",
                            "Line Thickness 3 (strong)", "Line Thickness 4 (bold)"};
    for (int pixels = 1; pixels <= largestThickness; ++pixels)
        commands.Add({.names = {"LineThickness" + QString::number(pixels)},
                      .caption = widths[pixels - 1],
                      .menu = menu,
                      .group = "scoutLineThickness",
                      .run = [this, pixels] { setThickness(pixels); },
                      .checked = [pixels] { return thicknessOfSettings() == pixels; }});
}

void ScoutLines::setMode(int mode) {
    settings().ScoutLineMode = mode + 1;
    applySettings();
}

void ScoutLines::setThickness(int pixels) {
    settings().ScoutLineThickness = pixels;
    applySettings();
}

void ScoutLines::applySettings() {
    // The panel makes its view itself, outside the pool, so it is added to the list here.
    for (TdView* view : m_views.Views() + QList<TdView*>{&m_panel.View()}) {
        view->Marking().SetScoutLineMode(modeOfSettings());
        view->Marking().SetScoutLineThickness(thicknessOfSettings());
    }
}

void ScoutLines::SetActive(bool value) {
    m_on = value;
    // Switching off needs the drawing as well, as it is Draw that takes the lines away.
    Draw();
}

void ScoutLines::imageChanged() {
    const TdView* source = m_active.View()->GetActiveView();
    // A view can be painted again with the same image. Without the comparison each such signal
    // would mark all visible views anew.
    if (source->State().image && source->State().image->key != m_drawn) Draw();
}

void ScoutLines::Draw() {
    TdView* source = m_active.View()->GetActiveView();
    // Noted before any view is marked, so that a signal sent meanwhile finds the key equal and
    // does not start Draw again.
    m_drawn = source->State().image ? source->State().image->key : FrameKey{};
    // The panel gets the place even when the lines are off, as m_on counts for the views below.
    m_panel.ShowPlaceOf(source->DicomData());
    for (TdView* view : m_views.VisibleViews()) {
        if (view->Marking().Cursor3D()) continue;  // the 3D cursor draws its own marks
        // The active view itself gets no lines. It is compared as a whole, while the source may be
        // one of its tiles.
        if (m_on && view != m_active.View() && source->HasImage())
            view->Marking().SetScoutPilotDicomData(source->DicomData());
        else
            view->Marking().ClearImage();
    }
}
