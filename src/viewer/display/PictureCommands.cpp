/*
 * Offers the commands that change how the picture of the active view looks: colours, flips, turns,
 * zoom and filters. Tables supply the repeated entries of the menus, and a row's value is captured
 * by the lambdas of its command. Commands look up the active view or tile when they run, so
 * nothing about the picture is stored here. A change goes to the display of that picture first;
 * then changed() calls RefreshOtherViews, which updates the other views and tiles that show the
 * same series or image.
 */
#include "viewer/display/PictureCommands.h"

#include <QCursor>
#include <QMenu>
#include <cmath>

#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "viewer/ViewPool.h"
#include "viewer/ViewerParts.h"
#include "viewer/display/SelectRotationDialog.h"

namespace {

const QString ColourMenu = QStringLiteral("LUTPopup"), TurnMenu = QStringLiteral("RotatePopup"),
              ZoomMenu = QStringLiteral("ZoomPopup"), FilterMenu = QStringLiteral("FilterPopup");

// The number goes to SetColorScheme as it stands and also decides which entry is marked, so it has
// to be unique. A minus selects the negative of a scheme: 2 is "Hot" and -2 is "Hot Negative".
struct Scheme {
    const char *name, *caption;
    int number;
};
constexpr Scheme schemes[] = {{"SchwarzWei1", "Grey", 1},
                              {"Negativ1", "Grey Negative", -1},
                              {"Hot1", "Hot", 2},
                              {"HotNegativ1", "Hot Negative", -2},
                              {"Hotiron1", "Hotiron", 8},
                              {"Rainbow1", "Rainramp", 3},
                              {"GEColor1", "GE_Color", 4},
                              {"Gold1", "Gold", 5},
                              {"NIH1", "NIH", 9},
                              {"NIHIce1", "NIH_Ice", 6},
                              {"Bone1", "Bone", 10},
                              {"Cardiac1", "Cardiac", 7},
                              {"Spektrum1", "Spectrum", 13},
                              {"Blackbody1", "Blackbody", 11}};

// The degrees are added to the present angle. They alone count, not the digits in the name:
// "N45Drehung1" turns by 90 degrees.
struct Turn {
    const char *name, *caption, *icon;
    int degrees;
};
constexpr Turn turns[] = {{"N45Drehung1", "Rotate 90° Clockwise", "rotate-right", 90},
                          {"N90Drehung1", "Rotate 180°", "rotate", 180},
                          {"N135Drehung1", "Rotate 270° Clockwise", "rotate-left", 270}};

// The percentage is used both to set the zoom and to find the marked entry, so "0.33X" is 33 in
// both places.
struct Zoom {
    const char *name, *caption;
    int percent;
};
constexpr Zoom zooms[] = {{"N033X1", "0.33X", 33}, {"N05X1", "0.5X", 50}, {"N1X1", "1X (Original)", 100},
                          {"N15X1", "1.5X", 150},  {"N2X1", "2X", 200},   {"N25X1", "2.5X", 250},
                          {"N31", "3X", 300}};

// Several command names can stand in one string, separated by single spaces. The member pointer
// lets one loop serve all filters, provided that they take the same arguments.
struct FilterEntry {
    const char *names, *caption;
    void (ViewDisplay::*apply)(int, bool);
};
constexpr FilterEntry filterEntries[] = {
    {"Sharpen1 Sharpen2", "Sharpen", &ViewDisplay::DCMSharpenImage},
    {"EdgeEnhance1 EdgeEnhance2", "Edge Enhance", &ViewDisplay::DCMEdgeEnhance},
    {"Soften1 NoiseReduction1", "Noise Reduction", &ViewDisplay::DCMSoftenImage},
    {"Blur1 Blur2", "Blur", &ViewDisplay::DCMBlurImage},
    {"LowPass LowPass51", "Low Pass", &ViewDisplay::DCMLowPassFilter},
    {"HighPass1 LowPass101", "High Pass", &ViewDisplay::DCMHighPassFilter}};

// The grey scheme that counts as unchanged: -1 for an image with Monochrome 1, otherwise 1. The
// colour button is marked only when the scheme departs from it.
int naturalScheme(const TdView& view) {
    return view.DicomData().Monochrome == 1 ? -1 : 1;
}

}  // namespace

void RefreshOtherViews(const ViewPool& views, const TdView& changed) {
    // Scope 1 limits the change to a single image, and then the keys must match. With another
    // scope the same series is enough.
    const bool forImage = changed.Display().Scope() == 1;
    const auto follows = [&](const TdView* part) {
        // The picture that was changed is passed over, and so are views and tiles without a file.
        if (part == &changed || part->Filename().isEmpty()) return false;
        return forImage ? part->Key() == changed.Key()
                        : part->DicomData().SerInstUID == changed.DicomData().SerInstUID;
    };
    // The view itself is tested along with its tiles, so untiled views, whose list of tiles is
    // empty, are covered by the same loop.
    for (TdView* view : views.Views())
        for (TdView* part : QList{view} + view->Tiles())
            if (follows(part)) part->UpdateView();
}

