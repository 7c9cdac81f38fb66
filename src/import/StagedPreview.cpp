/*
 * Shows the chosen staged item in a view with orientation markers around it and offers the
 * commands that change it. An edit goes through Edit or Run to a worker, which changes the file
 * and makes a new thumbnail; then the item is updated and, if still chosen, loaded again. An
 * item's `steps` hold the grey window from before each change, side by side with the ".lvbak"
 * versions of its file, so whatever adds or takes one must do the same to the other. A dragged
 * grey window counts as such a step, too. The commands are registered in the constructor, and
 * MakeToolPanel finds them by name.
 */
#include "import/StagedPreview.h"

#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <cmath>

#include "core/Background.h"
#include "imageview/View.h"
#include "imageview/ViewSetup.h"
#include "picture/MouseTool.h"
#include "picture/measuring/Measurement.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyToolPanel.h"
#include "ui/controls/SmallControls.h"
#include "ui/dialogs/OverlayDialogForm.h"
#include "ui/language/Language.h"

namespace {

// The values come from the view's own numbering, so that SetMode can hand them to Set_DCMtool
// unchanged.
enum Mode {
    TextMode = MouseTool::Text,
    WindowMode = MouseTool::Window,
    ShutterMode = int(Measurement::Shutter)
};
constexpr int margin = 42;  // room for the markers, kept without them, too, so that nothing jumps
constexpr int cacheSize = 400;

TChip* makeChip(const char* name, const char* caption, QWidget* parent) {
    auto* chip = new TChip(caption, parent);
    chip->setObjectName(name);
    chip->setProperty("translated", false);
    chip->setFixedWidth(28);
    chip->hide();
    return chip;
}

}  // namespace

StagedPreview::StagedPreview(StagingModel* model, TNyCustomForm* window)
    : PreviewImage(new TdView(this)), m_model(model), m_window(window) {
    // With one thread the edits run one after another in the order of the clicks, as the functions
    // for staged files require for each file.
    m_pool.setMaxThreadCount(1);
    m_cache.SetMaxCacheInMB(cacheSize);
    PreviewImage->setObjectName("PreviewImage");
    // The view uses this object's lists through pointers, so it must not outlive them; the
    // destructor sees to that.
    PreviewImage->PresState = &m_windows;
    PreviewImage->CacheList = &m_cache;
    PreviewImage->DynWindow = false;
    PreviewImage->SetShowSelectBox(false);
    PreviewImage->Display().SetScope(1);
    PreviewImage->Display().SetShowOverlay(false);
    PreviewImage->Display().SetShowRuler(false);
    PreviewImage->Display().SetShowEmbeddedShutters(true);
    PreviewImage->Display().SetFitInZoom(true);
    ApplyTextStyle({PreviewImage});
    PreviewImage->hide();
    // A drawn shutter becomes an edit like those of the commands and can be undone. The area is
    // copied because the work runs later.
    PreviewImage->FShutterNotify = [this](const QRect& area) {
        Edit([area](const QString& file) { return SetStagedShutter(file, area); });
    };
    connect(PreviewImage, &TdView::OnMouseDown, this,
            [this](TdView*, QMouseEvent* event) { ViewPressed(event); });
    connect(PreviewImage, &TdView::OnMouseUp, this, &StagedPreview::ViewReleased);
    connect(PreviewImage, &TdView::StateChanged, this, &StagedPreview::TakeWindow);
    // After a file was chosen, its window is known only when the picture has been read. Painting
    // is a moment at which it can be taken, and the commands are then brought up to date.
    connect(PreviewImage, &TdView::Painted, this, [this] {
        TakeWindow();
        m_window->Commands()->Refresh();
    });

    // Opposite chips have the same letter: the one that is checked tells at which edge the H or
    // the L belongs.
    HBox = makeChip("HBox", "H", this);
    FBox = makeChip("FBox", "H", this);
    LBox = makeChip("LBox", "L", this);
    RBox = makeChip("RBox", "L", this);
    for (TChip* chip : {HBox, FBox, LBox, RBox})
        connect(chip, &QCheckBox::clicked, this, [=, this] { SetMarker(chip); });
    AddCommands();
}

