/*
 * Serves one view with pictures. Want answers from the cache at once or asks the shared loader,
 * whose answer comes back through receive and leaves as Ready. ReadAhead fills the cache with
 * neighbouring frames, and does so only once the shown frame itself is cached. m_wanted and
 * m_ahead record what is still awaited, and receive drops an answer that is in neither.
 */
#include "imageview/FrameSource.h"

#include <algorithm>

#include "database/SeriesSource.h"
#include "picture/pixels/DcmCacheList.h"

namespace {

constexpr int farthestAhead = 24;

}  // namespace

FrameSource::FrameSource(TdcmCacheList* const& cache) : m_cache(cache), m_loader(FrameLoader::Shared()) {
    connect(m_loader.get(), &FrameLoader::Loaded, this, &FrameSource::receive);
}

FrameSource::~FrameSource() {
    Cancel();
}

void FrameSource::Want(const FrameKey& key, const QString& sopInstanceUid) {
    m_loader->Forget(this, FrameLoader::Urgency::Shown);
    m_wanted = key;
    const LoadedImagePtr image = m_cache ? m_cache->GetPixelPresentation(key) : nullptr;
    if (image && (sopInstanceUid.isEmpty() || sopInstanceUid == image->data.SopInstUID)) {
        // Cleared before Ready, so that a slot that calls Want again does not lose its new wish.
        m_wanted.reset();
        emit Ready(image);
        return;
    }
    m_loader->Request(this, key, FrameLoader::Urgency::Shown);
}

void FrameSource::Cancel() {
    m_wanted.reset();
    m_ahead.clear();
    m_withoutPicture.clear();
    m_loader->Forget(this, FrameLoader::Urgency::Shown);
    m_loader->Forget(this, FrameLoader::Urgency::Ahead);
}

void FrameSource::ReadAhead(const SeriesFiles& files, const FrameKey& shown) {
    const int index = files.indexOf(shown);
    const LoadedImagePtr image = m_cache ? m_cache->GetPixelPresentation(shown) : nullptr;
    if (index < 0 || !image || !image->frame) return;
    if (m_lastIndex >= 0 && index != m_lastIndex) m_direction = index > m_lastIndex ? 1 : -1;
    m_lastIndex = index;

    // A view reads ahead into a quarter of the cache, since other views share the cache, and a picture must
    // still be there when it is wanted.
    const quint64 room = (m_cache->MaxCacheInMB() << 20) / 4;
    // With a cache of 400 MB the room is 100 MB: frames of 20 MB give 5, and frames of 1 MB are
    // capped at 24. A frame larger than the room gives 0, and nothing is read ahead.
    const int count = int(
        std::min<quint64>(farthestAhead, room / std::max<quint64>(1, quint64(image->frame->bytes.size()))));
    m_loader->Forget(this, FrameLoader::Urgency::Ahead);
    m_ahead.clear();
    for (int i = index + m_direction; i >= 0 && i < files.entries.size() && std::abs(i - index) <= count;
         i += m_direction) {
        const FrameKey key = FrameKey::parse(files.entries[i].key);
        if (m_cache->HasPixelPresentation(key) || m_withoutPicture.contains(key.text(2))) continue;
        m_ahead.push_back(key);
        m_loader->Request(this, key, FrameLoader::Urgency::Ahead);
    }
}

void FrameSource::receive(const FrameKey& key, const LoadedImagePtr& image) {
    const bool shown = m_wanted == key;
    const auto expected = std::find(m_ahead.begin(), m_ahead.end(), key);
    // The loader is shared, so answers meant for other sources can arrive here too.
    if (!shown && expected == m_ahead.end()) return;
    if (expected != m_ahead.end()) m_ahead.erase(expected);
    if (!image->frame) m_withoutPicture.insert(key.text(2));
    // A shown picture replaces a cached one, which Want may have refused for its SopInstUID.
    if (m_cache && image->frame && (shown || !m_cache->HasPixelPresentation(key)))
        m_cache->AddPixelPresentation(key, image);
    if (!shown) return;
    m_wanted.reset();
    emit Ready(image);
}
