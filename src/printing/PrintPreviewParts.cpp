// Builds the window of the print preview.

#include <QCheckBox>
#include <QProgressBar>
#include <QRadioButton>
#include <QRegularExpressionValidator>
#include <QScrollArea>
#include <QShortcut>
#include <QSlider>
#include <QToolButton>
#include <QVBoxLayout>

#include "core/Config.h"
#include "printing/PageView.h"
#include "printing/PrintJob.h"
#include "printing/PrintPreviewForm.h"
#include "printing/PrinterCombo.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/NyToolPanel.h"
#include "ui/Styles.h"

namespace {

constexpr int optionsWidth = 300;

// Serves radio buttons and check boxes alike. The button has no parent yet; it gets one when its
// layout is installed on a widget.
template <class Button>
Button* makeChoice(const char* name, const char* caption) {
    auto* choice = new Button(caption);
    choice->setObjectName(name);
    return choice;
}

// The list grows in width to fill its row and keeps its height.
QComboBox* makeList(const QStringList& items) {
    auto* list = new QComboBox;
    list->addItems(items);
    list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    return list;
}

// Starts a column with its heading. Callers add their rows below, and MakeOptions stacks the
// columns.
QVBoxLayout* makeGroup(const char* name, const char* caption) {
    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(MakeLabel("heading", caption, name));
    return column;
}

}  // namespace

// The parts are made first, then connected, then given their texts. The handlers and
// UpdateLanguage use widgets from several of the Make methods, so none of them may run earlier.
TPrintPreviewForm::TPrintPreviewForm(QWidget* AOwner) : TNyForm(AOwner) {
    setWindowTitle("Print preview");
    setMinimumSize(770, 540);
    resize(1090, 960);
    SetCloseOnEscape(true);
    // Comes before the tools, whose commands ask the view for its current tool. Later calls pass
    // just a page number, so the view has to see changes of m_pages through the object given here.
    m_view = new PageView(m_pages);

    auto* page = new QVBoxLayout;
    page->setSpacing(0);
    page->addWidget(MakeTools());
    page->addWidget(MakeLine());
    page->addWidget(m_view, 1);
    page->addWidget(MakeLine());
    page->addWidget(MakePageBar());
    auto* whole = new QHBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    whole->addLayout(page, 1);
    whole->addWidget(MakeLine(Qt::Vertical));
    whole->addWidget(MakeOptions());
    // Made apart from the layouts, so that it can lie over the pages.
    ProcessPanel = MakeProcessPanel();

    // Real size can be offered or refused once the view knows whether the images have sizes.
    connect(m_view, &PageView::Loaded, this, &TPrintPreviewForm::EnableControls);
    // The step may lead past either end, where GoToPage stops it.
    connect(m_view, &PageView::PageTurned, this, [this](int step) { GoToPage(m_page + step); });
    connect(m_view, &PageView::RemoveWanted, this, &TPrintPreviewForm::DeletePressed);
    // A drop changes the order of the entries, not their number, so showing the current page again
    // is enough.
    connect(m_view, &PageView::Dropped, this, [this](int from, int to) {
        m_pages.Move(from, to);
        GoToPage(m_page);
    });
    // The film printers can change while the window is open, for one through SettingsClick.
    GetInfo()->Observers()->AddDicomSettingsObserver(this, [this] { FillPrinters(); });
    UpdateLanguage();
    FormCreate();
}

