#include "printing/PrintPreviewForm.h"

#include <QAction>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPageSetupDialog>
#include <QPrinterInfo>
#include <QProgressBar>
#include <QRadioButton>
#include <QRegularExpressionValidator>
#include <QScrollArea>
#include <QScrollBar>
#include <QSignalBlocker>
#include <QSlider>
#include <QToolButton>
#include <QToolTip>
#include <QVBoxLayout>
#include <algorithm>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/Logger.h"
#include "network/forms/DicomSettingsForm.h"
#include "printing/PageView.h"
#include "printing/PrintJob.h"
#include "printing/PrinterCombo.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/NyToolPanel.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

constexpr int optionsWidth = 300, slotGap = 15, frame = 6, largestPrinterPage = 3000, leastPageWidth = 1500;
constexpr int hintTime = 60000;  // ms
constexpr double millimetresOfInch = 25.4;

enum Text { AssociationFailed, OneMustRemain, RemoveImage, RemoveSeries, RealSizeWarning };

QToolButton* makeSmallButton(const char* name, const char* hint, const char* icon) {
    auto* button = new QToolButton;
    button->setObjectName(name);
    button->setProperty("small", true);
    button->setIcon(NyIcon(icon));
    button->setToolTip(hint);
    return button;
}

template <class Button>
Button* makeChoice(const char* name, const char* caption) {
    auto* choice = new Button(caption);
    choice->setObjectName(name);
    return choice;
}

QComboBox* makeList(const QStringList& items) {
    auto* list = new QComboBox;
    list->addItems(items);
    list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    return list;
}

QString pageName(int page) {
    return FillPlaceholders(TNyLocalize::Localize("PrintPage", "Page %s"), {QString::number(page)});
}

QSizeF turned(QSizeF size, bool isLandscape) {
    return (size.width() > size.height()) == isLandscape || size.width() == size.height() ? size
                                                                                          : size.transposed();
}

}  // namespace

TPrintPreviewForm::TPrintPreviewForm(QWidget* AOwner) : TNyForm(AOwner) {
    setWindowTitle("Print preview");
    setMinimumSize(770, 640);
    resize(1090, 1040);
    SetCloseOnEscape(true);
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
    ProcessPanel = MakeProcessPanel();

    connect(m_view, &PageView::Loaded, this, &TPrintPreviewForm::EnableControlsByPrinter);
    connect(m_view, &PageView::PageTurned, this, [this](int step) { GoToPage(m_view->Page() + step); });
    connect(m_view, &PageView::RemoveWanted, this, &TPrintPreviewForm::DeletePressed);
    connect(m_view, &PageView::Dropped, this, [this](int from, int to) {
        m_pages.Move(from, to);
        m_view->ShowPage(m_view->Page());
    });
    GetInfo()->Observers()->AddDicomSettingsObserver(this, [this] { FillPrinters(); });
    UpdateLanguage();
    FormCreate();
}

TPrintPreviewForm::~TPrintPreviewForm() = default;

// --- the window

