/*
 * Floats over the views and shows one chosen image per study, in which the place of the active
 * image is marked. ChooseImage notes the choice in m_chosen under the active study's UID, and
 * showChosen brings it back when the active study changes. Hiding the panel keeps the choices;
 * Clear drops them. The place of the panel is kept in the settings and always held inside the
 * views' area.
 */
#include "viewer/reading/ScoutPanel.h"

#include <QDropEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QToolButton>
#include <algorithm>

#include "core/Config.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/MouseTool.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/controls/ThumbDrag.h"
#include "viewer/ActiveView.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"

namespace {

constexpr QSize PanelSize(260, 284);
constexpr int belowTexts = 150, besideScrollBar = 20;  // first distance from the top and right

TCustomSettings& settings() {
    return *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
}

}  // namespace

ScoutPanel::ScoutPanel(CommandTable& commands, ViewPool& views, const ActiveView& active,
                       const StudyModel& studies)
    : QFrame(&views), m_views(views), m_studies(studies), ScoutPilotdView(new TdView) {
    setObjectName("ScoutPanel");
    setProperty("card", true);
    resize(PanelSize);
    // Closed until its command opens it. The code asks isHidden and not isVisible, since a panel
    // that is open in a hidden window still counts as open.
    hide();
    ScoutPilotdView->setObjectName("scoutAX");
    ScoutPilotdView->Set_DCMtool(MouseTool::ZoomPan);
    ScoutPilotdView->Display().SetShowRuler(false);
    setAcceptDrops(true);

    Scoutpilot = MakeLabel("caption", "Scoutpilot", "Scoutpilot");
    const auto button = [this](const char* name, const char* icon, const char* hint) {
        auto* made = new QToolButton;
        made->setObjectName(name);
        made->setIcon(NyIcon(icon));
        made->setToolTip(hint);
        made->setAccessibleName(hint);
        // A click on a button must not take the keyboard from the views.
        made->setFocusPolicy(Qt::NoFocus);
        return made;
    };
    auto* imgUpdate = button("imgUpdate", "refresh", "Show the active image");
    auto* imgCancel = button("imgCancel", "close", "Close");
    connect(imgUpdate, &QToolButton::clicked, this, &ScoutPanel::takeActiveImage);
    connect(imgCancel, &QToolButton::clicked, this, &QWidget::hide);

    auto* head = new QHBoxLayout;
    head->setContentsMargins(6, 0, 0, 0);
    head->setSpacing(0);
    head->addWidget(Scoutpilot, 1);
    head->addWidget(imgUpdate);
    head->addWidget(imgCancel);
    auto* content = new QVBoxLayout(this);
    content->setContentsMargins(1, 1, 1, 1);
    content->setSpacing(1);
    content->addLayout(head);
    content->addWidget(ScoutPilotdView, 1);
    // The panel is in no layout of the views, so it has to watch their size itself.
    views.installEventFilter(this);
    connect(&studies, &StudyModel::ActiveStudyChanged, this, &ScoutPanel::showChosen);
    // A study without a choice takes its first image here, once the active view has painted one.
    // That image is then the choice, so later paints do nothing.
    connect(&active, &ActiveView::Painted, this, [this] {
        if (!m_chosen.contains(m_studies.ActiveStudyUid())) showChosen();
    });

    commands.Add({.names = {"Scoutpilot1"},
                  .caption = "Scoutpilot",
                  .icon = "scout-lines",
                  .run = [this] { isHidden() ? open() : hide(); },
                  .enabled = [&views] { return views.ActiveView()->GetActiveView()->HasImage(); },
                  .checked = [this] { return !isHidden(); }});
}

ScoutPanel::~ScoutPanel() = default;

void ScoutPanel::open() {
    // Zero for both left and top stands for a panel without a saved place. In an area 1200 wide it
    // then starts at x = 1200 - 260 - 20 = 920 and y = 150.
    const bool wasPlaced = settings().ScoutPilotLeft > 0 || settings().ScoutPilotTop > 0;
    move(wasPlaced ? QPoint(settings().ScoutPilotLeft, settings().ScoutPilotTop)
                   : QPoint(m_views.width() - width() - besideScrollBar, belowTexts));
    // Shown before the image is taken, as ShowPlaceOf does nothing for a hidden panel. The saved
    // place may come from a larger window, so it is corrected, too.
    show();
    raise();
    KeepScoutPanelInside();
    takeActiveImage();
}