// Builds two panels, one for the tools and one for the range of zoom and position. The buttons
// hold no state of their own: checked asks the view or m_pages each time.
QWidget* TPrintPreviewForm::MakeTools() {
    CommandTable& commands = *Commands();
    const auto addTool = [&](const char* name, const char* caption, const char* hint, const char* icon,
                             PageView::Tool tool) {
        // Remove goes through BitBtn10Click, which may refuse or ask first and then sets the tool
        // itself. The tool is captured by value, because the command runs after this method has
        // returned.
        return commands.Add(
            {.names = {name},
             .caption = hint,
             .icon = icon,
             .group = "tool",
             .run = [this, tool] { tool == PageView::Remove ? BitBtn10Click() : SetTool(tool); },
             .checked = [this, tool] { return m_view->CurrentTool() == tool; },
             .shortCaption = caption});
    };
    using TScope = TPrintScalingHelper::TScope;
    const auto addScope = [&](const char* name, const char* caption, const char* hint, const char* icon,
                              TScope scope) {
        return commands.Add({.names = {name},
                             .caption = hint,
                             .icon = icon,
                             .group = "scope",
                             .run = [this, scope] { SetScope(scope); },
                             .checked = [this, scope] { return m_pages.changes.Scope() == scope; },
                             .shortCaption = caption});
    };
    const QList<QAction*> tools{
        addTool("ZoomButton", "Zoom/Pan", "Move and zoom", "zoom-pan", PageView::Zoom),
        addTool("WindowButton", "Window", "Window", "window", PageView::Window),
        addTool("DragDropBtn", "Arrange", "Drag an image to another place", "images", PageView::Arrange),
        addTool("BitBtn10", "Remove", "Remove from the print-out; the image stays in the study", "delete",
                PageView::Remove)};
    const QList<QAction*> scopes{
        addScope("btnScopeImage", "Per image", "Zoom and position hold for this image", "scope-image",
                 TScope::Image),
        addScope("btnScopeSeries", "Per series", "Zoom and position hold for its whole series",
                 "scope-series", TScope::Series)};
    m_tools = new QWidget;
    auto* row = new QHBoxLayout(m_tools);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(8);
    // Together with the stretch at the end, this keeps the panels in the middle.
    row->addStretch();
    for (const auto& actions : {tools, scopes}) {
        auto* panel = new TNyToolPanel;
        for (QAction* action : actions) panel->AddTool(action->objectName(), action);
        // UpdateCompProperties works out the panel's width from this number.
        panel->SetNumberOfVisibleButtons(int(actions.size()));
        // In the first round the row holds just the stretch, a count of 1, and gets no line. In
        // the second it holds stretch and panel, a count of 2, so a line parts the two panels.
        if (row->count() > 1) {
            QFrame* line = MakeLine(Qt::Vertical);
            line->setFixedHeight(32);
            row->addWidget(line);
        }
        row->addWidget(panel);
    }
    row->addStretch();
    return m_tools;
}

// Label and slider have no values yet. UpdateLabels sets both, and hides the slider when there is
// a single page.
QWidget* TPrintPreviewForm::MakePageBar() {
    PageNbLabel = MakeLabel("");
    PageTrack = new QSlider(Qt::Horizontal);
    PageTrack->setObjectName("PageTrack");
    PageTrack->setAccessibleName("Page");
    PageTrack->setFixedWidth(240);
    // A click beside the handle then turns one page instead of Qt's usual ten steps.
    PageTrack->setPageStep(1);
    connect(PageTrack, &QSlider::valueChanged, this, &TPrintPreviewForm::GoToPage);
    // As shortcuts, since lists and the options' scrolling area would take these keys for themselves.
    for (const auto& [key, step] : {std::pair(Qt::Key_PageDown, 1), std::pair(Qt::Key_PageUp, -1)})
        connect(new QShortcut(key, this), &QShortcut::activated, this,
                [this, step = step] { GoToPage(m_page + step); });
    auto* bar = new QWidget;
    bar->setFixedHeight(48);
    auto* row = new QHBoxLayout(bar);
    row->setContentsMargins(16, 0, 16, 0);
    row->setSpacing(16);
    row->addStretch();
    row->addWidget(PageNbLabel);
    row->addWidget(PageTrack);
    row->addStretch();
    return bar;
}