QWidget* TPrintPreviewForm::MakeTools() {
    CommandTable& commands = *Commands();
    const auto addTool = [&](const char* name, const char* caption, const char* hint, const char* icon,
                             PageView::Tool tool) {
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
    row->addStretch();
    for (const auto& actions : {tools, scopes}) {
        auto* panel = new TNyToolPanel;
        for (QAction* action : actions) panel->AddTool(action->objectName(), action);
        panel->SetNumberOfVisibleButtons(int(actions.size()));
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

QWidget* TPrintPreviewForm::MakePageBar() {
    PageNbLabel = MakeLabel("");
    PageTrack = new QSlider(Qt::Horizontal);
    PageTrack->setObjectName("PageTrack");
    PageTrack->setAccessibleName("Page");
    PageTrack->setFixedWidth(240);
    PageTrack->setPageStep(1);
    connect(PageTrack, &QSlider::valueChanged, this, &TPrintPreviewForm::GoToPage);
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

QWidget* TPrintPreviewForm::MakeOptions() {
    auto* groups = new QWidget;
    auto* column = new QVBoxLayout(groups);
    column->setContentsMargins(16, 12, 16, 16);
    column->setSpacing(24);
    for (QLayout* group : {MakeScopes(), MakeLayoutRow(), MakePrinterPart(), MakeChecks()})
        column->addLayout(group);
    column->addStretch();
    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(groups);

    PrintBtn = new QPushButton("Print");
    PrintBtn->setObjectName("PrintBtn");
    PrintBtn->setIcon(NyIcon("print", StyleColors::Current().TextOnHot));
    PrintBtn->setProperty("main", true);
    PrintBtn->setDefault(true);
    connect(PrintBtn, &QPushButton::clicked, this, &TPrintPreviewForm::PrintBtnClick);
    auto* foot = new QHBoxLayout;
    foot->setContentsMargins(16, 10, 16, 10);
    foot->addWidget(PrintBtn);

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

QLayout* TPrintPreviewForm::MakeScopes() {
    const char* captions[] = {"Current image", "Current series", "Current study", "Selection"};
    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(MakeLabel("heading", "Images", "GroupBox1"));
    for (int i = 0; i < 4; ++i) {
        ImSelect[i] = makeChoice<QRadioButton>(qPrintable(QString("ImSelect%1").arg(i + 1)), captions[i]);
        connect(ImSelect[i], &QRadioButton::clicked, this, &TPrintPreviewForm::ImSelect2Click);
        column->addWidget(ImSelect[i]);
    }
    ImSelect[0]->setChecked(true);
    return column;
}

QLayout* TPrintPreviewForm::MakeLayoutRow() {
    cbPrintLayout = makeList({});
    cbPrintLayout->setEditable(true);
    cbPrintLayout->setInsertPolicy(QComboBox::NoInsert);
    cbPrintLayout->setMaxVisibleItems(30);
    cbPrintLayout->setAccessibleName("Layout");
    cbPrintLayout->setValidator(
        new QRegularExpressionValidator(QRegularExpression("[1-7]x[1-7]"), cbPrintLayout));
    connect(cbPrintLayout, &QComboBox::currentTextChanged, this, &TPrintPreviewForm::cbPrintLayoutChanged);
    btnAddPrintLayout = makeSmallButton("btnAddPrintLayout", "Keep this layout", "add");
    btnRemovePrintLayout = makeSmallButton("btnRemovePrintLayout", "Delete this layout", "remove");
    connect(btnAddPrintLayout, &QToolButton::clicked, this, &TPrintPreviewForm::btnAddPrintLayoutClick);
    connect(btnRemovePrintLayout, &QToolButton::clicked, this, &TPrintPreviewForm::btnRemovePrintLayoutClick);
    auto* row = new QHBoxLayout;
    row->setSpacing(4);
    for (QWidget* part : {static_cast<QWidget*>(cbPrintLayout), static_cast<QWidget*>(btnAddPrintLayout),
                          static_cast<QWidget*>(btnRemovePrintLayout)})
        row->addWidget(part);
    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(MakeLabel("heading", "Layout", "gbLayout"));
    column->addLayout(row);
    return column;
}

QLayout* TPrintPreviewForm::MakePrinterPart() {
    PrinterBox = new PrinterCombo;
    PrinterBox->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    PrinterBox->setAccessibleName("Printer");
    connect(PrinterBox, &QComboBox::activated, this, &TPrintPreviewForm::PrinterComboChange);
    SettingsBtn = makeSmallButton("SettingsBtn", "Set up the printer", "settings");
    connect(SettingsBtn, &QToolButton::clicked, this, &TPrintPreviewForm::SettingsClick);
    auto* printer = new QHBoxLayout;
    printer->setSpacing(4);
    printer->addWidget(PrinterBox);
    printer->addWidget(SettingsBtn);

    FormatBox = makeList(FilmSizes());
    FormatBox->setMaxVisibleItems(30);
    QualBox = makeList({"Portrait", "Landscape"});
    for (QComboBox* box : {FormatBox, QualBox})
        connect(box, &QComboBox::activated, this, &TPrintPreviewForm::UpdatePage);
    auto* paper = new QHBoxLayout;
    paper->setSpacing(8);
    paper->addLayout(MakeField("lbFilmSize", "Film size", FormatBox), 1);
    paper->addLayout(MakeField("lbOrientation", "Orientation", QualBox), 1);

    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(MakeLabel("heading", "Printer", "gbPrinter"));
    column->addLayout(printer);
    column->addLayout(paper);
    return column;
}

QLayout* TPrintPreviewForm::MakeChecks() {
    ShowOverlay = makeChoice<QCheckBox>("ShowOverlay", "Print overlay");
    ShowStudyInf = makeChoice<QCheckBox>("ShowStudyInf", "Study information");
    cbBackgrnd = makeChoice<QCheckBox>("cbBackgrnd", "Black text background");
    cbPrintJobCompr = makeChoice<QCheckBox>("cbPrintJobCompr", "Reduce print job size");
    cbRealSizePrint = makeChoice<QCheckBox>("cbRealSizePrint", "Real size printing");
    for (QCheckBox* box : {ShowOverlay, ShowStudyInf, cbBackgrnd})
        connect(box, &QCheckBox::clicked, this, &TPrintPreviewForm::UpdatePage);
    connect(cbRealSizePrint, &QCheckBox::clicked, this, &TPrintPreviewForm::cbRealSizePrintClick);
    imWarningSign = new QLabel;
    imWarningSign->hide();

    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    column->addWidget(MakeLabel("heading", "Options", "gbPrintOptions"));
    for (QCheckBox* box : {ShowOverlay, ShowStudyInf, cbBackgrnd, cbPrintJobCompr}) column->addWidget(box);
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addWidget(cbRealSizePrint);
    row->addWidget(imWarningSign);
    row->addStretch();
    column->addLayout(row);
    return column;
}

QFrame* TPrintPreviewForm::MakeProcessPanel() {
    auto* panel = new QFrame(this);
    panel->setProperty("card", true);
    panel->setFixedWidth(320);
    m_progressText = MakeLabel("note");
    m_progress = new QProgressBar;
    m_progress->setTextVisible(false);
    btnCancel = new QPushButton("Cancel");
    btnCancel->setObjectName("btnCancel");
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

void TPrintPreviewForm::InitializeVariables() {
    if (TAppForms* forms = GetInfo()->GetApplicationsForms()) FFormSizePos = &forms->PrintPreviewForm;
}

void TPrintPreviewForm::UpdateCompProperties() {
    const int size = GetInfo()->GetLocalSettings()->ToolButtonSize;
    for (TNyToolPanel* panel : m_tools->findChildren<TNyToolPanel*>()) {
        panel->SetButtonSize(size);
        panel->setFixedSize(panel->NumberOfVisibleButtons() * (size + slotGap) + frame,
                            panel->sizeHint().height());
    }
}

void TPrintPreviewForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"Association with printer failed, retry?", "At least one image must remain.", "Remove an image.",
         "Remove a whole series.",
         "When using the real-size printing it is not possible to ensure that the text overlay can always be "
         "fully read. To securely provide patient and study information on the print-outs, it would, "
         "therefore, "
         "be recommended to use the page header option for real-size printing."});
    const QStringList orientations = LocalizeLines(objectName(), "Orientations", {"Portrait", "Landscape"});
    for (int i = 0; i < orientations.size(); ++i) QualBox->setItemText(i, orientations[i]);
    m_pages.style.notRealSize = TNyLocalize::Localize("PrintNotRealSize", "Not in real size");
    imWarningSign->setToolTip(ToolTipText(Messages.value(RealSizeWarning)));
    UpdateLabels();
}

void TPrintPreviewForm::resizeEvent(QResizeEvent* event) {
    TNyForm::resizeEvent(event);
    ProcessPanel->adjustSize();
    QRect place = ProcessPanel->rect();
    place.moveCenter(m_view->geometry().center());
    ProcessPanel->move(place.topLeft());
}

void TPrintPreviewForm::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (isEnter && cbPrintLayout->hasFocus()) return;  // ends the typing, and prints nothing
    if (event->key() == Qt::Key_PageDown || event->key() == Qt::Key_PageUp)
        GoToPage(m_view->Page() + (event->key() == Qt::Key_PageDown ? 1 : -1));
    else
        TNyForm::keyPressEvent(event);
}

// --- opening and closing

void TPrintPreviewForm::SetMaterial(const PrintMaterial& material) {
    m_material = material;
    const bool isReport = !material.report.isEmpty();
    const TPrintSettings& print = *GetInfo()->GetPrintSettings();
    const TNyInfo& info = *GetInfo();
    m_view->SetInverseWindowing(info.GetCustomSettings()->InverseMouseWindowing);
    PageStyle& style = m_pages.style;
    style.title = print.PageTitle;
    style.smallestHeader = print.StudyHeaderMinSize;
    style.showRuler = print.ShowRuler;
    style.margin = print.PaperPrintMarginSize / 100.0;
    style.texts.color = int(info.GetColorSettings()->ViewerOverlay & 0xFFFFFF);
    style.texts.divider = std::clamp(print.OverlayTextScaling, 1, 1000);
    style.texts.minSize = info.GetLocalSettings()->OverlayMinTextSize;
    style.texts.maxSize = info.GetLocalSettings()->OverlayMaxTextSize;
    m_pages.rules = material.rules;
    m_pages.changes = {};
    m_pages.changes.SetScope(material.rules.memory.forImage ? TPrintScalingHelper::TScope::Image
                                                            : TPrintScalingHelper::TScope::Series);

    for (QRadioButton* choice : ImSelect) choice->setEnabled(!isReport);
    ImSelect[3]->setEnabled(isReport || !material.selection.isEmpty());
    if (isReport)
        ImSelect[3]->setChecked(true);
    else if (!ImSelect[3]->isEnabled() && ImSelect[3]->isChecked())
        ImSelect[0]->setChecked(true);

    ShowOverlay->setChecked(print.ShowOverlay);
    ShowStudyInf->setChecked(print.ShowPageHeader);
    cbRealSizePrint->setChecked(false);
    FormatBox->setCurrentIndex(print.SelectedFilmFormat < 0 ? 0 : print.SelectedFilmFormat);
    if (FormatBox->currentIndex() < 0) FormatBox->setCurrentIndex(0);
    QualBox->setCurrentIndex(print.OrientationIndex == 1 ? 1 : 0);
    {
        const QSignalBlocker quiet(cbPrintLayout);
        cbPrintLayout->clear();
        cbPrintLayout->addItems(LoadPrintLayouts(PrintLayoutFile()));
        const int kept = print.PrintLayoutIndex;
        cbPrintLayout->setCurrentIndex(
            !isReport && kept >= 0 && kept < cbPrintLayout->count() ? kept : cbPrintLayout->findText("1x1"));
        if (isReport) cbPrintLayout->setEditText("1x1");
    }
    PrinterBox->clear();
    FillPrinters();
    SetTool(PageView::Zoom);
    ImSelect2Click();
}

void TPrintPreviewForm::showEvent(QShowEvent* event) {
    TNyForm::showEvent(event);
    PrintBtn->setFocus();
}

void TPrintPreviewForm::hideEvent(QHideEvent* event) {
    TNyForm::hideEvent(event);
    if (!event->spontaneous()) QToolTip::hideText();
}

void TPrintPreviewForm::done(int result) {
    if (m_job) return;
    TPrintSettings& print = *GetInfo()->GetPrintSettings();
    print.SelectedPrinter = PrinterBox->currentText();
    print.OrientationIndex = QualBox->currentIndex();
    print.ShowOverlay = ShowOverlay->isChecked();
    print.ShowPageHeader = ShowStudyInf->isChecked();
    print.SelectedFilmFormat = FormatBox->currentIndex();
    if (m_material.report.isEmpty() && !cbRealSizePrint->isChecked())
        print.PrintLayoutIndex = cbPrintLayout->findText(cbPrintLayout->currentText());
    TNyForm::done(result);
}

// --- what is printed

PrintScope TPrintPreviewForm::Scope() const {
    const auto checked = std::find_if(std::begin(ImSelect), std::end(ImSelect),
                                      [](const QRadioButton* choice) { return choice->isChecked(); });
    return PrintScope(checked - std::begin(ImSelect));
}

void TPrintPreviewForm::ImSelect2Click() {
    m_pages.Fill(m_material, Scope());
    m_pages.changes.ResetZoomProperties();
    UpdatePage();
    GoToPage(0);
}

// A report says only when it is read how many places it needs.
void TPrintPreviewForm::EntriesChanged() {
    const int turn = ++m_measuring;
    if (m_pages.HasDocuments())
        RunInBackground(
            this,
            [entries = m_pages.Entries(), place = PageFrame::PlaceInPoints(m_pages.style)] {
                return PrintPages::MeasureDocuments(entries, place);
            },
            [this, turn](const QList<PrintEntry>& entries) {
                if (turn != m_measuring) return;
                m_pages.SetEntries(entries);
                GoToPage(m_view->Page());
            });
    GoToPage(m_view->Page());
}

void TPrintPreviewForm::SetTool(int tool) {
    m_view->SetTool(PageView::Tool(tool));
    Commands()->Refresh();
}

void TPrintPreviewForm::SetScope(TPrintScalingHelper::TScope scope) {
    m_pages.changes.SetScope(scope);
    m_view->update();
}

void TPrintPreviewForm::BitBtn10Click() {
    if (Scope() == PrintScope::Image || m_pages.Entries().size() <= 1) {
        MessageDlgCentered(this, Messages.value(OneMustRemain));
        return;
    }
    m_deletesSeries = false;
    if (Scope() == PrintScope::Study || Scope() == PrintScope::Selection) {
        QMenu menu(this);
        menu.addAction(Messages.value(RemoveImage));
        const QAction* series = menu.addAction(Messages.value(RemoveSeries));
        const QAction* chosen = menu.exec(QCursor::pos());
        if (!chosen) return;
        m_deletesSeries = chosen == series;
    }
    SetTool(PageView::Remove);
}

void TPrintPreviewForm::DeletePressed(int number) {
    const PrintEntry entry = m_pages.Entries()[number];
    if (m_deletesSeries)
        m_pages.RemoveSeries(entry.series);
    else
        m_pages.RemoveImage(number);
    if (m_pages.Entries().isEmpty()) {
        m_pages.SetEntries({entry});
        MessageDlgCentered(this, Messages.value(OneMustRemain));
    }
    if (m_pages.Entries().size() == 1) SetTool(PageView::Zoom);
    EntriesChanged();
}

// --- pages

void TPrintPreviewForm::UpdateLabels() {
    const int pages = m_pages.Count();
    const auto images = m_pages.Entries().size();
    PageNbLabel->setText(pages == 1
                             ? TNyLocalize::Localize("PrintOnePage", "One page")
                             : QStringLiteral("%1 %2/%3 (%4)")
                                   .arg(TNyLocalize::Localize("PrintPages", "Pages"))
                                   .arg(m_view->Page() + 1)
                                   .arg(pages)
                                   .arg(images == 1 ? TNyLocalize::Localize("PrintOneImage", "One image")
                                                    : QString::number(images) + ' ' +
                                                          TNyLocalize::Localize("PrintImages", "images")));
    const QSignalBlocker quiet(PageTrack);
    PageTrack->setRange(0, pages - 1);
    PageTrack->setValue(m_view->Page());
    PageTrack->setVisible(pages > 1);
}

void TPrintPreviewForm::GoToPage(int page) {
    m_view->ShowPage(std::clamp(page, 0, m_pages.Count() - 1));
    UpdateLabels();
}

void TPrintPreviewForm::UpdatePage() {
    PageStyle& style = m_pages.style;
    style.layout = PrintLayout::Of(cbPrintLayout->currentText());
    style.showTexts = ShowOverlay->isChecked();
    style.showHeader = ShowStudyInf->isChecked();
    style.texts.solidBackground = cbBackgrnd->isChecked();
    style.realSize = cbRealSizePrint->isChecked();
    style.blackTiles = !PrinterBox->IsSystemPrinter() && !PrinterBox->IsDummy();
    style.isBlack = style.blackTiles || GetInfo()->GetPrintSettings()->WindowsPrintBlackPaper;
    SetPaper();
    ShowWarning();
    EntriesChanged();
}

// --- layouts

QString TPrintPreviewForm::PrintLayoutFile() const {
    return GetInfo()->ConfigDir() + "PrintLayout.cfg";
}

void TPrintPreviewForm::cbPrintLayoutChanged() {
    if (IsValidPrintLayout(cbPrintLayout->currentText())) UpdatePage();
}

void TPrintPreviewForm::btnAddPrintLayoutClick() {
    const QString layout = cbPrintLayout->currentText();
    if (!IsValidPrintLayout(layout) || cbPrintLayout->findText(layout) >= 0) return;
    cbPrintLayout->addItem(layout);
    KeepLayouts(layout);
}

void TPrintPreviewForm::btnRemovePrintLayoutClick() {
    const int index = cbPrintLayout->findText(cbPrintLayout->currentText());
    if (index < 0) return;
    cbPrintLayout->removeItem(index);
    KeepLayouts(cbPrintLayout->count() > 0 ? cbPrintLayout->itemText(0) : "1x1");
}

void TPrintPreviewForm::KeepLayouts(const QString& chosen) {
    QStringList layouts;
    for (int i = 0; i < cbPrintLayout->count(); ++i) layouts << cbPrintLayout->itemText(i);
    layouts.sort();
    {
        const QSignalBlocker quiet(cbPrintLayout);
        cbPrintLayout->clear();
        cbPrintLayout->addItems(layouts);
        cbPrintLayout->setCurrentIndex(cbPrintLayout->findText(chosen));
        cbPrintLayout->setEditText(chosen);
    }
    UpdatePage();
    try {
        SavePrintLayouts(PrintLayoutFile(), layouts);
    } catch (const Error& error) {
        GetLogger()->LogException("PrintPreviewForm", error);
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("PrintLayoutsNotSaved", "The layouts could not be saved."),
                     .details = error.Message(),
                     .type = QMessageBox::Warning});
    }
}