PictureCommands::PictureCommands(const ViewerParts& parts) : m_window(parts.window), m_views(parts.views) {
    addColours(parts.commands);
    addTurns(parts.commands);
    addZoom(parts.commands);
    addFilters(parts.commands);
}

// Fetched anew on each call. A caller that needs the same picture throughout, such as flip, keeps
// the reference.
TdView& PictureCommands::shown() const {
    return *m_views.ActiveView()->GetActiveView();
}

ViewDisplay& PictureCommands::display() const {
    return shown().Display();
}

bool PictureCommands::hasPicture() const {
    return shown().HasImage();
}

// Must come after the change, as the other views are updated from here at once.
void PictureCommands::changed() const {
    RefreshOtherViews(m_views, shown());
}

// --- colours

bool PictureCommands::hasOwnColours() const {
    return hasPicture() && shown().DicomData().HasGreyValues() &&
           display().ColorScheme() != naturalScheme(shown());
}

void PictureCommands::addColours(CommandTable& commands) {
    QMenu* menu = commands.AddMenu(ColourMenu, "Colour Schemes", {}, true);
    commands.Add({.names = {"Farbschemata1", "LUTBtn"},
                  .caption = "Colour Schemes",
                  .icon = "palette",
                  .run = [menu] { menu->popup(QCursor::pos()); },
                  .enabled = [this] { return hasPicture(); },
                  .checked = [this] { return hasOwnColours(); },
                  .shortCaption = "Colour"});
    // Schemes are offered for images with grey values only. The check mark needs just a picture,
    // so it can also stand on an entry that is disabled.
    for (const Scheme& scheme : schemes)
        commands.Add({.names = {scheme.name},
                      .caption = scheme.caption,
                      .menu = ColourMenu,
                      .group = "colourScheme",
                      .run =
                          [this, number = scheme.number] {
                              // The scheme is set before the others are told, so that they do not
                              // update with the old one.
                              display().SetColorScheme(number);
                              changed();
                          },
                      .enabled = [this] { return hasPicture() && shown().DicomData().HasGreyValues(); },
                      .checked =
                          [this, number = scheme.number] {
                              return hasPicture() && display().ColorScheme() == number;
                          }});
}

// --- flips and turns

void PictureCommands::addTurns(CommandTable& commands) {
    QMenu* menu = commands.AddMenu(TurnMenu, "Flip/Rotate", {}, true);
    const auto possible = [this] { return hasPicture(); };
    // Has no test for a picture of its own, so callers ask hasPicture() first.
    const auto isTurned = [this] {
        return display().ImageFlipRight() || display().ImageFlipDown() || display().ImageRotationAngle() != 0;
    };
    commands.Add({.names = {"SpiegelnDrehen1", "AdjustBtn"},
                  .caption = "Flip/Rotate",
                  .icon = "flip-horizontal",
                  .run = [menu] { menu->popup(QCursor::pos()); },
                  .enabled = possible,
                  .checked = [this, isTurned] { return hasPicture() && isTurned(); },
                  .shortCaption = "Rotate"});
    commands.Add({.names = {"Original1"},
                  .caption = "Reset",
                  .icon = "reset",
                  .menu = TurnMenu,
                  .run =
                      [this] {
                          // Clears both flips and the angle together. Turning back by hand would
                          // leave a flip in place.
                          display().ResetFlipAndAngle();
                          changed();
                      },
                  .enabled = possible});
    commands.Add({.names = {"Vertikalspiegel1"},
                  .caption = "Flip Horizontally",
                  .icon = "flip-horizontal",
                  .menu = TurnMenu,
                  .run = [this] { flip(true); },
                  .enabled = possible});
    commands.Add({.names = {"Horizontalspiegeln1"},
                  .caption = "Flip Vertically",
                  .icon = "flip-vertical",
                  .menu = TurnMenu,
                  .run = [this] { flip(false); },
                  .enabled = possible});
    // The turns are relative, so choosing the same entry twice turns twice: 90 and again 90 give
    // 180 degrees.
    for (const Turn& turn : turns)
        commands.Add({.names = {turn.name},
                      .caption = QString::fromUtf8(turn.caption),
                      .icon = turn.icon,
                      .menu = TurnMenu,
                      .run = [this, degrees = turn.degrees] { this->turn(degrees); },
                      .enabled = possible});
    commands.Add({.names = {"Winkelangeben1"},
                  .caption = "Enter Angle",
                  .icon = "angle",
                  .menu = TurnMenu,
                  .run =
                      [this] {
                          TSelectRotationDialog dialog(&m_window);
                          dialog.CenterOnMonitorFromMousePosition();
                          // Events go on while the dialog is open, and another image can come into
                          // the view. The angle is applied only if the image is still the one for
                          // which it was asked.
                          const QString image = shown().State().sopInstanceUid();
                          if (dialog.ShowModal() == QDialog::Accepted &&
                              shown().State().sopInstanceUid() == image)
                              turn(dialog.Degrees());
                      },
                  .enabled = possible});
}

