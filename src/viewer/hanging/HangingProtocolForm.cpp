#include "viewer/hanging/HangingProtocolForm.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QListWidget>
#include <QRadioButton>
#include <QSpinBox>
#include <QTabWidget>
#include <QTableWidget>

#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/controls/SmallControls.h"
#include "ui/language/Language.h"
#include "viewer/ViewPool.h"

namespace {

const QString Form = QStringLiteral("HangingProtocolForm");
enum Text {
    AskDelete,
    AskAlternative,
    NoInformation,
    ForSameSeries,
    NotShown,
    OnMonitor2,
    ForAllOthers,
    AllGo,
    CountAlike
};
enum Page { Specific, General, Setup };
enum Column { Series, View, Tiling, Rotation, Zoom, Window };

constexpr int longestName = 120, mostViews = 5;

QComboBox* makeChoice(const QStringList& texts, int chosen) {
    auto* box = new QComboBox;
    box->addItems(texts);
    box->setCurrentIndex(chosen);
    return box;
}

template <class Button>
Button* makeButton(const char* name, const char* caption, bool checked) {
    auto* button = new Button(caption);
    button->setObjectName(name);
    button->setChecked(checked);
    return button;
}

TNyMaterialSpeedButton* makeIconButton(const char* name, const char* icon, const char* hint) {
    auto* button = new TNyMaterialSpeedButton;
    button->setObjectName(name);
    button->setToolTip(hint);
    button->SetIcon(icon, 18);
    return button;
}

QLabel* makeNote(const QString& text) {
    QLabel* note = MakeLabel("note", text);
    note->setWordWrap(true);
    return note;
}

// Radio buttons exclude each other within their parent.
QWidget* makeGroup(const QList<QWidget*>& buttons) {
    auto* group = new QWidget;
    auto* row = new QHBoxLayout(group);
    row->setContentsMargins({});
    row->setSpacing(16);
    for (QWidget* button : buttons) row->addWidget(button);
    row->addStretch();
    return group;
}

QString modalitiesOf(const TStudyInfo& study) {
    QStringList modalities = study.Modalities.split('\\', Qt::SkipEmptyParts);
    modalities.removeAll("PR");
    return modalities.join('/');
}

}  // namespace

THangingProtocolForm::THangingProtocolForm(const Material& material, QWidget* AOwner)
    : TNyCustomForm(AOwner),
      Messages(LocalizeLines(
          Form, "Messages",
          {"Delete these hanging protocols?",
           "There already exists a specific HP for this study. Press “Yes” to add this new HP as an "
           "alternative. Press “No” to overwrite the existing HP with the new configuration.",
           "No appropriate information available",
           "%1 studies with the same series will open as the screen shows this one now: views, tool, texts.",
           "not shown", "%1 on monitor 2", "All other %1 studies will open like this.",
           "All hanging protocols for %1 studies, also those for certain series:",
           "Series whose descriptions contain the same one of these texts count as alike."})),
      m_material(material),
      m_file(material.file),
      m_modalities(modalitiesOf(material.study)) {
    setWindowTitle("Hanging Protocols");
    m_section = m_file.SectionFor(m_material.study);

    pcMain = new QTabWidget;
    pcMain->addTab(makeSpecificPage(), "Specific");
    pcMain->addTab(makeGeneralPage(), "General");
    pcMain->addTab(makeSetupPage(), "Setup");

    btDelete = makeButton<QPushButton>("btDelete", "Delete", false);
    auto* buttons = new TButtonRow;
    buttons->AddAtLeft(btDelete);
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnSave = buttons->AddMainButton("btnSave", "Save");
    connect(btnSave, &QPushButton::clicked, this, &THangingProtocolForm::saveClick);
    connect(btDelete, &QPushButton::clicked, this, &THangingProtocolForm::deleteClick);
    connect(edProtName, &QLineEdit::textChanged, this, &THangingProtocolForm::showButtons);
    connect(pcMain, &QTabWidget::currentChanged, this, &THangingProtocolForm::showButtons);
    LayOutDialog(this, pcMain, buttons);
    showButtons();
    edProtName->setFocus();
    UpdateLanguage();
}

QWidget* THangingProtocolForm::makeSpecificPage() {
    edProtName = new QLineEdit;
    edProtName->setMaxLength(longestName);
    edProtName->setText(m_file.Has(m_section) ? m_file.Alternatives(m_section).first()
                                              : m_section.left(longestName));
    edProtName->selectAll();
    m_series = new QTableWidget;
    m_series->setProperty("framed", true);
    m_series->setSelectionMode(QTableView::NoSelection);
    m_series->setMinimumSize(760, 240);
    SetUpTable(m_series);
    showSeries();
    edProtName->setEnabled(!m_section.isEmpty());
    m_series->setEnabled(!m_section.isEmpty());

    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addLayout(MakeField("lbProtName", "Protocol Name", edProtName));
    content->addLayout(MakeField("lbDescr", "Series Descriptions", m_series));
    content->addWidget(
        makeNote(m_section.isEmpty() ? Messages[NoInformation] : Messages[ForSameSeries].arg(m_modalities)));
    return MakePage("tsSpecific", content);
}