// The note and the Print button lie below the scrolling area, so both stay in view when the window
// is too low for the options.
QWidget* TPrintPreviewForm::MakeOptions() {
    auto* groups = new QWidget;
    auto* column = new QVBoxLayout(groups);
    column->setContentsMargins(16, 12, 16, 16);
    column->setSpacing(24);
    // The calls in the braces run from left to right, which is also the order on the screen.
    for (QLayout* group : {MakeScopes(), MakeLayoutRow(), MakePrinterPart(), MakeChecks()})
        column->addLayout(group);
    column->addStretch();
    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    // The column has a fixed width that the groups adapt to, so they scroll in height alone.
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(groups);

    PrintBtn = new QPushButton("Print");
    PrintBtn->setObjectName("PrintBtn");
    PrintBtn->setIcon(NyIcon("print", StyleColors::Current().TextOnHot));
    PrintBtn->setProperty("main", true);
    // Enter presses this button; keyPressEvent makes an exception for the layout field.
    PrintBtn->setDefault(true);
    connect(PrintBtn, &QPushButton::clicked, this, &TPrintPreviewForm::PrintBtnClick);
    auto* foot = new QVBoxLayout;
    foot->setContentsMargins(16, 10, 16, 10);
    foot->setSpacing(8);
    lbNoPrinter = MakeLabel("note", {}, "lbNoPrinter");
    lbNoPrinter->setWordWrap(true);
    // Lets the user copy the folder's path out of the note.
    lbNoPrinter->setTextInteractionFlags(Qt::TextSelectableByMouse);
    foot->addWidget(lbNoPrinter);
    foot->addWidget(PrintBtn);

    // PrintBtnClick disables this widget as a whole. Cancel lies outside it and stays usable.
    m_options = new QWidget;
    m_options->setFixedWidth(optionsWidth);
    auto* whole = new QVBoxLayout(m_options);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    whole->addWidget(scroll, 1);
    whole->addWidget(MakeLine());
    whole->addLayout(foot);
    return m_options;
}

// The captions must have the order of PrintScope, since Scope() turns the index into the value.
// The object names count from 1, so ImSelect1 has index 0.
QLayout* TPrintPreviewForm::MakeScopes() {
    const char* captions[] = {"Current image", "Current series", "Current study", "Selection"};
    QVBoxLayout* column = makeGroup("GroupBox1", "Images");
    for (int i = 0; i < 4; ++i) {
        ImSelect[i] = makeChoice<QRadioButton>(qPrintable(QString("ImSelect%1").arg(i + 1)), captions[i]);
        // clicked() comes once, from the pressed button. toggled() would also come from the button
        // that is switched off, and from setChecked() in SetMaterial.
        connect(ImSelect[i], &QRadioButton::clicked, this, &TPrintPreviewForm::ImSelect2Click);
        column->addWidget(ImSelect[i]);
    }
    // Scope() relies on one button being checked, even before SetMaterial is called.
    ImSelect[0]->setChecked(true);
    return column;
}

QLayout* TPrintPreviewForm::MakeLayoutRow() {
    cbPrintLayout = makeList({});
    cbPrintLayout->setEditable(true);
    // Enter does not add a typed layout to the list. That is left to btnAddPrintLayoutClick, which
    // also sorts and saves.
    cbPrintLayout->setInsertPolicy(QComboBox::NoInsert);
    cbPrintLayout->setMaxVisibleItems(30);
    cbPrintLayout->setObjectName("cbPrintLayout");
    cbPrintLayout->setProperty("translated", false);
    cbPrintLayout->setAccessibleName("Layout");
    // One digit from 1 to 7 on each side: 3x4 can be typed, 8x1 and 10x2 can't.
    cbPrintLayout->setValidator(
        new QRegularExpressionValidator(QRegularExpression("[1-7]x[1-7]"), cbPrintLayout));
    // Reports typing as well as choosing, and changes by code too, which is why the list is
    // refilled with its signals blocked.
    connect(cbPrintLayout, &QComboBox::currentTextChanged, this, &TPrintPreviewForm::cbPrintLayoutChanged);
    btnAddPrintLayout = MakeSmallButton("btnAddPrintLayout", "add", "Keep this layout");
    btnRemovePrintLayout = MakeSmallButton("btnRemovePrintLayout", "remove", "Delete this layout");
    connect(btnAddPrintLayout, &QToolButton::clicked, this, &TPrintPreviewForm::btnAddPrintLayoutClick);
    connect(btnRemovePrintLayout, &QToolButton::clicked, this, &TPrintPreviewForm::btnRemovePrintLayoutClick);
    auto* row = new QHBoxLayout;
    row->setSpacing(4);
    for (QWidget* part : QWidgetList{cbPrintLayout, btnAddPrintLayout, btnRemovePrintLayout})
        row->addWidget(part);
    QVBoxLayout* column = makeGroup("gbLayout", "Layout");
    column->addLayout(row);
    return column;
}

