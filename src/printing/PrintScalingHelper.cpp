/*
 * Remembers which part of a picture is shown and which grey window applies, for one image or its
 * whole series. Parts are hashed under a single key that the scope selects, whereas windows form a
 * list searched from its end, so the order of entries decides.
 */
#include "printing/PrintScalingHelper.h"

std::optional<QRectF> TPrintScalingHelper::GetZoomProperties(const QString& image,
                                                             const QString& series) const {
    const auto found = m_parts.find(m_scope == TScope::Image ? image : series);
    return found == m_parts.end() ? std::nullopt : std::optional(*found);
}

void TPrintScalingHelper::StoreZoomProperties(const QString& image, const QString& series,
                                              const QRectF& part) {
    m_parts[m_scope == TScope::Image ? image : series] = part;
}

void TPrintScalingHelper::SetScope(TScope scope) {
    if (scope == m_scope) return;
    m_scope = scope;
    // The keys were image names or series names as the old scope had it, so they would not fit the
    // new one.
    m_parts.clear();
}

std::optional<GreyWindow> TPrintScalingHelper::WindowOf(const QString& image, const QString& series) const {
    for (auto window = m_windows.rbegin(); window != m_windows.rend(); ++window)
        if (window->series == series && (window->image.isEmpty() || window->image == image))
            return window->values;
    return {};
}

// A window for the series removes all earlier ones of that series; one for an image replaces only
// that image's and, standing later in the list, overrides the series window.
void TPrintScalingHelper::SetWindow(const QString& image, const QString& series, const GreyWindow& window) {
    const QString own = m_scope == TScope::Image ? image : QString();
    m_windows.removeIf([&](const Window& before) {
        return before.series == series && (own.isEmpty() || before.image == own);
    });
    m_windows += {series, own, window};
}
