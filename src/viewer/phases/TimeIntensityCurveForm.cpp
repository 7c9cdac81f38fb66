/*
 * Shows the curves of one study with a legend to hide single ones, and draws the same chart on a
 * PDF page. Everything visible passes through Refresh, which fetches the curves from the manager
 * anew; it is called for a new study, a change in the manager, a new language and when the window
 * appears. The export button only sends ExportWanted, and Page delivers the document to whoever
 * asks. The manager is held by reference and must outlive the window.
 */
#include "viewer/phases/TimeIntensityCurveForm.h"

#include <QBuffer>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QPainter>
#include <QPdfWriter>
#include <QVBoxLayout>

#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "picture/StudyCaption.h"
#include "ui/DialogParts.h"
#include "ui/Styles.h"
#include "ui/language/AgeText.h"
#include "ui/language/Language.h"
#include "viewer/phases/CurveChart.h"

constexpr int pageResolution = 96;  // dots per inch: sizes as on the screen

TTimeIntensityCurveForm::TTimeIntensityCurveForm(TMultiPhaseManager& manager, QWidget* AOwner)
    : TNyCustomForm(AOwner),
      FMultiPhaseManager(manager),
      m_study(MakeLabel("heading")),
      Chart1(new CurveChart),
      m_legend(new QWidget),
      ClearButton(new QPushButton("Clear")) {
    setWindowTitle("Time Intensity Curve");
    setMinimumSize(560, 400);
    resize(960, 600);
    ClearButton->setObjectName("ClearButton");
    ClearButton->setAutoDefault(false);
    // Nothing is redrawn here: the manager answers with Changed, which leads to Refresh.
    connect(ClearButton, &QPushButton::clicked, this,
            [this] { FMultiPhaseManager.ClearAllROIDataSeries(FStudyInfo.StudyInstanceUID); });
    auto* legend = new QHBoxLayout(m_legend);
    legend->setContentsMargins(0, 0, 0, 0);
    legend->setSpacing(16);

    auto* buttons = new TButtonRow;
    buttons->AddAtLeft(ClearButton);
    QPushButton* CloseButton = buttons->AddButton("CloseButton", "Close");
    connect(CloseButton, &QPushButton::clicked, this, &QDialog::close);
    ExportButton = buttons->AddMainButton("ExportButton", "Export");
    connect(ExportButton, &QPushButton::clicked, this, &TTimeIntensityCurveForm::ExportWanted);
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addWidget(m_study);
    content->addWidget(Chart1, 1);
    content->addWidget(m_legend);
    LayOutDialog(this, content, buttons);
    connect(&manager, &TMultiPhaseManager::Changed, this, &TTimeIntensityCurveForm::Refresh);
    CloseButton->setFocus();
    // Comes after the widgets have been made, since it fills the legend and refreshes.
    UpdateLanguage();
}

void TTimeIntensityCurveForm::LoadROIDataIntoDiagram(const TStudyInfo& study, bool canStore) {
    FStudyInfo = study;
    m_canStore = canStore;
    Refresh();
}

void TTimeIntensityCurveForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    // The captions of the boxes are translated only when they are made, so the boxes are thrown
    // away and the next Refresh that takes effect makes new ones. All curves are ticked again
    // after that.
    FillLegend(0);
    Refresh();
}

void TTimeIntensityCurveForm::showEvent(QShowEvent* event) {
    TNyCustomForm::showEvent(event);
    // Catches up with the changes that Refresh skipped while the window was hidden.
    Refresh();
}