StagedPreview::~StagedPreview() {
    // Edits that have begun are finished before anything they report to goes away.
    m_pool.waitForDone();
    // As a child, the view would otherwise be deleted by the base class, when the members
    // m_windows and m_cache are already gone.
    delete PreviewImage;  // before the lists that the view uses
}

// ---------------------------------------------------------------------------------------------- commands

void StagedPreview::AddEdit(const char* name, const char* caption, const char* shortCaption, const char* icon,
                            const Work& work) {
    m_window->Commands()->Add({.names = {name},
                               .caption = caption,
                               .icon = icon,
                               .run = [this, work] { Edit(work); },
                               .enabled = [this] { return CanEdit(); },
                               .shortCaption = shortCaption});
}

// The names given here are also those that MakeToolPanel looks up. Commands which change the file
// ask CanEdit; those that go back need a recorded step as well.
void StagedPreview::AddCommands() {
    CommandTable& table = *m_window->Commands();
    table.AddMenu("ToolsPopup", "Tools", {}, true);
    // Tools only switch the mode; the file changes later, through the mouse. The entry whose mode
    // equals FMode is shown as checked.
    const auto addTool = [&](const char* name, const char* caption, const char* shortCaption,
                             const char* icon, int mode) {
        table.Add({.names = {name},
                   .caption = caption,
                   .icon = icon,
                   .menu = "ToolsPopup",
                   .group = "tool",
                   .run = [this, mode] { SetMode(mode); },
                   .enabled = [this] { return CanEdit(); },
                   .checked = [this, mode] { return FMode == mode; },
                   .shortCaption = shortCaption});
    };
    addTool("TextOverlay1", "Text Overlay", "Text", "annotation", TextMode);
    addTool("Window1", "Window", "Window", "window", WindowMode);
    addTool("Shutter1", "Shutter", "Shutter", "shutter", ShutterMode);

    table.AddMenu("FilterPopup", "Filter", {}, true);
    table.Add({.names = {"FilterBtn"},
               .caption = "Filter",
               .hint = "Set Filter",
               .icon = "filter",
               .run = [this] { m_window->Commands()->Menu("FilterPopup")->popup(QCursor::pos()); },
               .enabled = [this] { return CanEdit(); }});
    const auto addFilter = [&](const char* name, const char* caption, const char* icon, const Work& work) {
        table.Add({.names = {name},
                   .caption = caption,
                   .icon = icon,
                   .menu = "FilterPopup",
                   .run = [this, work] { Edit(work); },
                   .enabled = [this] { return CanEdit(); }});
    };
    const std::tuple<const char*, const char*, Filter> filters[] = {
        {"Sharpen1", "Sharpen", Filter::Sharpen},
        {"EdgeEnhance1", "Edge Enhance", Filter::EdgeEnhance},
        {"Soften1", "Soften", Filter::Soften},
        {"Softenless1", "Soften (less)", Filter::SlightlySoften},
        {"LowPass1", "Low Pass", Filter::LowPass},
        {"HighPass1", "High Pass", Filter::HighPass},
        {"Blur1", "Blur", Filter::Blur}};
    for (const auto& [name, caption, filter] : filters)
        addFilter(name, caption, "",
                  [filter = filter](const QString& file) { return FilterStagedPicture(file, filter); });
    addFilter("Invert1", "Invert", "invert", InvertStagedPicture);
    table.AddSeparator("FilterPopup");
    // Uses Run and not Edit, because SetBackToOrigin keeps no new version and so must not add a
    // step. The recorded steps stay with their versions, and Undo then leads to the picture before
    // the last change.
    table.Add(
        {.names = {"Setbacktoorigin1"},
         .caption = "Set back to origin",
         .icon = "reset",
         .menu = "FilterPopup",
         .run = [this] { Run(SetBackToOrigin, [](TImportThumb& item) { item.window = item.firstWindow; }); },
         .enabled = [this] { return CanEdit() && !m_item->steps.isEmpty(); }});

    const auto turn = [](PictureTurn how) {
        return [how](const QString& file) { return TurnStagedPicture(file, how); };
    };
    // MirrorHorBtn exchanges top and bottom, MirrorVertBtn left and right.
    AddEdit("MirrorHorBtn", "Flip Vertically", "Flip", "flip-vertical", turn(PictureTurn::UpsideDown));
    AddEdit("MirrorVertBtn", "Flip Horizontally", "Mirror", "flip-horizontal",
            turn(PictureTurn::LeftToRight));
    AddEdit("RotateRight", "Rotate clockwise", "Right 90°", "rotate-right", turn(PictureTurn::Clockwise));
    AddEdit("RotateLeftBtn", "Rotate anticlockwise", "Left 90°", "rotate-left",
            turn(PictureTurn::Anticlockwise));
    // Allowed for films as well, since markers belong to the item and leave the file alone. For
    // the same reason they are no step for Undo.
    table.Add({.names = {"MarkerBtn"},
               .caption = "Marker",
               .hint = "Orientation marker",
               .icon = "tag",
               .run =
                   [this] {
                       m_item->hasMarkers = !m_item->hasMarkers;
                       ShowMarkers();
                   },
               .enabled = [this] { return m_item && !m_item->staged.isDocument; },
               .checked = [this] { return m_item && m_item->hasMarkers; }});
    table.Add({.names = {"btnStepBack"},
               .caption = "Undo",
               .hint = "One step back",
               .icon = "undo",
               .key = QKeySequence::Undo,
               .run =
                   [this] {
                       // The list must not be empty here, which the condition for `enabled`
                       // ensures. The window taken from it is put into the item before Reload
                       // hands it to the view, so picture and window go back together.
                       const std::optional<GreyWindow> before = m_item->steps.takeLast();
                       Run(StepBack, [before](TImportThumb& item) { item.window = before; });
                   },
               .enabled = [this] { return CanEdit() && !m_item->steps.isEmpty(); }});
}