// --- printer and paper

void TPrintPreviewForm::FillPrinters() {
    const QString chosen =
        PrinterBox->count() > 0 ? PrinterBox->currentText() : GetInfo()->GetPrintSettings()->SelectedPrinter;
    QStringList films;
    for (const auto& printer : GetInfo()->GetDicomSettings()->DicomPrinters) films << printer->Name;
    PrinterBox->Fill(QPrinterInfo::availablePrinterNames(), films);
    PrinterBox->Select(chosen);
    PrinterComboChange();
}

void TPrintPreviewForm::PrinterComboChange() {
    m_printer.reset();
    if (PrinterBox->IsSystemPrinter())
        m_printer = std::make_unique<QPrinter>(QPrinterInfo::printerInfo(PrinterBox->PrinterName()),
                                               QPrinter::HighResolution);
    UpdatePage();
}

void TPrintPreviewForm::SettingsClick() {
    if (m_printer) {
        m_printer->setPageOrientation(IsLandscape() ? QPageLayout::Landscape : QPageLayout::Portrait);
        QPageSetupDialog dialog(m_printer.get(), this);
        if (dialog.exec() != QDialog::Accepted) return;
        QualBox->setCurrentIndex(m_printer->pageLayout().orientation() == QPageLayout::Landscape);
        UpdatePage();
        return;
    }
    TDicomSettingsForm form(this);
    form.ShowPrinters();
    form.ShowModal();  // tells FillPrinters what has changed
}