void PictureCommands::turn(int degrees) {
    // The sum is passed on without being reduced: at 270 degrees, a turn of 180 hands 450 to the
    // display.
    display().SetImageRotationAngle(display().ImageRotationAngle() + degrees);
    changed();
}

// Flips the picture as it is seen. Since the view flips before it turns, the axes are exchanged for a picture
// that lies on its side.
void PictureCommands::flip(bool leftAndRight) {
    TdView& view = shown();
    // The angle is counted in quarter turns, and an odd count means that the picture lies on its
    // side: 90 gives 1 and 270 gives 3, but 180 gives 2. The test is against 0, not 1, because the
    // remainder of a negative odd number is -1.
    const bool onItsSide = int(std::nearbyint(view.Display().ImageRotationAngle() / 90)) % 2 != 0;
    // At 90 degrees, a flip of left and right has both values true, so the branch below changes
    // the flip down instead. At 0 or 180 degrees it changes the flip right.
    if (leftAndRight != onItsSide)
        view.Display().SetImageFlipRight(!view.Display().ImageFlipRight());
    else
        view.Display().SetImageFlipDown(!view.Display().ImageFlipDown());
    changed();
}

// --- zoom

void PictureCommands::addZoom(CommandTable& commands) {
    commands.AddMenu(ZoomMenu, "Zoom", {}, true);
    const auto possible = [this] { return hasPicture(); };
    commands.Add({.names = {"Optimal1"},
                  .caption = "Fit",
                  .menu = ZoomMenu,
                  .run =
                      [this] {
                          // This flag belongs to the active view as a whole, whereas the fit is
                          // set for the display of its active tile.
                          m_views.ActiveView()->FForcePSScaleToFit = true;
                          display().SetFitInZoom(true);
                          changed();
                      },
                  .enabled = possible,
                  .checked = [this] { return hasPicture() && display().FitInZoom(); }});
    for (const Zoom& zoom : zooms)
        commands.Add({.names = {zoom.name},
                      .caption = zoom.caption,
                      .menu = ZoomMenu,
                      .run =
                          [this, percent = zoom.percent] {
                              display().AdjustImageToZoomPct(percent);
                              changed();
                          },
                      .enabled = possible,
                      .checked =
                          [this, percent = zoom.percent] {
                              // A fitted picture can happen to have one of these percentages, for
                              // example 100. Without the test for the fit, "Fit" and "1X
                              // (Original)" would both be marked.
                              return hasPicture() && !display().FitInZoom() &&
                                     display().ImageZoomPct() == percent;
                          }});
}

// --- filters

void PictureCommands::addFilters(CommandTable& commands) {
    QMenu* menu = commands.AddMenu(FilterMenu, "Filter", {}, true);
    const auto possible = [this] { return hasPicture(); };
    commands.Add({.names = {"miFilter", "FilterBtn"},
                  .caption = "Set Filter",
                  .icon = "filter",
                  .run = [menu] { menu->popup(QCursor::pos()); },
                  .enabled = possible,
                  .checked = [this] { return hasPicture() && shown().State().filters.any(); },
                  .shortCaption = "Filter"});
    // Splitting "Sharpen1 Sharpen2" gives two names for one command, so both start the same
    // filter.
    for (const FilterEntry& filter : filterEntries)
        commands.Add({.names = QString(filter.names).split(' '),
                      .caption = filter.caption,
                      .menu = FilterMenu,
                      .run =
                          [this, apply = filter.apply] {
                              (display().*apply)(1, false);
                              changed();
                          },
                      .enabled = possible});
    commands.AddSeparator(FilterMenu);
    commands.Add({.names = {"Reset1", "Reset2"},
                  .caption = "Reset",
                  .menu = FilterMenu,
                  .run =
                      [this] {
                          // Takes back all filters in one go; the command is enabled only while at
                          // least one is set.
                          display().DCMResetAllFilter();
                          changed();
                      },
                  .enabled = [this] { return hasPicture() && shown().State().filters.any(); }});
}