TNyToolPanel* StagedPreview::MakeToolPanel() {
    CommandTable& table = *m_window->Commands();
    auto* panel = new TNyToolPanel;
    // The first two buttons open a menu besides their own command; they are the 2 added to the
    // number of visible buttons below.
    panel->AddTool("InfoOverlayBtn", table.Find("Window1"), table.Menu("ToolsPopup"));
    panel->AddTool("FilterBtn", table.Find("FilterBtn"), table.Menu("FilterPopup"));
    const QStringList buttons = {"MirrorHorBtn",  "MirrorVertBtn", "RotateRight",
                                 "RotateLeftBtn", "MarkerBtn",     "btnStepBack"};
    for (const QString& name : buttons) panel->AddTool(name, table.Find(name));
    panel->SetNumberOfVisibleButtons(int(buttons.size()) + 2);
    return panel;
}

// Also covers the case that nothing is chosen, so that code behind this test may use m_item.
bool StagedPreview::CanEdit() const {
    return m_item && !m_item->staged.isDocument && !m_item->staged.isFilm;
}

void StagedPreview::SetMode(int mode) {
    FMode = mode;
    PreviewImage->Set_DCMtool(mode);
}

// ------------------------------------------------------------------------------------------------ showing

void StagedPreview::Show(const ImportThumbPtr& item) {
    // Set before the view gets its file, because TakeWindow, called by the view's signals,
    // compares the view's picture with m_item. An empty pointer hides the view, and paintEvent
    // then shows the hint.
    m_item = item;
    PreviewImage->setVisible(bool(item));
    PreviewImage->SetFilename(item ? item->staged.file : QString());
    update();
    // The tool belongs to the preview, not to the item, so it is handed on to each picture that is
    // shown.
    if (item) PreviewImage->Set_DCMtool(FMode);
    ShowMarkers();
    m_window->Commands()->Refresh();
}

// Needs a chosen item. An edit leaves the file's name as it was, so the cached picture must go
// first, or the view could show the former pixels again.
void StagedPreview::Reload() {
    m_cache.DeletePresentation({m_item->staged.file});
    // The item's window is set again, so that an edit does not lose the user's brightness and an
    // undone window step becomes visible.
    if (m_item->window) PreviewImage->Display().SetWindow(m_item->window->width, m_item->window->center);
    PreviewImage->Display().SetFitInZoom(true);
    PreviewImage->ReloaddView();
}

// Remembers the window that the view has set. Until the new picture has been read, the view still shows the
// former one, whose window does not count.
void StagedPreview::TakeWindow() {
    const ViewState& state = PreviewImage->State();
    if (!m_item || !PreviewImage->HasImage() || state.image->key.file != m_item->staged.file) return;
    // A width below 1 means that there is no usable window yet.
    if (state.grey.width < 1) return;
    m_item->window = {state.grey.width, state.grey.center};
    // Set just once for an item: this is the window to which "Set back to origin" returns.
    if (!m_item->firstWindow) m_item->firstWindow = m_item->window;
}