void THangingProtocolForm::showSeries() {
    const QStringList columns =
        LocalizeLines(Form, "Columns", {"Series", "View", "Tiling", "Rotation", "Zoom", "Window"});
    const QStringList zooms = LocalizeLines(Form, "gbZoom", {"Best Fit", "Original (1:1)", "Custom: %1 %"});
    const QStringList windows = LocalizeLines(Form, "gbWindow", {"Default", "Auto", "Custom: W %1, C %2"});
    m_series->setColumnCount(int(columns.size()));
    m_series->setHorizontalHeaderLabels(columns);
    m_series->setRowCount(int(m_material.layout.series.size()));
    for (int row = 0; row < m_series->rowCount(); ++row) {
        const auto& [key, hanging] = m_material.layout.series[row];
        const auto show = [&](Column column, const QString& text) {
            m_series->setItem(row, column, new QTableWidgetItem(text));
        };
        const auto offer = [&](Column column, const QStringList& texts, int chosen) {
            QComboBox* box = makeChoice(texts, chosen);
            box->setAccessibleName(columns[column]);
            m_series->setCellWidget(row, column, box);
        };
        show(Series, key);
        for (const TSeriesInfo& series : m_material.study.Series)
            if (series.SerInstUID == hanging.FSerInstUID) show(Series, series.SerDesc);
        if (hanging.FPosition < 1) {
            show(View, Messages[NotShown]);
            continue;
        }
        const QString view = QString::number((hanging.FPosition - 1) % ViewPool::PerMonitor + 1);
        show(View, hanging.FMonitor == 2 ? Messages[OnMonitor2].arg(view) : view);
        show(Tiling, hanging.GetTilingAsString().replace('X', " x "));
        show(Rotation, QString::number(hanging.FRotation) + "°");
        offer(Zoom, {zooms[0], zooms[1], zooms[2].arg(hanging.FZoom)}, hanging.FZoomType);
        QStringList ofWindow = windows.first(2);
        if (hanging.FWidth > 0) ofWindow << windows[2].arg(hanging.FWidth).arg(hanging.FCenter);
        offer(Window, ofWindow, hanging.FWindowType);
    }
    m_series->resizeColumnsToContents();
    m_series->resizeRowsToContents();
}

