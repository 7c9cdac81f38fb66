#include "viewer/reading/ViewMouse.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QScrollBar>
#include <QTextBrowser>
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/Config.h"
#include "imageview/DocumentPanel.h"
#include "imageview/View.h"
#include "ui/language/Language.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/display/PictureCommands.h"
#include "viewer/reading/Cursor3D.h"
#include "viewer/reading/ImageSteps.h"
#include "viewer/reading/LupeForm.h"
#include "viewer/reading/Navigation.h"
#include "viewer/reading/SliceSync.h"
#include "viewer/reading/ToolSet.h"

namespace {

constexpr int smallestStep = 2;   // pixels of the mouse for an image
constexpr int wholeSeries = 200;  // pixels for all of them, with the setting StackSkipImages
constexpr int dragBegins = 4;
constexpr int notch = 120;
constexpr double zoomPerPixel = 1.01;

TdView* outer(TdView* part) {
    return part->isTileView() ? part->ParentView() : part;
}

QPoint devicePoint(const TdView* view, QPointF position) {
    return (position * view->devicePixelRatioF()).toPoint();
}

void copyText(TdView* view, QPoint position) {
    QTextBrowser* page = view->Document() ? view->Document()->HTMLview() : nullptr;
    if (!page) return;
    QMenu menu;
    menu.addAction(TNyLocalize::Localize("CopyText", "Copy Text to Clipboard"), page, [page] {
        const QTextCursor chosen = page->textCursor();
        if (!chosen.hasSelection()) page->selectAll();
        page->copy();
        page->setTextCursor(chosen);
    });
    menu.exec(position);
}

}  // namespace

ViewMouse::ViewMouse(const Parts& parts) : parts(parts) {
    for (TdView* view : parts.views.Views()) connectTo(view);
}

void ViewMouse::connectTo(TdView* view) {
    connect(view, &TdView::OnMouseDown, this, &ViewMouse::pressed);
    connect(view, &TdView::OnMouseMove, this, &ViewMouse::moved);
    connect(view, &TdView::OnMouseUp, this, &ViewMouse::released);
    connect(view, &TdView::OnMouseEnter, this, [this, view] { parts.navigation.PointerIsOver(view); });
    connect(view, &TdView::OnMouseWheel, this,
            [this, view](TdView*, QWheelEvent* event) { turned(view, event); });
    connect(view, &TdView::OnScrollbarChange, this,
            [this](TdView* scrolled) { parts.steps.Jump(scrolled, scrolled->LoadedImageNumber()); });
    connect(view, &TdView::OndViewMouseUp, this, [this](TdView* changed) {
        if (parts.tools.Current() != ToolSet::ZoomPan)
            RefreshOtherViews(parts.views, *changed->GetActiveView());
    });
    view->ScrollBar->installEventFilter(this);
}

// Over the scroll bar one notch is one image, too.
bool ViewMouse::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::Wheel) return QObject::eventFilter(watched, event);
    turned(qobject_cast<TdView*>(watched->parent()), static_cast<QWheelEvent*>(event));
    return true;
}

// --- presses

void ViewMouse::activate(TdView* view, TdView* part) {
    const int study = parts.studies.IndexOf(parts.placement.PlaceOf(view).studyUid);
    if (study >= 0) parts.studies.SetActiveIndex(study);
    parts.views.SetActiveView(part);
    emit Activated();
}

bool ViewMouse::leadsMagnifier(Qt::MouseButtons buttons) const {
    return parts.magnifier.isVisible() && buttons.testFlag(Qt::LeftButton) &&
           parts.tools.Current() == ToolSet::Stack;
}

