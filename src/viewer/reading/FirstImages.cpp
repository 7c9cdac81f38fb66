/*
 * Remembers the views that opened at image 0 with the key of that image, and moves them whenever a
 * study change puts another image first. The first click, key or wheel turn in the viewer's window
 * empties this list, so later changes move nothing.
 */
#include "viewer/reading/FirstImages.h"

#include <QApplication>
#include <QEvent>
#include <QWidget>

#include "imageview/View.h"
#include "ui/NyForm.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"

FirstImages::FirstImages(const ViewerParts& parts) : m_parts(parts) {
    connect(&parts.studies, &StudyModel::Opened, this, &FirstImages::begin);
    connect(&parts.studies, &StudyModel::StudyChanged, this, &FirstImages::goToFirst);
    connect(&parts.placement, &SeriesPlacement::SeriesShown, this, [this](TdView* view) {
        if (m_isUntouched && view->LoadedImageNumber() == 0) m_shown.insert(view, view->Key());
    });
}

void FirstImages::begin() {
    m_shown.clear();
    m_isUntouched = true;
    qApp->installEventFilter(this);
}

void FirstImages::end() {
    m_isUntouched = false;
    m_shown.clear();
    qApp->removeEventFilter(this);
}

bool FirstImages::eventFilter(QObject* watched, QEvent* event) {
    const bool isTouch = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::KeyPress ||
                         event->type() == QEvent::Wheel;
    if (isTouch && watched->isWidgetType() &&
        static_cast<const QWidget*>(watched)->window() == m_parts.window.window())
        end();
    // The event is only observed and still reaches its receiver.
    return false;
}

void FirstImages::goToFirst() {
    for (auto shown = m_shown.begin(); shown != m_shown.end(); ++shown) {
        TdView* view = shown.key();
        const auto files = view->Files();
        // A view whose key differs from the remembered one has moved on and is left alone.
        if (!files || files->entries.isEmpty() || view->Key() != shown.value()) continue;
        const FrameKey first = FrameKey::parse(files->entries.first().key);
        if (first == shown.value()) continue;
        // Remembering the new key lets the view move again when a still earlier image comes.
        shown.value() = first;
        m_parts.placement.ShowSeriesImage(view, 0);
    }
}