QWidget* THangingProtocolForm::makeGeneralPage() {
    const HangingProtocol& screen = m_material.layout;
    rbAuto = makeButton<QRadioButton>("rbAuto", "Auto Layout", false);
    rbDefine = makeButton<QRadioButton>("rbDefine", "Fixed Layout", true);
    auto* grids = new QGridLayout;
    grids->setHorizontalSpacing(16);
    grids->setVerticalSpacing(8);
    const auto addGrid = [&](const QPoint& grid, const char* columns, const char* rows) {
        for (const auto& [caption, value] : {std::pair(columns, grid.x()), std::pair(rows, grid.y())}) {
            auto* box = new QSpinBox;
            box->setRange(1, mostViews);
            box->setValue(value);
            connect(rbDefine, &QRadioButton::toggled, box, &QWidget::setEnabled);
            m_grids << box;
            const int number = int(m_grids.size());
            grids->addLayout(MakeField(QStringLiteral("lbGrid%1").arg(number), caption, box),
                             (number - 1) / 2, (number - 1) % 2);
        }
    };
    addGrid(*screen.monitor1, "Monitor 1: Columns", "Monitor 1: Rows");
    if (screen.monitor2) addGrid(*screen.monitor2, "Monitor 2: Columns", "Monitor 2: Rows");
    cbMode = makeChoice(LocalizeLines(Form, "cbMode",
                                      {"Synchronize all series", "Bind series", "Tile images of series",
                                       "Show orientation lines", "Default (tile series of study)"}),
                        screen.presentationMode);

    cbTools =
        makeChoice(LocalizeLines(Form, "cbTools",
                                 {"Stack through series", "Window (brightness/contrast)", "Measure distance",
                                  "Measure angle", "Annotate", "Draw shutter", "Short zoom", "Scroll zoom",
                                  "Zoom & Pan", "Ratio", "Cobb's angle", "Square ROI", "Circular ROI",
                                  "Polygonal ROI", "Perpendicular Distance", "Measure Interior Angle",
                                  "Measure Point to Line distance", "Measure Norberg angle"}),
                   screen.defaultTool);
    cbWindowing = makeChoice(LocalizeLines(Form, "cbWindowing",
                                           {"Prefer VOI Look Up Table if existent",
                                            "Linear (recommended values)", "Auto contrast"}),
                             screen.defaultWindowing);
    cbZoom =
        makeChoice(LocalizeLines(Form, "cbZoom", {"Optimal (Fit in)", "Original (1:1)"}), screen.defaultZoom);
    cboxTextOL = makeButton<QCheckBox>("cboxTextOL", "Show text overlay", screen.textOverlay);
    cboxBmpOL = makeButton<QCheckBox>("cboxBmpOL", "Show Bitmap overlays", screen.bitmapOverlay);
    rbSeries = makeButton<QRadioButton>("rbSeries", "Series", screen.scope == 0);
    rbImage = makeButton<QRadioButton>("rbImage", "Image", screen.scope != 0);

    auto* layout = new QVBoxLayout;
    layout->setSpacing(12);
    layout->addWidget(MakeLabel("heading", "Layout", "lbLayout"));
    layout->addWidget(makeGroup({rbDefine, rbAuto}));
    layout->addLayout(grids);
    layout->addLayout(MakeField("lbMode", "Presentation Mode", cbMode));
    layout->addLayout(
        MakeField("lbViewport", "Changes of a picture hold for", makeGroup({rbSeries, rbImage})));
    layout->addStretch();
    auto* tools = new QVBoxLayout;
    tools->setSpacing(12);
    tools->addWidget(MakeLabel("heading", "Tools", "lbTools"));
    tools->addLayout(MakeField("lbDefaultTool", "Default tool", cbTools));
    tools->addLayout(MakeField("lbWindowing", "Default windowing", cbWindowing));
    tools->addLayout(MakeField("lbZoom", "Default zoom", cbZoom));
    tools->addWidget(cboxTextOL);
    tools->addWidget(cboxBmpOL);
    tools->addStretch();
    auto* both = new QHBoxLayout;
    both->setSpacing(32);
    both->addLayout(layout, 1);
    both->addLayout(tools, 1);
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addLayout(both, 1);
    content->addWidget(makeNote(Messages[ForAllOthers].arg(m_modalities)));
    return MakePage("tsGeneral", content);
}

QWidget* THangingProtocolForm::makeSetupPage() {
    cbProtocols = new QListWidget;
    for (const QString& section : m_file.Sections()) {
        auto* item = new QListWidgetItem(m_file.Alternatives(section).join(", "), cbProtocols);
        item->setData(Qt::UserRole, section);
        item->setToolTip(section);
    }
    auto* remove = makeIconButton("SpeedButton2", "delete", "Delete this protocol");
    connect(remove, &QToolButton::clicked, this, [this] { delete cbProtocols->currentItem(); });
    cbSubStrings = new QListWidget;
    cbSubStrings->addItems(m_file.SubStrings());
    m_subString = new QLineEdit;
    m_subString->setMaxLength(longestName);
    connect(cbSubStrings, &QListWidget::currentTextChanged, m_subString, &QLineEdit::setText);
    auto* plus = makeIconButton("PlusBtn1", "add", "Add this text");
    auto* minus = makeIconButton("MinusBtn1", "remove", "Remove this text");
    connect(plus, &QToolButton::clicked, this, &THangingProtocolForm::PlusBtn1Click);
    connect(minus, &QToolButton::clicked, this, &THangingProtocolForm::MinusBtn1Click);
    for (QListWidget* list : {cbProtocols, cbSubStrings}) list->setProperty("framed", true);

    auto* protocols = new QVBoxLayout;
    protocols->setSpacing(8);
    protocols->addLayout(MakeField("lbProtocols", "Available Protocols", cbProtocols), 1);
    protocols->addWidget(remove, 0, Qt::AlignRight);
    auto* text = new QHBoxLayout;
    text->setSpacing(4);
    text->addLayout(MakeField("lbSubStrings", "Substrings", m_subString), 1);
    text->addWidget(plus, 0, Qt::AlignBottom);
    text->addWidget(minus, 0, Qt::AlignBottom);
    auto* substrings = new QVBoxLayout;
    substrings->setSpacing(8);
    substrings->addLayout(text);
    substrings->addWidget(cbSubStrings, 1);
    substrings->addWidget(makeNote(Messages[CountAlike]));
    auto* content = new QHBoxLayout;
    content->setSpacing(32);
    content->addLayout(protocols, 1);
    content->addLayout(substrings, 1);
    return MakePage("tsSetup", content);
}

