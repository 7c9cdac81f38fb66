#include "viewer/hanging/HangingProtocolForm.h"

#include <QComboBox>
#include <QHeaderView>
#include <QLineEdit>
#include <QTableWidget>
#include <QVBoxLayout>

#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "viewer/ViewPool.h"

namespace {

const QString Form = QStringLiteral("HangingProtocolForm");
enum Text { AskDelete, AskAlternative, NoInformation, ForWhom, NotShown, OnMonitor2 };
enum Column { Series, View, Tiling, Rotation, Zoom, Window };

constexpr int longestName = 120;

QComboBox* makeChoice(const QString& name, const QStringList& texts, int chosen) {
    auto* box = new QComboBox;
    box->addItems(texts);
    box->setCurrentIndex(chosen);
    box->setAccessibleName(name);
    return box;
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
           "not shown", "%1 on monitor 2"})),
      m_material(material) {
    setWindowTitle("Hanging Protocols");
    const HangingProtocolFile file(m_material.file);
    const QString& section = m_material.section;
    const bool isUsable = HangingProtocolFile::IsSectionName(section);
    const bool exists = isUsable && !file.FindSection(section).isEmpty();

    edProtName = new QLineEdit;
    edProtName->setMaxLength(longestName);
    edProtName->setText(exists ? file.Alternatives(section).first() : section.left(longestName));
    edProtName->selectAll();
    m_series = new QTableWidget;
    m_series->setProperty("framed", true);
    m_series->setSelectionMode(QTableView::NoSelection);
    m_series->setMinimumSize(760, 240);
    SetUpTable(m_series);
    showSeries();
    QStringList modalities = m_material.study.Modalities.split('\\', Qt::SkipEmptyParts);
    modalities.removeAll("PR");
    auto* forWhom =
        MakeLabel("note", isUsable ? Messages[ForWhom].arg(modalities.join('/')) : Messages[NoInformation]);
    forWhom->setWordWrap(true);

    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addLayout(MakeField("lbProtName", "Protocol Name", edProtName));
    content->addLayout(MakeField("lbDescr", "Series Descriptions", m_series));
    content->addWidget(forWhom);

    btDelete = new QPushButton("Delete");
    btDelete->setObjectName("btDelete");
    btDelete->setEnabled(exists);
    auto* buttons = new TButtonRow;
    buttons->AddAtLeft(btDelete);
    connect(buttons->AddButton("btnCancelSpec", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnSaveSpec = buttons->AddMainButton("btnSaveSpec", "Save");
    connect(btnSaveSpec, &QPushButton::clicked, this, &THangingProtocolForm::btnSaveSpecClick);
    connect(btDelete, &QPushButton::clicked, this, &THangingProtocolForm::btDeleteClick);
    connect(edProtName, &QLineEdit::textChanged, btnSaveSpec,
            [this](const QString& name) { btnSaveSpec->setEnabled(!name.trimmed().isEmpty()); });
    for (QWidget* part : std::initializer_list<QWidget*>{edProtName, m_series, btnSaveSpec})
        part->setEnabled(isUsable);
    LayOutDialog(this, content, buttons);
    edProtName->setFocus();
    UpdateLanguage();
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
        QString name = key;
        for (const TSeriesInfo& series : m_material.study.Series)
            if (series.SerInstUID == hanging.FSerInstUID) name = series.SerDesc;
        m_series->setItem(row, Series, new QTableWidgetItem(name));
        if (hanging.FPosition < 1) {
            m_series->setItem(row, View, new QTableWidgetItem(Messages[NotShown]));
            continue;
        }
        const QString view = QString::number((hanging.FPosition - 1) % ViewPool::PerMonitor + 1);
        m_series->setItem(
            row, View, new QTableWidgetItem(hanging.FMonitor == 2 ? Messages[OnMonitor2].arg(view) : view));
        m_series->setItem(row, Tiling, new QTableWidgetItem(hanging.GetTilingAsString().replace('X', " x ")));
        m_series->setItem(row, Rotation, new QTableWidgetItem(QString::number(hanging.FRotation) + "°"));
        m_series->setCellWidget(
            row, Zoom,
            makeChoice(columns[Zoom], {zooms[0], zooms[1], zooms[2].arg(hanging.FZoom)}, hanging.FZoomType));
        QStringList ofWindow = windows.first(2);
        if (hanging.FWidth > 0) ofWindow << windows[2].arg(hanging.FWidth).arg(hanging.FCenter);
        m_series->setCellWidget(row, Window, makeChoice(columns[Window], ofWindow, hanging.FWindowType));
    }
    m_series->resizeColumnsToContents();
    m_series->resizeRowsToContents();
}

void THangingProtocolForm::btnSaveSpecClick() {
    HangingProtocolFile file(m_material.file);
    const QString& section = m_material.section;
    if (!file.FindSection(section).isEmpty()) {
        const auto answer =
            ShowMessage(this, {.text = Messages[AskAlternative],
                               .details = file.Alternatives(section).join('\n'),
                               .type = QMessageBox::Question,
                               .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                               .defaultButton = QMessageBox::Yes});
        if (answer == QMessageBox::Cancel) return;
        if (answer == QMessageBox::No) file.Erase(section);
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
    Result = file.Add(section, layout) + 1;
    save(file);
}

void THangingProtocolForm::btDeleteClick() {
    HangingProtocolFile file(m_material.file);
    if (ShowMessage(this, {.text = Messages[AskDelete],
                           .details = file.Alternatives(m_material.section).join('\n'),
                           .type = QMessageBox::Question,
                           .buttons = QMessageBox::Yes | QMessageBox::No,
                           .defaultButton = QMessageBox::No}) != QMessageBox::Yes)
        return;
    file.Erase(m_material.section);
    save(file);
}

void THangingProtocolForm::save(HangingProtocolFile& file) {
    if (file.Save()) return accept();
    Result = 0;
    ShowMessage(this, {.text = TNyLocalize::Localize("StateNotWritten", "The file could not be written."),
                       .details = file.Path(),
                       .type = QMessageBox::Warning});
}