void StagedPreview::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    // A widget 500 wide leaves 500 - 2 * 42 = 416 for the view. The chips are centred in the
    // margin, 21 from the edge.
    PreviewImage->setGeometry(rect().adjusted(margin, margin, -margin, -margin));
    const auto place = [](TChip* chip, int x, int y) {
        chip->adjustSize();
        chip->move(x - chip->width() / 2, y - chip->height() / 2);
    };
    place(HBox, width() / 2, margin / 2);
    place(FBox, width() / 2, height() - margin / 2);
    // The patient's left is on the right of the screen, as if one faced the patient.
    place(RBox, margin / 2, height() / 2);
    place(LBox, width() - margin / 2, height() / 2);
}

void StagedPreview::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    if (m_item) return;
    painter.setPen(Qt::gray);  // black is the ground in every style
    painter.drawText(rect(), Qt::AlignCenter | Qt::TextWordWrap,
                     TNyLocalize::Localize("ImportEmpty", "Open pictures or PDF files, or scan a page"));
}

// ------------------------------------------------------------------------------------------------ markers

void StagedPreview::Reset() {
    // The view lets go of its picture before the lists it uses are cleared.
    Show({});
    m_windows.Clear();
    m_cache.Clear();
    m_cache.SetMaxCacheInMB(cacheSize);
    SetMode(WindowMode);
}

// Comes from `clicked`, when the chip has already changed its state. Switching FBox on gives Head
// = false, and so does switching HBox off; either way ShowMarkers then sets the other chip to
// match.
void StagedPreview::SetMarker(TChip* chosen) {
    if (!m_item) return;
    // Of two opposite markers exactly one is on.
    if (chosen == HBox || chosen == FBox)
        m_item->values.Head = chosen == HBox ? HBox->isChecked() : !FBox->isChecked();
    else
        m_item->values.Left = chosen == LBox ? LBox->isChecked() : !RBox->isChecked();
    ShowMarkers();
}

void StagedPreview::ShowMarkers() {
    const ImageValues values = m_item ? m_item->values : ImageValues();
    // setChecked does not emit `clicked`, so this does not lead back into SetMarker.
    HBox->setChecked(values.Head);
    FBox->setChecked(!values.Head);
    LBox->setChecked(values.Left);
    RBox->setChecked(!values.Left);
    for (TChip* chip : {HBox, FBox, LBox, RBox})
        chip->setVisible(m_item && m_item->hasMarkers && !m_item->staged.isDocument);
}

// ------------------------------------------------------------------------------------------------- mouse

// Hands the view what is drawn from the margin, so that a shutter can begin beside the picture.
bool StagedPreview::event(QEvent* event) {
    const bool isDrawn = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseMove ||
                         event->type() == QEvent::MouseButtonRelease;
    if (!isDrawn || FMode != ShutterMode) return QWidget::event(event);
    const auto* mouse = static_cast<QMouseEvent*>(event);
    // On release the left button is no longer among buttons(), only in button(), so both are
    // asked.
    if (!((mouse->buttons() | mouse->button()) & Qt::LeftButton)) return QWidget::event(event);
    // Positions in the margin become negative or exceed the view: (10, 100) here is (-32, 58)
    // there.
    QMouseEvent inView(mouse->type(), PreviewImage->mapFrom(this, mouse->position()), mouse->globalPosition(),
                       mouse->button(), mouse->buttons(), mouse->modifiers());
    return QCoreApplication::sendEvent(PreviewImage, &inView);
}

void StagedPreview::ViewPressed(QMouseEvent* event) {
    if (event->button() == Qt::RightButton)
        return m_window->Commands()->Menu("ToolsPopup")->popup(event->globalPosition().toPoint());
    if (!CanEdit() || !PreviewImage->HasImage()) return;
    // The window at the press is kept for ViewReleased, which finds out by comparing whether the
    // drag has changed it.
    m_before = m_item->window;
    if (FMode == TextMode && event->button() == Qt::LeftButton) AddText(event);
}

