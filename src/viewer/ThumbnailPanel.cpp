/*
 * Shows one or two thumbnail bars between two columns of buttons and keeps buttons, bars and name
 * labels in line with the open studies. Signals of the study model and of the placement all lead
 * to updateButtons, which also refreshes the names. The clicks change nothing here directly: the
 * arrows emit StudyWanted, while adding and closing go to the placement, whose signals then bring
 * the panel up to date. The placement therefore has to be set before those two buttons are used.
 */
#include "viewer/ThumbnailPanel.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCursor>
#include <QMenu>

#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "ui/DialogParts.h"
#include "ui/ThumbBar.h"
#include "ui/controls/SmallControls.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/StudyTabs.h"

namespace {

// Widths in pixels. The name column may grow to twice this value, see updateNames.
constexpr int buttonColumn = 36, nameColumn = 120;

// The buttons come without a parent; adding them to the layout makes the column their owner. The
// stretches at both ends keep them in the middle of the height.
QWidget* column(const char* name, const QList<QWidget*>& buttons) {
    auto* panel = new QWidget;
    panel->setObjectName(name);
    panel->setFixedWidth(buttonColumn);
    auto* layout = new QVBoxLayout(panel);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(2);
    layout->addStretch();
    for (QWidget* button : buttons) layout->addWidget(button, 0, Qt::AlignHCenter);
    layout->addStretch();
    return panel;
}

QLabel* nameLabel() {
    QLabel* label = MakeLabel("heading");
    label->setWordWrap(true);
    label->setMargin(4);
    label->hide();
    return label;
}

// Has the parameters that Distinct calls it with in updateNames. The time is added only on
// request, between the date and the line break.
QString dateAndName(const TStudyInfo& study, bool withTime) {
    const QString time = withTime ? ' ' + FormatDicomTime(study.StudyTime, "HH:mm") : QString();
    return FormatDicomDate(study.StudyDate) + time + '\n' + ShownName(study.PatientName);
}

}  // namespace

ThumbnailPanel::ThumbnailPanel(StudyModel& studies, QWidget* parent)
    : TFoldPanel(TFoldOrientation::foVertical, parent),
      SeriesScrollBox(new TThumbBar),
      SeriesScrollBox2(new TThumbBar),
      m_studies(studies) {
    setObjectName("fpSeriesThumb");
    SetCaption(TNyLocalize::Localize("Thumbnails", "Thumbnails"));
    SeriesScrollBox->setObjectName("SeriesScrollBox");
    SeriesScrollBox2->setObjectName("SeriesScrollBox2");
    for (QWidget* strip : {SeriesScrollBox, SeriesScrollBox2}) strip->setAccessibleName("Thumbnails");
    SeriesScrollBox2->hide();
    sbQuery = new QToolButton;
    sbQuery->setObjectName("sbQuery");
    sbQuery->setProperty("translated", false);  // the command translates its texts
    sbQuery->setFocusPolicy(Qt::NoFocus);
    sbQuery->setIconSize({18, 18});
    sbPrevStudy = addButton("sbPrevStudy", "chevron-left", "Previous Study", &ThumbnailPanel::previous);
    sbNextStudy = addButton("sbNextStudy", "chevron-right", "Next Study", &ThumbnailPanel::next);
    sbAdd = addButton("sbAdd", "add", "Show a second study", &ThumbnailPanel::add);
    sbClose = addButton("sbClose", "close", "Close the second study", &ThumbnailPanel::close);

    auto* layout = new QHBoxLayout(ContentsWidget());
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(column("pnLeftOfScrollbox", {sbQuery, sbPrevStudy, sbNextStudy}));
    layout->addWidget(m_mainName = nameLabel());
    // Both bars have the same stretch, so they share the width evenly. A hidden widget takes no
    // room in the layout, so without a second study this bar gets the rest alone.
    layout->addWidget(SeriesScrollBox, 1);
    layout->addWidget(m_secondName = nameLabel());
    layout->addWidget(SeriesScrollBox2, 1);
    layout->addWidget(column("pnRightOfScrollbox", {sbAdd, sbClose}));

    for (auto signal : {&StudyModel::StudyAdded, &StudyModel::ActiveStudyChanged, &StudyModel::StudyChanged})
        connect(&studies, signal, this, &ThumbnailPanel::updateButtons);
}