bool TPrintPreviewForm::IsLandscape() const {
    return QualBox->currentIndex() == 1;
}

void TPrintPreviewForm::SetPaper() {
    const TPrintSettings& print = *GetInfo()->GetPrintSettings();
    PageStyle& style = m_pages.style;
    QSizeF pixels;
    if (m_printer) {
        m_printer->setPageOrientation(IsLandscape() ? QPageLayout::Landscape : QPageLayout::Portrait);
        style.millimetres = m_printer->pageRect(QPrinter::Millimeter).size();
        pixels = m_printer->pageRect(QPrinter::DevicePixel).size();
        if (pixels.width() > largestPrinterPage) pixels *= largestPrinterPage / pixels.width();
    } else {
        const QSizeF inches = turned(FilmInches(FormatBox->currentText()), IsLandscape());
        const TDPrinter* film = GetInfo()->GetDicomSettings()->GetDicomPrinter(PrinterBox->currentText());
        QString resolution = film ? film->Resolution : QString();
        resolution.remove(QRegularExpression("[^0-9]"));
        pixels = inches * (resolution.toInt() > 0 ? resolution.toInt() / 2.54 : 100);
        style.millimetres = inches * millimetresOfInch;
        const double margin = 2 * print.PaperPrintMarginSize;
        if (style.realSize) style.millimetres -= QSizeF(margin, margin);
    }
    int& largest = GetInfo()->GetAdditionalSettings()->MaxPrintBMPPixel;
    largest = std::max(largest, leastPageWidth);
    if (pixels.width() > largest) pixels *= largest / pixels.width();
    style.pixels = pixels.toSize();
}

