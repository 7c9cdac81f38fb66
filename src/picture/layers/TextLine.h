#pragma once

#include <QFont>
#include <QString>

/// One line of texts above a picture: at the left, in the middle and at the right. None covers another,
/// however small the picture is.
struct TextLine {
    struct Part {
        QString text{};
        bool bold = false;
        int x = 0;  ///< where the text begins
    };
    Part left{}, middle{}, right{};
    bool keepsLeft = false;    ///< the left text is shortened rather than left out
    bool keepsMiddle = false;  ///< the side texts give way to the middle one; false: the middle one is cut
};

/// Gives each text its place in a view of this width. Texts without a place become empty, the right one
/// first. `taken`: pixels at the right end that belong to something else.
TextLine Fitted(TextLine line, const QFont& font, int width, int taken = 0);
