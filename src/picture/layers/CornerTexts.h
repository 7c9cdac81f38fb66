#pragma once

#include <array>

#include "picture/ViewState.h"
#include "picture/layers/CornerTextTemplate.h"

/// The texts in the corners and at the edges of a view: the built-in ones, with those of the installation's
/// templates for the class of the image.
struct CornerTexts {
    enum Label {
        LeftTop1,
        LeftTop2,
        LeftTop3,
        LeftTop4,
        RightTop1,
        RightTop2,
        RightTop3,
        RightTop4,
        LeftBottom1,
        LeftBottom2,
        LeftBottom3,
        LeftBottom4,
        RightBottom1,
        RightBottom2,
        RightBottom3,
        RightBottom4,
        MiddleTop,
        MiddleBottom,
        MiddleDiagnosis,
        StudyDate,  ///< drawn above RightTop3; empty when a text at the right top has this day
        Count
    };
    std::array<CornerText, Count> labels;
    /// The label that shows the window. While texts are switched off, the window tool still shows it when it
    /// is at the bottom.
    int windowLabel = LeftBottom4;

    const QString& Text(Label label) const { return labels[label].text; }
};

/// `zoom`: screen pixels of one image pixel.
CornerTexts MakeCornerTexts(const ViewState& state, double zoom);
/// The short texts of a running cine, from the top.
QStringList MakeCineTexts(const ViewState& state);