void THangingProtocolForm::showButtons() {
    const int page = pcMain->currentIndex();
    btDelete->setVisible(page != Setup);
    btDelete->setEnabled(page == Specific ? m_file.Has(m_section) : m_file.HasProtocols());
    btnSave->setEnabled(page != Specific ||
                        (!m_section.isEmpty() && !edProtName->text().trimmed().isEmpty()));
}

void THangingProtocolForm::saveClick() {
    saveSetup();  // holds for the other pages, too
    if (pcMain->currentIndex() == Specific) {
        m_section = m_file.SectionFor(m_material.study);
        if (!saveSpecific()) return;
    }
    if (pcMain->currentIndex() == General) saveGeneral();
    finish();
}

bool THangingProtocolForm::saveSpecific() {
    if (m_file.Has(m_section)) {
        const auto answer =
            ShowMessage(this, {.text = Messages[AskAlternative],
                               .details = m_file.Alternatives(m_section).join('\n'),
                               .type = QMessageBox::Question,
                               .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                               .defaultButton = QMessageBox::Yes});
        if (answer == QMessageBox::Cancel) return false;
        if (answer == QMessageBox::No) m_file.Erase(m_section);
    }
    HangingProtocol& layout = m_material.layout;
    layout.name = edProtName->text().trimmed();
    for (int row = 0; row < layout.series.size(); ++row) {
        THPArray& hanging = layout.series[row].hanging;
        if (const auto* zoom = qobject_cast<QComboBox*>(m_series->cellWidget(row, Zoom)))
            hanging.FZoomType = zoom->currentIndex();
        if (const auto* window = qobject_cast<QComboBox*>(m_series->cellWidget(row, Window)))
            hanging.FWindowType = window->currentIndex();
    }
    Result = m_file.Add(m_section, layout) + 1;
    return true;
}

void THangingProtocolForm::saveGeneral() {
    HangingProtocol general;
    general.autoLayout = rbAuto->isChecked();
    general.monitor1 = QPoint(m_grids[0]->value(), m_grids[1]->value());
    if (m_grids.size() > 2) general.monitor2 = QPoint(m_grids[2]->value(), m_grids[3]->value());
    general.presentationMode = cbMode->currentIndex();
    general.defaultTool = cbTools->currentIndex();
    general.defaultWindowing = cbWindowing->currentIndex();
    general.defaultZoom = cbZoom->currentIndex();
    general.textOverlay = cboxTextOL->isChecked();
    general.bitmapOverlay = cboxBmpOL->isChecked();
    general.scope = rbSeries->isChecked() ? 0 : 1;
    m_file.WriteGeneral(general);
}

void THangingProtocolForm::saveSetup() {
    PlusBtn1Click();  // a text that was typed is meant
    QStringList kept, texts;
    for (int i = 0; i < cbProtocols->count(); ++i)
        kept << cbProtocols->item(i)->data(Qt::UserRole).toString();
    for (int i = 0; i < cbSubStrings->count(); ++i) texts << cbSubStrings->item(i)->text();
    for (const QString& section : m_file.Sections())
        if (!kept.contains(section)) m_file.Erase(section);
    m_file.WriteSubStrings(texts);
}

void THangingProtocolForm::deleteClick() {
    if (pcMain->currentIndex() == Specific) {
        if (!isSure(m_file.Alternatives(m_section).join('\n'))) return;
        m_file.Erase(m_section);
    } else {
        QStringList all{Messages[AllGo].arg(m_modalities)};
        for (const QString& section : m_file.Sections()) all << m_file.Alternatives(section);
        if (!isSure(all.join('\n'))) return;
        m_file.EraseAll();
    }
    finish();
}

bool THangingProtocolForm::isSure(const QString& whatGoes) {
    return ShowMessage(this, {.text = Messages[AskDelete],
                              .details = whatGoes,
                              .type = QMessageBox::Question,
                              .buttons = QMessageBox::Yes | QMessageBox::No,
                              .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

// As series descriptions are written in protocols: else it would be found in none.
void THangingProtocolForm::PlusBtn1Click() {
    const QString text = THangingProtocolClass::NormalizeSeriesDescription(m_subString->text());
    if (!text.isEmpty() && cbSubStrings->findItems(text, Qt::MatchFixedString).isEmpty())
        cbSubStrings->addItem(text);
    m_subString->clear();
}

void THangingProtocolForm::MinusBtn1Click() {
    qDeleteAll(cbSubStrings->findItems(m_subString->text().trimmed(), Qt::MatchFixedString));
    m_subString->clear();
}

void THangingProtocolForm::finish() {
    if (m_file.Save()) return accept();
    ShowMessage(this, {.text = TNyLocalize::Localize("StateNotWritten", "The file could not be written."),
                       .details = m_file.Path(),
                       .type = QMessageBox::Warning});
    reject();
}