void ScoutPanel::takeActiveImage() {
    const TdView* source = m_views.ActiveView()->GetActiveView();
    ChooseImage(source->getFilenameWithFRMSuffix());
    ShowPlaceOf(source->DicomData());
}

void ScoutPanel::ChooseImage(const QString& name) {
    // Replaces an earlier choice for the same study; those of other studies stay.
    m_chosen.insert(m_studies.ActiveStudyUid(), name);
    load(name);
}

// Shows the image of the active study, or none while that is still loading: no image of another study may
// stay.
void ScoutPanel::showChosen() {
    if (isHidden()) return;
    const QString studyUid = m_studies.ActiveStudyUid();
    // Just after a change of study the active view may still hold an image of the one before. It
    // is taken if its SUID is that of the active study.
    const TdView* framed = m_views.ActiveView()->GetActiveView();
    if (m_chosen.contains(studyUid))
        load(m_chosen.value(studyUid));
    else if (framed->HasImage() && framed->DicomData().SUID == studyUid)
        takeActiveImage();
    else
        load({});
}

void ScoutPanel::Clear() {
    // Without this, opening the panel again could load an image of a study that has left the
    // screen.
    m_chosen.clear();
    hide();
    load({});
}

void ScoutPanel::load(const QString& name) {
    ScoutPilotdView->FUseLastWindowValues = false;
    ScoutPilotdView->SetFilename(name);
    // Set anew for each image, since the ZoomPan tool lets the user change the zoom.
    ScoutPilotdView->Display().SetFitInZoom(true);
}

void ScoutPanel::ShowPlaceOf(const DICOMdata& image) {
    if (!isHidden()) ScoutPilotdView->Marking().SetScoutPilotDicomData(image);
}

void ScoutPanel::KeepScoutPanelInside() {
    const QRect area = m_views.rect();
    // The upper limit must not fall below the lower one, as std::clamp requires. In an area 200
    // wide, 200 - 260 gives -60, which becomes 0, and the panel stays at the left edge.
    move(std::clamp(x(), 0, std::max(0, area.width() - width())),
         std::clamp(y(), 0, std::max(0, area.height() - height())));
}

void ScoutPanel::dragEnterEvent(QDragEnterEvent* event) {
    if (ThumbDrag::From(event->mimeData())) event->acceptProposedAction();
}

void ScoutPanel::dropEvent(QDropEvent* event) {
    const std::optional<ThumbDrag> series = ThumbDrag::From(event->mimeData());
    if (!series) return;
    event->acceptProposedAction();
    // The panel does not look up the series. Reading does, and answers with ChooseImage for its
    // first image.
    emit SeriesDropped(*series);
}

void ScoutPanel::mousePressEvent(QMouseEvent* event) {
    m_grabbed = event->position().toPoint();
}

void ScoutPanel::mouseMoveEvent(QMouseEvent* event) {
    if (!(event->buttons() & Qt::LeftButton)) return;
    // Keeps the grabbed point under the mouse. For a panel at x = 100 grabbed at 10, a mouse at 30
    // in the panel is at 130 in the parent, and the panel moves to 120.
    move(mapToParent(event->position().toPoint()) - m_grabbed);
    KeepScoutPanelInside();
    // Saved after the correction, so the settings hold the place where the panel really is.
    savePlace();
}

void ScoutPanel::savePlace() {
    settings().ScoutPilotLeft = x();
    settings().ScoutPilotTop = y();
}

bool ScoutPanel::eventFilter(QObject* watched, QEvent* event) {
    // The filter sees the event before the views do, so the correction is queued until they have
    // handled it. The new place is not saved: a smaller window moves the panel, but the user's
    // choice stays in the settings.
    if (watched == &m_views && event->type() == QEvent::Resize && !isHidden())
        QMetaObject::invokeMethod(this, &ScoutPanel::KeepScoutPanelInside, Qt::QueuedConnection);
    return QFrame::eventFilter(watched, event);
}
