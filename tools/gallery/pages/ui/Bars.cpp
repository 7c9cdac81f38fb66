/*
 * Builds the bars around the image area, a menu and the folding panels from made-up entries. Tools
 * and menu entries are first added to a CommandTable, which returns an action for each; the bars
 * then take these actions. The thumbnail bar is filled later, from the event loop, and its
 * thumbnails can be dragged onto a label that names the one it received. The table is a child of
 * the widget on its page and so lives as long as that does.
 */
#include <QDropEvent>
#include <QGridLayout>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QPainter>
#include <QVBoxLayout>

#include "Gallery.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/NyToolPanel.h"
#include "ui/ThumbBar.h"
#include "ui/controls/FoldPanel.h"
#include "ui/controls/SidePanel.h"
#include "ui/controls/ThumbDrag.h"

namespace {

// A made-up picture: a bright disc on black, its place given by the number.
QImage picture(int number) {
    // Numbers divisible by 3 give a wide picture, 200 by 120, the others a square one, so the bar
    // has to deal with both shapes.
    QImage image(200, number % 3 ? 200 : 120, QImage::Format_RGB32);
    image.fill(Qt::black);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(QColor(120 + 12 * number, 120 + 12 * number, 120 + 12 * number));
    // Disc and grey value grow with the number: 0 has its centre at x = 60, a half width of 30 and
    // grey 120; 4 has 100, 46 and 168.
    painter.drawEllipse(QPointF(60 + 10 * number, image.height() / 2), 30 + 4 * number, 50);
    return image;
}

void fill(TThumbBar& bar) {
    const QStringList names{"3-Plane Loc",      "Sag T2 frFSE S", "Sag T1 Flair", "Ax T2 frFSE S",
                            "Ax FRFSE PD long", "Loading",        "Loading"};
    // Starts from an empty bar and states the number of thumbnails before the first one is added.
    bar.Clear();
    bar.SetNumberOfThumbs(names.size());
    // The ids run from 1/0 to 7/0. The last two have an empty picture, as if still loading. The
    // counts are 9, 16, 23 and so on, except for the fourth, which belongs to a sequence group and
    // shows a text with a slash.
    for (int i = 0; i < names.size(); ++i)
        bar.AddThumbnail({.ID = QString("%1/0").arg(i + 1),
                          .Picture = i < 5 ? picture(i) : QImage(),
                          .Description = names[i],
                          .Count = i == 3 ? "12/480" : QString::number(7 * i + 9),
                          .IsMemberOfSequenceGroup = i == 3});
    bar.RefreshThumbs();
    // The id of the third thumbnail, so it has to come after the loop that adds it.
    bar.FocusThumb("3/0");
}

// Takes a dragged thumbnail and says which one it was.
class DropArea : public QLabel {
public:
    DropArea() : QLabel("Drop a thumbnail here") {
        setAcceptDrops(true);
        setAlignment(Qt::AlignCenter);
        setStyleSheet("background: black; color: #C8C8C8");
    }

protected:
    void dragEnterEvent(QDragEnterEvent* event) override {
        // Other drags are not accepted, and Qt then sends no drop for them.
        if (ThumbDrag::From(event->mimeData())) event->acceptProposedAction();
    }
    void dropEvent(QDropEvent* event) override {
        // The result is used without a test because dragEnterEvent has let in nothing but
        // thumbnails.
        setText("Series " + ThumbDrag::From(event->mimeData())->ThumbID);
    }
};

// Adds each tool to the table and puts the returned action on the panel, so that button and
// command share one state.
void addTools(CommandTable& table, TNyToolPanel& panel) {
    struct Tool {
        const char *name, *caption, *icon, *group;
    };
    const Tool tools[] = {{"ScrollBtn", "Stack", "stack", "tool"},
                          {"WindowDynBtn", "Window", "window", "tool"},
                          {"LUTBtn", "Colour", "palette", ""},
                          {"ToolsBtn", "Distance", "distance", "tool"},
                          {"ShortZoomBtn", "Magnifier", "magnifier", "tool"},
                          {"ZoomPanBtn", "Zoom/Pan", "zoom-pan", "tool"},
                          {"AdjustBtn", "Rotate", "rotate", ""},
                          {"TileBtn", "Layout", "layout", ""},
                          {"OverlayBtn", "Texts", "texts", "texts"},
                          {"ReportBtn", "Report", "report", ""},
                          {"PostProcBtn", "3D", "cube", ""},
                          {"ResetBtn", "Reset", "reset", ""}};
    // The menu has to exist before Angle is put into it and before the loop looks it up for the
    // button.
    table.AddMenu("Measuring", "Measuring", {}, true);
    table.Add(
        {.names = {"Angle"}, .caption = "Angle", .icon = "angle", .menu = "Measuring", .group = "tool"});
    for (const Tool& tool : tools) {
        QAction* action = table.Add(
            {.names = {tool.name}, .caption = tool.caption, .icon = tool.icon, .group = tool.group});
        // The Distance button alone gets the menu with further measuring tools; the others pass
        // null.
        panel.AddTool(tool.name, action,
                      QString(tool.name) == "ToolsBtn" ? table.Menu("Measuring") : nullptr);
    }
    // The states are set through the names given above, after the loop has added them: two buttons
    // are checked and one is disabled, so the panel shows each look.
    table.Find("ToolsBtn")->setChecked(true);
    table.Find("OverlayBtn")->setChecked(true);
    table.Find("ReportBtn")->setEnabled(false);
    panel.AddEndButton(table.Add({.names = {"CloseBtn"}, .caption = "Close", .icon = "close"}));
}

void addModes(CommandTable& table, TSidePanel& side) {
    const QStringList rows{"Sync|sync", "Bind|bind", "Scope|scope-series", "Lines|scout-lines",
                           "Off|sync-off"};
    // The part before the bar is both name and caption, the part behind it the icon:
    // Scope|scope-series gives the button Scope with the icon scope-series.
    for (const QString& row : rows)
        side.AddButton(table.Add({.names = {row.section('|', 0, 0)},
                                  .caption = row.section('|', 0, 0),
                                  .icon = row.section('|', 1),
                                  .group = "mode"}));
    // Follows the loop, so the mode is set when all five buttons are in place.
    side.SetToolbarMode(3);
}

}  // namespace