// The update at the end is needed because the placement may hold studies already, for which no
// signal will come. A second call would keep the connections to the earlier placement.
void ThumbnailPanel::SetPlacement(SeriesPlacement& where) {
    m_placement = &where;
    for (auto signal : {&SeriesPlacement::MainStudyChanged, &SeriesPlacement::SecondStudyChanged})
        connect(m_placement, signal, this, &ThumbnailPanel::updateButtons);
    updateButtons();
}

// The button takes its text, icon, tooltip and enabled state from the action and follows its later
// changes.
void ThumbnailPanel::SetQueryCommand(QAction* command) {
    sbQuery->setDefaultAction(command);
}

TNyMaterialSpeedButton* ThumbnailPanel::addButton(const char* name, const char* icon, const QString& hint,
                                                  void (ThumbnailPanel::*click)()) {
    auto* button = new TNyMaterialSpeedButton;
    button->setObjectName(name);
    button->SetIcon(icon, 18);
    button->setToolTip(hint);
    button->setFocusPolicy(Qt::NoFocus);
    // Hidden buttons keep their room, so that a second click never meets another button.
    QSizePolicy place = button->sizePolicy();
    place.setRetainSizeWhenHidden(true);
    button->setSizePolicy(place);
    connect(button, &QToolButton::clicked, this, click);
    return button;
}

// With three studies and the first one active only the next arrow shows, with the middle one both,
// with the last one only the previous arrow. This also keeps the index that next and previous send
// within range, as neither checks it. Without a placement the panel acts as if there were no
// second study.
void ThumbnailPanel::updateButtons() {
    const int active = m_studies.ActiveIndex(), count = m_studies.Count();
    const bool second = m_placement && !m_placement->SecondStudy().isEmpty();
    sbPrevStudy->setVisible(count > 1 && active > 0);
    sbNextStudy->setVisible(count > 1 && active < count - 1);
    sbAdd->setVisible(count > 1);
    sbClose->setVisible(second);
    QWidget* focus = QApplication::focusWidget();
    // Otherwise the focus would go from the hidden bar to a button.
    if (!second && SeriesScrollBox2->isAncestorOf(focus)) focus->clearFocus();
    SeriesScrollBox2->setVisible(second);
    updateNames();
}

void ThumbnailPanel::updateNames() {
    const auto show = [this](QLabel* label, const QString& studyUid) {
        label->setText(m_studies.Distinct(m_studies.IndexOf(studyUid), dateAndName));
        // The label is as wide as its wrapped text needs, within limits: a need of 90 gives 120,
        // 170 stays 170, and 300 gives 240.
        label->setFixedWidth(qBound(nameColumn, label->minimumSizeHint().width(), 2 * nameColumn));
        label->setVisible(m_studies.Count() > 1 && !studyUid.isEmpty());
    };
    show(m_mainName, m_placement ? m_placement->MainStudy() : QString());
    show(m_secondName, m_placement ? m_placement->SecondStudy() : QString());
}

// Opens the other study beside the main one. When there are several others, the reader chooses.
void ThumbnailPanel::add() {
    // Takes back the mark that close has set, even if the menu is then dismissed without a choice.
    m_placement->SecondStudyWasClosed = false;
    QMenu menu;
    for (int index = 0; index < m_studies.Count(); ++index) {
        // Only the main study is left out. A second study that is shown already stays in the menu.
        if (m_studies.StudyUid(index) == m_placement->MainStudy()) continue;
        // The index is turned into a study when the entry is chosen, so the order of the studies
        // must stay the same while the menu is open.
        menu.addAction(AsCaption(m_studies.Distinct(index, GetStudyTabCaption)), this,
                       [this, index] { m_placement->OpenSecondStudy(m_studies.StudyUid(index)); });
    }
    // With two studies open, one of them the main one, a single entry is left and runs at once
    // without showing a menu.
    if (menu.actions().size() == 1)
        menu.actions().first()->trigger();
    else
        menu.exec(QCursor::pos());
}

void ThumbnailPanel::close() {
    // Set before the study is removed, so that whatever the removal sets off finds the mark in
    // place.
    m_placement->SecondStudyWasClosed = true;
    m_placement->SetSecondStudy({});
}

void ThumbnailPanel::next() {
    emit StudyWanted(m_studies.ActiveIndex() + 1);
}

void ThumbnailPanel::previous() {
    emit StudyWanted(m_studies.ActiveIndex() - 1);
}
