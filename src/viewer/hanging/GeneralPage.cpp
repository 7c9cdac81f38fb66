/*
 * Builds the form page on which the user chooses how studies open: layout, grids, mode, scope, and
 * default tool, windowing and zoom. The widgets start with the values of the protocol draft. From
 * then on the choices take two ways: a changed grid goes into the draft at once and is announced
 * by GridChanged, while the rest stays in the widgets until TakeInto copies it into a protocol.
 * makeLayout has to create the layout buttons and the screen map before it calls makeGrids, which
 * uses both.
 */
#include "viewer/hanging/GeneralPage.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QRadioButton>
#include <QSpinBox>

#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/language/Language.h"
#include "viewer/hanging/ScreenMap.h"

namespace {

const QString Form = QStringLiteral("HangingProtocolForm");
// tiledImages is the index of "Tile images of series" in modes and has to move with that entry.
constexpr int longestSide = 5, toolsWidth = 268, tiledImages = 2;

struct Entry {
    const char *icon, *text;
};
// The position of an entry is the value stored as presentationMode, so a new entry belongs at the
// end; otherwise stored protocols would change their meaning. The file reader falls back to 4, the
// last entry here.
constexpr Entry modes[] = {{"sync", "Synchronize all series"},
                           {"bind", "Bind series"},
                           {"images", "Tile images of series"},
                           {"scout-lines", "Show orientation lines"},
                           {"sync-off", "Default (tile series of study)"}};
constexpr Entry mouseTools[] = {{"stack", "Stack through series"},
                                {"window", "Window (brightness/contrast)"},
                                {"distance", "Measure distance"},
                                {"angle", "Measure angle"},
                                {"annotation", "Annotate"},
                                {"shutter", "Draw shutter"},
                                {"magnifier", "Short zoom"},
                                {"zoom-in", "Scroll zoom"},
                                {"zoom-pan", "Zoom & Pan"},
                                {"ratio", "Ratio"},
                                {"cobb-angle", "Cobb's angle"},
                                {"rectangle", "Square ROI"},
                                {"ellipse", "Circular ROI"},
                                {"polygon", "Polygonal ROI"},
                                {"distance", "Perpendicular Distance"},
                                {"angle", "Measure Interior Angle"},
                                {"distance", "Measure Point to Line distance"},
                                {"angle", "Measure Norberg angle"}};

template <size_t Count>
QComboBox* makeList(const char* name, const Entry (&entries)[Count], int chosen) {
    QStringList texts;
    for (const Entry& entry : entries) texts << entry.text;
    texts = LocalizeLines(Form, name, texts);
    auto* box = new QComboBox;
    for (size_t i = 0; i < Count; ++i) box->addItem(NyIcon(entries[i].icon), texts[qsizetype(i)]);
    // Comes after the filling, because an empty box has no entry to choose. With an index outside
    // the list Qt leaves nothing chosen, and currentIndex() is then -1.
    box->setCurrentIndex(chosen);
    return box;
}

QComboBox* makeList(const char* name, const QStringList& texts, int chosen) {
    auto* box = new QComboBox;
    box->addItems(LocalizeLines(Form, name, texts));
    box->setCurrentIndex(chosen);
    return box;
}

template <class Button>
Button* makeButton(const char* name, const char* caption, bool checked) {
    auto* button = new Button(caption);
    button->setObjectName(name);
    // Set before the callers connect anything to the button, so the start value triggers no
    // handler.
    button->setChecked(checked);
    return button;
}

// Puts radio buttons into a widget of their own, since they exclude each other within their parent.
QWidget* makeGroup(QBoxLayout* layout, const QList<std::pair<QRadioButton*, QString>>& buttons) {
    auto* group = new QWidget;
    group->setLayout(layout);
    layout->setContentsMargins({});
    for (const auto& [button, note] : buttons) {
        auto* row = new QHBoxLayout;
        row->setSpacing(10);
        row->addWidget(button);
        if (!note.isEmpty()) row->addWidget(MakeLabel("note", note));
        row->addStretch();
        layout->addLayout(row);
    }
    return group;
}

}  // namespace

GeneralPage::GeneralPage(ProtocolDraft& draft, QSize monitor, const QString& modalities) : m_draft(draft) {
    const HangingProtocol screen = draft.Protocol();
    const QStringList texts = LocalizeLines(
        Form, "GeneralTexts", {"All %1 studies without a protocol of their own open like this."});
    auto* both = new QHBoxLayout;
    both->setSpacing(20);
    both->addLayout(makeLayout(screen, monitor), 1);
    both->addLayout(makeTools(screen));
    auto* content = new QVBoxLayout(this);
    content->setSpacing(12);
    content->addWidget(m_reach = MakeLabel("note", texts[0].arg(modalities)));
    content->addLayout(both, 1);
}

