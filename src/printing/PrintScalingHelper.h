#pragma once

#include <QHash>
#include <QList>
#include <QRectF>
#include <QString>
#include <optional>

#include "picture/pixels/WindowChoice.h"

/// The user's changes to the images of the pages: the part that a tile shows, and its window. Each holds for
/// one image or for its whole series, as the scope says. A plain value, copied into a print job.
class TPrintScalingHelper {
public:
    enum class TScope { Image, Series };

    /// The part shown, in shares of the whole picture; nothing when it was not changed.
    std::optional<QRectF> GetZoomProperties(const QString& image, const QString& series) const;
    void StoreZoomProperties(const QString& image, const QString& series, const QRectF& part);
    void ResetZoomProperties() { m_parts.clear(); }

    TScope Scope() const { return m_scope; }
    /// A change of scope deletes the parts that the user has chosen. Windows stay.
    void SetScope(TScope scope);

    std::optional<GreyWindow> WindowOf(const QString& image, const QString& series) const;
    void SetWindow(const QString& image, const QString& series, const GreyWindow& window);

private:
    struct Window {
        QString series, image;  ///< without an image the window holds for all of the series
        GreyWindow values;
    };
    TScope m_scope = TScope::Image;
    QHash<QString, QRectF> m_parts;  ///< the part shown of each image or, in the scope Series, of each series
    QList<Window> m_windows;         ///< the last window that fits an image counts
};
