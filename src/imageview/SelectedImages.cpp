/*
 * Keeps each ticked image in a hash under its file and frame with a rising number, so that a
 * lookup is quick and the order of ticking comes back by sorting those numbers.
 */
#include "imageview/SelectedImages.h"

#include <algorithm>

bool SelectedImages::Contains(const FrameKey& key) const {
    return m_places.contains({key.file, key.frame});
}

void SelectedImages::Add(const FrameKey& key) {
    if (Contains(key)) return;
    // m_last is never set back, not even by Clear. An image with number 1 that is removed after
    // three ticks and added again gets 4 and moves to the end.
    m_places.insert({key.file, key.frame}, ++m_last);
    emit Changed();
}

void SelectedImages::Remove(const QList<FrameKey>& keys) {
    const qsizetype before = m_places.size();
    for (const FrameKey& key : keys) m_places.remove({key.file, key.frame});
    // One signal for the whole list, and none when no key was selected.
    if (m_places.size() != before) emit Changed();
}

void SelectedImages::Clear() {
    if (m_places.isEmpty()) return;
    m_places.clear();
    emit Changed();
}

bool SelectedImages::AnyFile(const std::function<bool(const QString& file)>& fits) const {
    return std::any_of(m_places.keyBegin(), m_places.keyEnd(),
                       [&fits](const auto& place) { return fits(place.first); });
}

QList<FrameKey> SelectedImages::Keys() const {
    QList<std::pair<quint64, FrameKey>> order;
    for (auto place = m_places.cbegin(); place != m_places.cend(); ++place)
        order.append({place.value(), {place.key().first, place.key().second}});
    std::sort(order.begin(), order.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    QList<FrameKey> keys;
    for (const auto& [number, key] : order) keys.append(key);
    return keys;
}