QLayout* TPrintPreviewForm::MakePrinterPart() {
    PrinterBox = new PrinterCombo;
    PrinterBox->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    PrinterBox->setObjectName("PrinterBox");
    PrinterBox->setProperty("translated", false);
    PrinterBox->setAccessibleName("Printer");
    // Reports the user's choices but none made by code, so FillPrinters calls PrinterComboChange
    // itself.
    connect(PrinterBox, &QComboBox::activated, this, &TPrintPreviewForm::PrinterComboChange);
    SettingsBtn = MakeSmallButton("SettingsBtn", "settings", "Set up the printer");
    connect(SettingsBtn, &QToolButton::clicked, this, &TPrintPreviewForm::SettingsClick);
    auto* printer = new QHBoxLayout;
    printer->setSpacing(4);
    printer->addWidget(PrinterBox);
    printer->addWidget(SettingsBtn);

    // Counts for film and when there is no printer. EnableControls disables it for paper, whose
    // size comes from the printer.
    FormatBox = makeList(FilmSizes());
    FormatBox->setMaxVisibleItems(30);
    // Landscape must have index 1, on which IsLandscape and the stored setting depend.
    QualBox = makeList({"Portrait", "Landscape"});
    for (QComboBox* box : {FormatBox, QualBox})
        connect(box, &QComboBox::activated, this, &TPrintPreviewForm::UpdatePage);
    auto* paper = new QHBoxLayout;
    paper->setSpacing(8);
    paper->addLayout(MakeField("lbFilmSize", "Film size", FormatBox), 1);
    paper->addLayout(MakeField("lbOrientation", "Orientation", QualBox), 1);

    QVBoxLayout* column = makeGroup("gbPrinter", "Printer");
    column->addLayout(printer);
    column->addLayout(paper);
    return column;
}

// cbPrintJobCompr has no handler, because it does not change the preview; Target() reads it when
// the job starts.
QLayout* TPrintPreviewForm::MakeChecks() {
    ShowOverlay = makeChoice<QCheckBox>("ShowOverlay", "Print overlay");
    ShowStudyInf = makeChoice<QCheckBox>("ShowStudyInf", "Study information");
    cbBackgrnd = makeChoice<QCheckBox>("cbBackgrnd", "Black text background");
    cbPrintJobCompr = makeChoice<QCheckBox>("cbPrintJobCompr", "Reduce print job size");
    cbRealSizePrint = makeChoice<QCheckBox>("cbRealSizePrint", "Real size printing");
    for (QCheckBox* box : {ShowOverlay, ShowStudyInf, cbBackgrnd})
        connect(box, &QCheckBox::clicked, this, &TPrintPreviewForm::UpdatePage);
    // Has a handler of its own, which sets layout and header before it calls UpdatePage.
    connect(cbRealSizePrint, &QCheckBox::clicked, this, &TPrintPreviewForm::cbRealSizePrintClick);
    imWarningSign = new QLabel;
    // Stays hidden until ShowWarning gives it a picture and shows it.
    imWarningSign->hide();

    QVBoxLayout* column = makeGroup("gbPrintOptions", "Options");
    for (QCheckBox* box : {ShowOverlay, ShowStudyInf, cbBackgrnd, cbPrintJobCompr}) column->addWidget(box);
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addWidget(cbRealSizePrint);
    row->addWidget(imWarningSign);
    row->addStretch();
    column->addLayout(row);
    return column;
}

// The panel belongs to the form but to no layout: resizeEvent centres it, PrintBtnClick shows it
// and JobEnded hides it.
QFrame* TPrintPreviewForm::MakeProcessPanel() {
    auto* panel = new QFrame(this);
    panel->setProperty("card", true);
    panel->setFixedWidth(320);
    m_progressText = MakeLabel("note");
    m_progress = new QProgressBar;
    m_progress->setTextVisible(false);
    btnCancel = new QPushButton("Cancel");
    btnCancel->setObjectName("btnCancel");
    // m_job is set as long as the panel is shown. The button goes off at the first click, so
    // Cancel is asked for once, and the panel stays until JobEnded.
    connect(btnCancel, &QPushButton::clicked, this, [this] {
        btnCancel->setEnabled(false);
        m_job->Cancel();
    });
    auto* column = new QVBoxLayout(panel);
    column->setContentsMargins(24, 20, 24, 16);
    column->setSpacing(12);
    column->addWidget(MakeLabel("title", "Printing...", "lbPrinting"), 0, Qt::AlignHCenter);
    column->addWidget(m_progressText, 0, Qt::AlignHCenter);
    column->addWidget(m_progress);
    column->addWidget(btnCancel, 0, Qt::AlignHCenter);
    panel->hide();
    return panel;
}