// Notes a new window as a step that can be taken back. A window changes no pixel, so the version for this
// step is the file as it is.
void StagedPreview::ViewReleased() {
    // Taking the value also clears it, so a release without a press of its own adds no step.
    const std::optional<GreyWindow> before = std::exchange(m_before, {});
    if (!before || !CanEdit() || !m_item->window) return;
    if (before->width == m_item->window->width && before->center == m_item->window->center) return;
    // The step is noted only when its version exists; otherwise a later Undo would take back a
    // different change.
    if (!KeepVersion(m_item->staged.file)) return;
    m_item->steps << before;
    m_window->Commands()->Refresh();
}

void StagedPreview::AddText(QMouseEvent* event) {
    if (IsEditing()) return;
    // Mouse positions are in logical pixels, the view's geometry in those of the device: at a
    // ratio of 1.5, (100, 40) becomes (150, 60). The place in the picture is fixed now, before the
    // dialog can change anything.
    const QPointF device = event->position() * devicePixelRatioF();
    const QPoint place = PreviewImage->Geometry().imageFromScreen(device).toPoint();
    const QPoint screen = event->globalPosition().toPoint();
    // Asks for the text later, when the view has dealt with the press.
    QMetaObject::invokeMethod(
        this,
        [this, place, screen, item = m_item] {
            // The dialog is made at its first use and then kept for later texts.
            if (!FAnnotationDialog) FAnnotationDialog = new TOverlayDialogForm(m_window);
            FAnnotationDialog->move(screen - QPoint(0, 60));
            if (FAnnotationDialog->ShowModal() != QDialog::Accepted) return;
            const QString text = FAnnotationDialog->Text();
            // Another item may have been chosen since the press; the text must not end up in its
            // picture.
            if (text.isEmpty() || item != m_item || !PreviewImage->HasImage()) return;
            // The font size is a percentage: 4 with a dimension of 2000 gives 80, so the text
            // takes the same share of small and large pictures.
            const int size = PreviewImage->DicomData().XYZdim[0] * FAnnotationDialog->FontSize() / 100;
            // The text is first drawn into the view's picture, and that picture is then given to
            // the edit. The worker thus needs nothing from the view itself.
            PreviewImage->Display().BurnAnnotationIntoBuffer(text, place.x(), place.y(), size);
            Edit([picture = PreviewImage->State().picture](const QString& file) {
                return ReplaceStagedPicture(file, *picture);
            });
        },
        Qt::QueuedConnection);
}

// ------------------------------------------------------------------------------------------------ changes

void StagedPreview::Edit(const Work& work) {
    // Each successful edit has kept one version of the file, so exactly one step is added to match
    // it. The step is the item's window, which Undo brings back.
    Run(work, [](TImportThumb& item) { item.steps << item.window; });
}

// Does `work` on the file in the background and, only if it succeeded, applies `then` to the item.
// m_editing is raised here and lowered when the result arrives, so it counts the edits that are
// still under way.
void StagedPreview::Run(const Work& work, const Then& then) {
    if (!CanEdit()) return;
    ++m_editing;
    RunInBackground(
        this,
        [work, file = m_item->staged.file] {
            // Runs in the worker and uses only the copied path and function, no widget. The
            // thumbnail is made here as well, because that means reading the large file again.
            const bool isDone = work(file);
            return std::pair(isDone, isDone ? StagedThumbnail(file) : QImage());
        },
        [this, then, item = m_item](const auto& outcome) {
            // The result belongs to the item for which the edit was started, even if another one
            // is shown by now. That is why the pointer was copied, and why only the item still
            // chosen is loaded again.
            --m_editing;
            const std::pair<bool, QImage> result = outcome.ValueOr();
            if (result.first) {
                then(*item);
                item->staged.thumbnail = result.second;
                m_model->Changed(item);
            }
            // Done after a failure, too: AddText has already drawn into the view's picture, and
            // loading the file again removes that.
            if (item == m_item) Reload();
            m_window->Commands()->Refresh();
            emit EditingEnded();
            // The message comes last, when the counter, the item and the commands already show the
            // final state.
            if (!result.first)
                ShowMessage(m_window,
                            {.text = TNyLocalize::Localize(
                                 "PictureNotChanged", "The picture could not be changed. The log tells why."),
                             .details = outcome.Problem(),
                             .type = QMessageBox::Warning});
        },
        &m_pool);
}