QLayout* GeneralPage::makeLayout(const HangingProtocol& screen, QSize monitor) {
    const QStringList notes = LocalizeLines(Form, "LayoutNotes",
                                            {"as many views as the study has series", "always these views",
                                             "tools act on all images", "tools act on one image"});
    rbAuto = makeButton<QRadioButton>("rbAuto", "Auto Layout", screen.autoLayout);
    // Given the opposite state by hand: the two buttons exclude each other only once makeGroup has
    // put them under one parent.
    rbDefine = makeButton<QRadioButton>("rbDefine", "Fixed Layout", !screen.autoLayout);
    m_screen = new ScreenMap(m_draft, monitor);
    m_screen->setEnabled(!screen.autoLayout);
    cbMode = makeList("cbMode", modes, screen.presentationMode);
    rbSeries = makeButton<QRadioButton>("rbSeries", "Series", screen.scope == 0);
    rbImage = makeButton<QRadioButton>("rbImage", "Image", screen.scope != 0);
    // Listening to one button of the pair is enough, since choosing the other switches this one
    // off.
    connect(rbDefine, &QRadioButton::toggled, m_screen, &QWidget::setEnabled);
    // activated comes from the user's choice and not from setCurrentIndex, so a stored combination
    // of tiled images with the scope Series survives opening the page. The user can also return to
    // Series afterwards.
    connect(cbMode, &QComboBox::activated, this, [this](int mode) {
        if (mode == tiledImages) rbImage->setChecked(true);
    });
    QLabel* scope = MakeLabel("note");
    // notes is captured by value, because the slot runs after this method has returned. Its
    // entries 2 and 3 describe the scope; 0 and 1 belong to the layout buttons.
    const auto tellScope = [this, scope, notes] { scope->setText(notes[rbSeries->isChecked() ? 2 : 3]); };
    connect(rbSeries, &QRadioButton::toggled, scope, tellScope);
    tellScope();

    auto* viewport = new QHBoxLayout;
    viewport->setSpacing(16);
    auto* last = new QHBoxLayout;
    last->setSpacing(20);
    last->addLayout(MakeField("lbMode", "Presentation Mode", cbMode));
    last->addLayout(MakeField("lbViewport", "Viewport",
                              makeGroup(viewport, {{rbSeries, QString()}, {rbImage, QString()}})));
    last->addWidget(scope, 1, Qt::AlignBottom);
    auto* layout = new QVBoxLayout;
    layout->setSpacing(8);
    layout->addWidget(MakeLabel("heading", "Layout", "lbLayout"));
    auto* ways = new QVBoxLayout;
    ways->setSpacing(6);
    layout->addWidget(makeGroup(ways, {{rbAuto, notes[0]}, {rbDefine, notes[1]}}));
    layout->addLayout(makeGrids());
    layout->addWidget(m_screen, 1);
    layout->addSpacing(4);
    layout->addLayout(last);
    return layout;
}

// Fills m_grids in the order rows 1, columns 1, rows 2, columns 2, on which the slot below relies.
// Both monitors get fields, even when the second is absent, so the indices hold in either case.
QLayout* GeneralPage::makeGrids() {
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    const QStringList texts = LocalizeLines(Form, "Grids", {"Monitor %1", "Rows", "Columns"});
    for (int monitor : {1, 2}) {
        const bool isThere = monitor <= m_draft.Monitors();
        const QPoint grid = m_draft.Grid(monitor);
        auto* group = new QWidget;
        auto* fields = new QHBoxLayout(group);
        fields->setContentsMargins({});
        fields->setSpacing(6);
        fields->addWidget(MakeLabel("", texts[0].arg(monitor)));
        // The grid has columns in x and rows in y, while the fields show rows first; hence y comes
        // before x.
        for (const auto& [caption, value] : {std::pair(texts[1], grid.y()), std::pair(texts[2], grid.x())}) {
            auto* box = new QSpinBox;
            box->setRange(1, longestSide);
            box->setValue(value);
            box->setAccessibleName(texts[0].arg(monitor) + ": " + caption);
            fields->addWidget(MakeLabel("field", caption));
            fields->addWidget(box);
            m_grids << box;
        }
        group->setEnabled(isThere && rbDefine->isChecked());
        // Without this condition, choosing "Fixed Layout" would also enable the fields of a
        // monitor that isn't there.
        if (isThere) connect(rbDefine, &QRadioButton::toggled, group, &QWidget::setEnabled);
        // Takes the two boxes just added. They are connected after setValue, so filling them
        // doesn't write to the draft.
        for (QSpinBox* box : m_grids.last(2))
            connect(box, &QSpinBox::valueChanged, this, [this, monitor] {
                // For monitor 2 this is 2: m_grids[2] holds its rows and m_grids[3] its columns.
                // SetGrid takes columns first.
                const int first = 2 * (monitor - 1);
                m_draft.SetGrid(monitor, {m_grids[first + 1]->value(), m_grids[first]->value()});
                m_screen->update();
                // Comes after SetGrid, so that a receiver who reads the draft finds the new grid.
                emit GridChanged();
            });
        row->addWidget(group);
    }
    row->addStretch();
    return row;
}