void ViewMouse::pressed(TdView* part, QMouseEvent* event) {
    TdView* view = outer(part);
    stacking = false;
    parts.steps.Drop();  // a press holds the images that are still running
    if (event->button() == Qt::LeftButton && event->modifiers() & Qt::ControlModifier) {
        parts.sync.Toggle(view);
        return;
    }
    if (event->button() == Qt::LeftButton) parts.tools.Pressed(view);
    activate(view, part);
    if (event->button() == Qt::RightButton) {
        if (view->IsReportActive())
            copyText(view, event->globalPosition().toPoint());
        else
            right = {true, false, event->globalPosition().toPoint(), event->globalPosition().toPoint()};
        return;
    }
    if (leadsMagnifier(event->buttons())) {
        parts.magnifier.Follow(part, devicePoint(part, event->position()));
        return;
    }
    stacking = event->button() == Qt::LeftButton && parts.tools.Current() == ToolSet::Stack;
    stackY = event->globalPosition().toPoint().y();
}

void ViewMouse::released(TdView* part, QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) stacking = false;
    if (event->button() != Qt::RightButton || !right.down) return;
    right.down = false;
    if (right.dragged)
        part->StorePRDisplayedArea();
    else if (!(event->buttons() & Qt::LeftButton))
        openMenu(outer(part), event->globalPosition().toPoint());
}

void ViewMouse::openMenu(TdView* view, QPoint position) {
    if (view->Filename().isEmpty() || view->IsPDFViewerActive()) return;
    const int tool = parts.tools.Current();
    if (tool == ToolSet::ZoomPan)
        parts.zoomMenu.popup(position);
    else if (tool != ToolSet::Magnifier)
        parts.contextMenu.popup(position);
}

// --- moves

void ViewMouse::moved(TdView* part, QMouseEvent* event) {
    TdView* view = outer(part);
    parts.navigation.PointerIsOver(view);
    parts.cursor.PointerMoved(part);
    const QPoint position = event->globalPosition().toPoint();
    if (leadsMagnifier(event->buttons())) {
        parts.magnifier.Follow(part, devicePoint(part, event->position()));
    } else if (right.down && event->buttons() == Qt::RightButton) {
        zoom(part, position);
    } else if (stacking && event->buttons() & Qt::LeftButton) {
        stack(view, position.y());
    }
}

void ViewMouse::zoom(TdView* part, QPoint position) {
    if (!right.dragged && (position - right.start).manhattanLength() < dragBegins) return;
    right.dragged = true;
    const int way = position.y() - right.last.y();
    const double percent = part->ImageZoomPct() * std::pow(zoomPerPixel, -way);
    // Small steps would be lost in whole percents: they wait for the next move.
    if (!part->HasImage() || int(std::nearbyint(percent)) == part->ImageZoomPct()) return;
    part->ZoomTo(percent, devicePoint(part, part->mapFromGlobal(right.start)));
    right.last = position;
}

// With the setting StackSkipImages a fast drag goes further for each pixel; the images between are shown all
// the same.
void ViewMouse::stack(TdView* view, int y) {
    const int way = y - stackY;
    if (std::abs(way) < smallestStep) return;
    stackY = y;
    const int last = view->ScrollBar->maximum();
    int images = 1;
    if (TConfig::GetInstance()->GetInfo()->GetCustomSettings()->StackSkipImages && last > 0) {
        const int pixels = std::max(smallestStep, int(std::nearbyint(double(wholeSeries) / last)));
        images = std::max(1, std::abs(way) / pixels);
    }
    parts.steps.Step(view, way > 0 ? images : -images);
}

// --- wheel

void ViewMouse::turned(TdView* view, QWheelEvent* event) {
    event->accept();
    if (!view || event->buttons() & (Qt::LeftButton | Qt::RightButton)) return;
    const int delta = event->angleDelta().y();
    if ((delta > 0) != (wheelRest > 0)) wheelRest = 0;
    wheelRest += delta;
    const int notches = wheelRest / notch;
    wheelRest -= notches * notch;
    if (notches == 0) return;
    const bool zooms = parts.tools.Current() == ToolSet::ZoomPan && view->FUseScrollZoom;
    if (!zooms) {
        parts.steps.Step(parts.navigation.SteppedView(view), -notches);
        return;
    }
    for (int i = 0; i < std::abs(notches); ++i) notches > 0 ? view->dcmZoomIn() : view->dcmZoomOut();
}