// The bars of the diagnostic window around an empty middle.
static const GalleryPage bars("bars", [] {
    auto* widget = new QWidget;
    auto* table = new CommandTable(widget);
    auto* side = new TSidePanel;
    auto* tools = new TNyToolPanel;
    auto* thumbs = new TThumbBar;
    addModes(*table, *side);
    addTools(*table, *tools);
    thumbs->SetActive(true);

    // Two columns and four rows: side panel and middle at the top, then thumbnails, a line and the
    // tools, each of these across both columns.
    auto* grid = new QGridLayout(widget);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setSpacing(0);
    grid->addWidget(side, 0, 0);
    grid->addWidget(new DropArea, 0, 1);
    grid->addWidget(thumbs, 1, 0, 1, 2);
    grid->addWidget(MakeLine(), 2, 0, 1, 2);
    grid->addWidget(tools, 3, 0, 1, 2);
    // The cell in the middle takes all extra space in both directions; the bars keep the size they
    // ask for.
    grid->setColumnStretch(1, 1);
    grid->setRowStretch(0, 1);
    widget->resize(1100, 700);
    // Queued, so the bar is filled when the event loop runs, after this function has returned the
    // widget. With the widget as context, the call is dropped if the widget is deleted first.
    QMetaObject::invokeMethod(
        widget, [thumbs] { fill(*thumbs); }, Qt::QueuedConnection);
    return widget;
});

static const GalleryPage menu("menu", [] {
    auto* widget = new QWidget;
    auto* table = new CommandTable(widget);
    table->AddMenu("File", "&File");
    table->Add({.names = {"Open"},
                .caption = "&Open folder...",
                .icon = "folder-open",
                .menu = "File",
                .key = QKeySequence("Ctrl+O")});
    // The function for the enabled state always says no, which shows a disabled entry beside the
    // enabled one above.
    table->Add({.names = {"Save"},
                .caption = "&Save",
                .icon = "save",
                .menu = "File",
                .key = QKeySequence("Ctrl+S"),
                .enabled = [] { return false; }});
    table->AddSeparator("File");
    // Two checked entries in a row, one without and one with an icon, to compare how the mark is
    // drawn.
    table->Add(
        {.names = {"Texts"}, .caption = "Show &texts", .menu = "File", .checked = [] { return true; }});
    table->Add({.names = {"Angle"}, .caption = "Angle", .icon = "angle", .menu = "File", .checked = [] {
                    return true;
                }});
    // The third argument hangs the new menu into File, which must have been added before; ByName
    // then goes into this submenu.
    table->AddMenu("Sort", "So&rt", "File");
    table->Add({.names = {"ByName"}, .caption = "By name", .menu = "Sort"});
    table->AddSeparator("File", "Series");
    table->Add({.names = {"Series1"}, .caption = "Sag T2 frFSE S", .menu = "File"});
    QMenu* file = table->Menu("File");
    // A menu is a popup window by default. As a plain widget it can stand in the layout and stay
    // open.
    file->setWindowFlags(Qt::Widget);
    auto* layout = new QVBoxLayout(widget);
    layout->addWidget(file);
    // A change of the window flags hides a widget, so the menu has to be shown explicitly.
    file->show();
    return widget;
});

static const GalleryPage folds("fold-panels", [] {
    auto* widget = new QWidget;
    auto* rows = new QVBoxLayout(widget);
    rows->setContentsMargins(0, 0, 0, 0);
    auto* columns = new QHBoxLayout;
    // Makes a panel with a label that repeats its caption. Folding comes last, when caption, size
    // and content are in place.
    const auto panel = [](TFoldOrientation orientation, const QString& caption, bool folded) {
        auto* fold = new TFoldPanel(orientation);
        fold->SetCaption(caption);
        fold->SetLastDim(140);
        (new QVBoxLayout(fold->ContentsWidget()))
            ->addWidget(MakeLabel("note", "What lies on \"" + caption + "\""));
        if (folded) fold->Collaps();
        return fold;
    };
    // Each orientation appears once folded and once open: Patients and Studies side by side,
    // Previews and Preview Icons below them.
    columns->addWidget(panel(TFoldOrientation::foHorizontal, "Patients", true));
    // The stretch gives the open panel the width that the folded one leaves.
    columns->addWidget(panel(TFoldOrientation::foHorizontal, "Studies", false), 1);
    // The upper row takes the spare height, so the two panels below stay as high as they ask to
    // be.
    rows->addLayout(columns, 1);
    rows->addWidget(MakeLine());
    rows->addWidget(panel(TFoldOrientation::foVertical, "Previews", false));
    rows->addWidget(MakeLine());
    rows->addWidget(panel(TFoldOrientation::foVertical, "Preview Icons", true));
    widget->resize(600, 420);
    return widget;
});