void TPrintPreviewForm::EnableControlsByPrinter() {
    const bool isPaper = m_printer != nullptr, isReport = !m_material.report.isEmpty();
    FormatBox->setEnabled(!isPaper);
    cbPrintJobCompr->setEnabled(isPaper);
    // The other ways to fill the paper change the size of the page.
    const bool keepsSize = !isPaper || !GetInfo()->GetPrintSettings()->WindowsPrintUseExtendedModi;
    const bool canBeReal = keepsSize && m_view->HasSizes();
    cbRealSizePrint->setEnabled(canBeReal);
    if (!canBeReal && cbRealSizePrint->isChecked()) {
        cbRealSizePrint->setChecked(false);
        cbRealSizePrintClick();
    }
    for (QWidget* part : {static_cast<QWidget*>(cbPrintLayout), static_cast<QWidget*>(btnAddPrintLayout),
                          static_cast<QWidget*>(btnRemovePrintLayout)})
        part->setEnabled(!cbRealSizePrint->isChecked() && !isReport);
}

void TPrintPreviewForm::cbRealSizePrintClick() {
    if (cbRealSizePrint->isChecked()) {
        const QSignalBlocker quiet(cbPrintLayout);
        cbPrintLayout->setEditText("1x1");
        ShowStudyInf->setChecked(true);
        m_pages.changes.ResetZoomProperties();
    }
    UpdatePage();
}

