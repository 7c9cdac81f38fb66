/*
 * Fills the menu for the image order and applies a choice to the series in the active view. The
 * rows of one table become checkable commands, and the lambdas of a command carry its sort type.
 * The mark in the menu is not stored here: shownOrder asks the study model each time, so the mark
 * follows the active view. A choice goes the other way, through sort into the model, and then the
 * view jumps to its first image.
 */
#include "viewer/display/ImageOrder.h"

#include <QCursor>
#include <QMenu>

#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SortTypes.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerParts.h"
#include "viewer/reading/ImageSteps.h"

namespace {

struct Order {
    const char *name, *caption;
    TSortDCMImage type;
};
constexpr Order orders[] = {{"Instancenumber1", "Instance number (up)", stInstanceNo},
                            {"Instancenumberreverse1", "Instance number (down)", stRevInstanceNo},
                            {"Instancetime1", "Instance time (up)", stInstanceTime},
                            {"Instancetimedown1", "Instance time (down)", stRevInstanceTime},
                            {"Sliceposition1", "Slice position (up)", stSlicePos},
                            {"Slicepositiondown1", "Slice position (down)", stRevSlicePos}};
const QString Menu = QStringLiteral("Seriessortorder1");

}  // namespace

ImageOrder::ImageOrder(const ViewerParts& parts)
    : m_views(parts.views), m_studies(parts.studies), m_placement(parts.placement), m_steps(parts.steps) {
    CommandTable& commands = parts.commands;
    QMenu* menu = commands.AddMenu(Menu, "Image sort order", {}, true);
    // Asked anew on each query, because another view can become active after the menu was built.
    const auto possible = [this] { return !m_views.ActiveView()->Filename().isEmpty(); };
    commands.Add({.names = {"miSortImages", "SortBtn"},
                  .caption = "Sort Images",
                  .icon = "sort",
                  .run = [menu] { menu->popup(QCursor::pos()); },
                  .enabled = possible,
                  .shortCaption = "Sort"});
    for (const Order& order : orders)
        commands.Add({.names = {order.name},
                      .caption = order.caption,
                      .menu = Menu,
                      .group = "imageOrder",
                      .run = [this, type = order.type] { sort(type); },
                      .enabled = possible,
                      .checked = [this, type = order.type] { return shownOrder() == type; }});
    commands.AddSeparator(Menu);
    commands.Add({.names = {"keep1"},
                  .caption = "Take over as default",
                  .menu = Menu,
                  .run = [this] { KeepSortType(shownOrder()); },
                  .enabled = possible});
}

// A series without an order of its own is sorted by instance number.
TSortDCMImage ImageOrder::shownOrder() const {
    const TSortDCMImage type = m_studies.SortType(m_placement.PlaceOf(m_views.ActiveView()));
    // Neither stNone nor stAquisitionNo has a row in the table. Without this mapping no entry
    // would be marked, and "keep1" would take over a type that the menu does not offer.
    return type == stNone || type == stAquisitionNo ? stInstanceNo : type;
}

void ImageOrder::sort(TSortDCMImage type) {
    const SeriesPlace place = m_placement.PlaceOf(m_views.ActiveView());
    // Without a place there is no series to hold the order, so model and view stay as they are.
    if (place.IsEmpty()) return;
    m_studies.SetSortType(place, type);
    // A position in the old order means nothing in the new one, so the view starts again at index
    // 0.
    m_steps.Jump(m_views.ActiveView(), 0);
}