void TTimeIntensityCurveForm::Refresh() {
    if (!isVisible()) return;
    const QList<TimeCurve> curves = FMultiPhaseManager.Curves(FStudyInfo.StudyInstanceUID);
    m_study->setText(FStudyInfo.StudyInstanceUID.isEmpty() ? QString() : GetStudyTabCaption(FStudyInfo));
    Chart1->SetCurves(curves);
    ClearButton->setEnabled(!curves.isEmpty());
    ExportButton->setEnabled(!curves.isEmpty() && m_canStore);
    FillLegend(int(curves.size()));
    // The boxes come in the order in which FillLegend added them, so box i belongs to curve i.
    const QList<QCheckBox*> boxes = m_legend->findChildren<QCheckBox*>();
    for (int i = 0; i < boxes.size(); ++i) {
        QPixmap line(boxes[i]->iconSize());
        line.fill(Qt::transparent);
        // In an icon 16 pixels high the line covers rows 7 and 8. The painter is a temporary and
        // has finished before the pixmap is made into an icon.
        QPainter(&line).fillRect(0, line.height() / 2 - 1, line.width(), 2,
                                 CurveChart::CurveColor(i, StyleColors::Current().IsDark()));
        boxes[i]->setIcon(line);
    }
}

QByteArray TTimeIntensityCurveForm::Page() const {
    const TStudyInfo& study = FStudyInfo;
    QString age;
    // The age needs both dates; if one is missing, it stays empty.
    if (study.StudyDay() && study.BirthDay()) age = AgeText(CalcAge(*study.StudyDay(), *study.BirthDay()));
    const QStringList heading{QStringList{ShownName(study.PatientName), study.PatientSex, age}.join(' '),
                              study.StudyDate + ' ' + study.StudyTime,
                              study.StudyDescription + ' ' + study.Modalities, study.InstitutionName};

    QByteArray document;
    QBuffer buffer(&document);
    buffer.open(QIODevice::WriteOnly);
    QPdfWriter writer(&buffer);
    writer.setResolution(pageResolution);
    writer.setPageLayout({QPageSize(QPageSize::A4), QPageLayout::Landscape, QMarginsF(15, 15, 15, 15),
                          QPageLayout::Millimeter});
    QPainter painter(&writer);
    // The writer gives the size inside the margins: 267 by 180 mm, about 1009 by 680 dots at this
    // resolution.
    QRect area(0, 0, writer.width(), writer.height()), text;
    // The last argument receives the rectangle that the heading really takes, wrapped lines
    // included, and the chart begins one line height below it.
    painter.drawText(area, Qt::AlignLeft | Qt::AlignTop | Qt::TextWordWrap, heading.join('\n'), &text);
    area.setTop(text.bottom() + painter.fontMetrics().height());
    Chart1->DrawOnPaper(painter, area);
    // Completes the PDF in the buffer, so it has to happen before the document is returned.
    painter.end();
    return document;
}

// Makes a box for each curve, but none for a single curve, which is always shown.
void TTimeIntensityCurveForm::FillLegend(int curves) {
    const int boxes = curves > 1 ? curves : 0;
    QList<QCheckBox*> present = m_legend->findChildren<QCheckBox*>();
    // With the same number of boxes the old ones stay, and with them the reader's ticks.
    if (present.size() == boxes) return;
    // Deleting a box also takes its item out of the layout, so the loop below finds only the
    // stretch. Deleting an item alone would leave the box alive.
    qDeleteAll(present);
    auto* layout = static_cast<QHBoxLayout*>(m_legend->layout());
    while (QLayoutItem* item = layout->takeAt(0)) delete item;
    // Counts curves, not boxes: when two curves become one, the one that is left may have been
    // hidden and has no box any more to bring it back.
    for (int i = 0; i < curves; ++i) Chart1->SetCurveVisible(i, true);
    for (int i = 0; i < boxes; ++i) {
        auto* box = new QCheckBox(TNyLocalize::Localize("Curve", "Curve") + ' ' + QString::number(i + 1));
        box->setChecked(true);
        connect(box, &QCheckBox::toggled, Chart1,
                [this, i](bool visible) { Chart1->SetCurveVisible(i, visible); });
        layout->addWidget(box);
    }
    layout->addStretch();
    m_legend->setVisible(boxes > 0);
}