// Without a header only the texts in the picture tell whose it is, and in real size they may lie outside.
void TPrintPreviewForm::ShowWarning() {
    const bool isNeeded = cbRealSizePrint->isChecked() && !ShowStudyInf->isChecked();
    if (isNeeded == imWarningSign->isVisibleTo(this)) return;
    imWarningSign->setPixmap(
        NyIconPixmap("warning", 18, StyleColors::Current().Warning, devicePixelRatioF()));
    imWarningSign->setVisible(isNeeded);
    if (isNeeded && isVisible())
        QToolTip::showText(cbRealSizePrint->mapToGlobal(QPoint(0, cbRealSizePrint->height())),
                           imWarningSign->toolTip(), imWarningSign, {}, hintTime);
}

// --- the job

PrintTarget TPrintPreviewForm::Target() const {
    const TNyInfo& info = *GetInfo();
    const TPrintSettings& print = *info.GetPrintSettings();
    PrintTarget target;
    target.name = PrinterBox->PrinterName();
    target.contrast = print.PaperPrintContrastAdjust;
    target.brightness = print.PaperPrintBrightnessAdjust;
    if (PrinterBox->IsDummy()) return target;
    if (m_printer) {
        target.kind = PrintTarget::Paper;
        target.layout = m_printer->pageLayout();
        target.isReduced = cbPrintJobCompr->isChecked();
        target.mode = print.WindowsPrintUseExtendedModi ? print.WindowsPrintMode : 0;
        return target;
    }
    target.kind = PrintTarget::Film;
    const TDPrinter* printer = info.GetDicomSettings()->GetDicomPrinter(target.name);
    if (!printer) return target;  // without a node: the caller tells
    print.CheckPrintAttributes();
    target.node = std::make_shared<TDCMNetClass>();
    target.node->IP = printer->IP;
    target.node->Port = printer->Port;
    target.node->ServerAlias = printer->Name;
    const QString own = info.GetServerSettings()->AETitle;
    target.node->SetLocalAET(own.isEmpty() ? "Quorin" : own);
    target.node->SetRemoteAET(printer->AETitle);
    TPrintConfig& film = target.film;
    film.NumberOfCopies = quint16(print.NumberOfCopies);
    film.MinDensity = print.MinDensity;
    film.MaxDensity = print.MaxDensity;
    film.PrintPriority = print.PrintPriority;
    film.MediumType = print.MediumType;
    film.FilmDestination = print.FilmDestination;
    film.DisplayFormat = "STANDARD\\1,1";
    film.FilmOrientation = IsLandscape() ? "LANDSCAPE" : "PORTRAIT";
    film.Magnification = printer->Interpolation;
    film.FilmSize = FormatBox->currentText();
    film.BorderDensity = printer->Density;
    film.Trim = print.Trim;
    film.EmptyImageDensity = print.EmptyImageDensity;
    film.RequestedDecimateCropBehavior = print.RequestedDecimateCropBehavior;
    film.UseRequestedImageSize = m_pages.style.realSize;
    film.RequestedImageSize = m_pages.style.millimetres.width();
    return target;
}