QLayout* GeneralPage::makeTools(const HangingProtocol& screen) {
    cbTools = makeList("cbTools", mouseTools, screen.defaultTool);
    cbWindowing =
        makeList("cbWindowing",
                 {"Prefer VOI Look Up Table if existent", "Linear (recommended values)", "Auto contrast"},
                 screen.defaultWindowing);
    cbZoom = makeList("cbZoom", {"Optimal (Fit in)", "Original (1:1)"}, screen.defaultZoom);
    cboxTextOL = makeButton<QCheckBox>("cboxTextOL", "Show text overlay", screen.textOverlay);
    cboxBmpOL = makeButton<QCheckBox>("cboxBmpOL", "Show Bitmap overlays", screen.bitmapOverlay);
    QLabel* note = MakeLabel(
        "note",
        LocalizeLines(Form, "ToolBarNote", {"The tool bar is saved as it stands below the views now."})[0]);
    note->setWordWrap(true);
    note->setFixedWidth(toolsWidth);
    // Applies the style and its font now, since heightForWidth would otherwise measure with the
    // font from before.
    note->ensurePolished();
    note->setMinimumHeight(note->heightForWidth(toolsWidth));  // else wrapped lines are cut in large type
    cbTools->setFixedWidth(toolsWidth);
    auto* tools = new QVBoxLayout;
    tools->setSpacing(10);
    tools->addWidget(MakeLabel("heading", "Tools", "lbTools"));
    tools->addLayout(MakeField("lbDefaultTool", "Default tool", cbTools));
    tools->addLayout(MakeField("lbWindowing", "Default windowing", cbWindowing));
    tools->addLayout(MakeField("lbZoom", "Default zoom", cbZoom));
    tools->addWidget(cboxTextOL);
    tools->addWidget(cboxBmpOL);
    tools->addStretch();
    tools->addWidget(note);
    return tools;
}

void GeneralPage::SetReach(const QString& text) {
    m_reach->setText(text);
}

// Chooses "Fixed Layout" by a click into its grey fields. This page gets the clicks on its disabled widgets,
// and all of them belong to the fixed layout.
void GeneralPage::mousePressEvent(QMouseEvent* event) {
    // childAt gives the innermost widget, or null on bare ground. A box counts as disabled when
    // its group is, so a click on it is enough. Checking the button then enables the map and the
    // grids through toggled; the fields of an absent monitor stay grey.
    const QWidget* clicked = childAt(event->pos());
    if (clicked && !clicked->isEnabled()) rbDefine->setChecked(true);
}

QWidget* GeneralPage::FirstField() const {
    return rbDefine->isChecked() ? rbDefine : rbAuto;
}

// Leaves the grids alone, since they are in the draft already, and also name, tools and series.
// The choices in the lists are written as positions.
void GeneralPage::TakeInto(HangingProtocol& protocol) const {
    protocol.autoLayout = rbAuto->isChecked();
    protocol.presentationMode = cbMode->currentIndex();
    protocol.defaultTool = cbTools->currentIndex();
    protocol.defaultWindowing = cbWindowing->currentIndex();
    protocol.defaultZoom = cbZoom->currentIndex();
    protocol.textOverlay = cboxTextOL->isChecked();
    protocol.bitmapOverlay = cboxBmpOL->isChecked();
    // makeLayout shows any value other than 0 as Image, so such a value comes back as 1.
    protocol.scope = rbSeries->isChecked() ? 0 : 1;
}
