#pragma once

#include <QString>
#include <optional>

/// An upright scale at the edge of the picture. Its length is a round number of millimetres.
struct TRuler {
    int millimetres = 0;
    double pixels = 0;  ///< screen pixels of the whole scale

    /// The largest scale that fills at most half the view's height; nothing when not even a millimetre fits.
    static std::optional<TRuler> For(double pixelsPerMillimetre, int viewHeight);

    int Marks() const { return millimetres >= 10 ? 10 : millimetres; }  ///< parts of the scale
    QString Caption() const;                                            ///< "10 cm", "5 mm"
};