void TPrintPreviewForm::PrintBtnClick() {
    const PrintTarget target = Target();
    if (target.kind == PrintTarget::Film && !target.node) {
        JobEnded(TNyLocalize::Localize("PrintNoPrinter", "There is no printer of this name."));
        return;
    }
    m_job = new PrintJob(m_pages, target, this);
    connect(m_job, &PrintJob::Progress, this, [this](int page, int percent) {
        const QString text = TNyLocalize::Localize("PrintProgress", "Printing Page %s - %s%");
        m_progressText->setText(FillPlaceholders(text, {QString::number(page), QString::number(percent)}));
        m_progress->setValue(percent);
    });
    connect(m_job, &PrintJob::SendFailed, this, [this, name = target.name](int page, const QString& reason) {
        const auto answer = ShowMessage(this, {.text = Messages.value(AssociationFailed),
                                               .details = name + "\n" + pageName(page) + "\n" + reason,
                                               .type = QMessageBox::Question,
                                               .buttons = QMessageBox::Yes | QMessageBox::No,
                                               .defaultButton = QMessageBox::Yes});
        m_job->Retry(answer == QMessageBox::Yes);
    });
    connect(m_job, &PrintJob::Finished, this, &TPrintPreviewForm::JobEnded, Qt::QueuedConnection);
    for (QWidget* part : {m_tools, m_options, static_cast<QWidget*>(m_view)}) part->setEnabled(false);
    btnCancel->setEnabled(true);
    ProcessPanel->show();
    ProcessPanel->raise();
    btnCancel->setFocus();
    m_job->Start();
}

void TPrintPreviewForm::JobEnded(const QString& problem) {
    const QString page = m_job ? pageName(m_job->Page()) + "\n" : QString();
    if (m_job) m_job->deleteLater();
    m_job = nullptr;
    ProcessPanel->hide();
    for (QWidget* part : {m_tools, m_options, static_cast<QWidget*>(m_view)}) part->setEnabled(true);
    PrintBtn->setFocus();
    if (problem.isEmpty()) return;
    ShowMessage(this,
                {.text = TNyLocalize::Localize("PrintAborted", "Print job aborted or an error occurred."),
                 .details = PrinterBox->PrinterName() + "\n" + page + problem,
                 .type = QMessageBox::Warning});
}
