#pragma once

#include <QImage>

#include "picture/DisplayRules.h"
#include "picture/RenderView.h"

class TdView;

/// Pictures for files and movies. They show images as a view does, but fitted into it and without its scroll
/// bar and marks. The picture dialog decides on texts and resolution. The clipboard uses only size and
/// layers.
struct OutputPictures {
    explicit OutputPictures(const TdView& view);  ///< call in the UI thread, like TakeChoice

    /// Takes over texts and resolution from the picture dialog.
    void TakeChoice();
    /// A picture of the view's tiles, filled from the image `first` on. Can be called in any thread, like
    /// Single.
    QImage Page(const QList<FrameKey>& images, int first) const;
    QImage Single(const FrameKey& image) const;
    int ImagesOnPage() const;
    /// Whether the pictures have the corner texts, which the view and the picture dialog can leave out.
    bool ShowTexts() const { return rules.like.showTexts && layers.testFlag(ViewLayer::Texts); }
    QSize Size() const { return size; }

    DisplayRules rules;
    QSize size;
    ViewLayers layers;
    bool isNative;  ///< the whole image in its own resolution

private:
    QImage Render(const ViewState& state) const;
};
