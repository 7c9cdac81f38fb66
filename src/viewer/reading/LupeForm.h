#pragma once

#include <QPoint>
#include <QPointer>

#include "imageview/View.h"
#include "ui/NyForm.h"

class QLabel;
class QSlider;

/// The window "Magnifier", which shows the part of an image around the mouse enlarged.
class TLupeForm : public TNyForm {
    Q_OBJECT
public:
    explicit TLupeForm(QWidget* AOwner);

    /// Shows what is around `position`, a point of the view in device pixels. Follows changes of the view.
    void Follow(TdView* view, QPoint position);
    /// Draws the enlarged part anew. The window is empty when the view has no image.
    void CalculateFOV();
    /// Call when the studies leave the screen, so that no picture of their patient stays.
    void Clear();
    int Zoom() const;  ///< percent

    void UpdateLanguage() override;

signals:
    void Shown(bool on);
    void Activated();  ///< the magnifier has become the active window

protected:
    void InitializeVariables() override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void tbZoomChange();
    void showZoom();

    QPoint CurrMousePos;
    QPointer<TdView> CurrViewer;
    QSlider* tbZoom;
    QLabel *m_zoom, *Image;
};
