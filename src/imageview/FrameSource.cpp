#include "imageview/FrameSource.h"

#include <algorithm>

#include "database/SeriesSource.h"
#include "picture/pixels/DcmCacheList.h"

namespace {

constexpr int farthestAhead = 24;

}  // namespace

FrameSource::FrameSource(TdcmCacheList* const& cache) : cache(cache), loader(FrameLoader::Shared()) {
    connect(loader.get(), &FrameLoader::Loaded, this, &FrameSource::receive);
}

FrameSource::~FrameSource() {
    Cancel();
}

void FrameSource::Want(const FrameKey& key, const QString& sopInstanceUid) {
    loader->Forget(this, FrameLoader::Urgency::Shown);
    wanted = key;
    const LoadedImagePtr image = cache ? cache->GetPixelPresentation(key) : nullptr;
    if (image && (sopInstanceUid.isEmpty() || sopInstanceUid == image->data.SopInstUID)) {
        wanted.reset();
        emit Ready(image);
        return;
    }
    loader->Request(this, key, FrameLoader::Urgency::Shown);
}

void FrameSource::Cancel() {
    wanted.reset();
    ahead.clear();
    withoutPicture.clear();
    loader->Forget(this, FrameLoader::Urgency::Shown);
    loader->Forget(this, FrameLoader::Urgency::Ahead);
}

void FrameSource::ReadAhead(const SeriesFiles& files, const FrameKey& shown) {
    const int index = files.indexOf(shown);
    const LoadedImagePtr image = cache ? cache->GetPixelPresentation(shown) : nullptr;
    if (index < 0 || !image || !image->frame) return;
    if (lastIndex >= 0 && index != lastIndex) direction = index > lastIndex ? 1 : -1;
    lastIndex = index;

    // Others share the cache: what is read ahead must still be there when it is wanted.
    const quint64 room = (cache->MaxCacheInMB() << 20) / 4;
    const int count = int(
        std::min<quint64>(farthestAhead, room / std::max<quint64>(1, quint64(image->frame->bytes.size()))));
    loader->Forget(this, FrameLoader::Urgency::Ahead);
    ahead.clear();
    for (int i = index + direction; i >= 0 && i < files.entries.size() && std::abs(i - index) <= count;
         i += direction) {
        const FrameKey key = FrameKey::parse(files.entries[i].key);
        if (cache->HasPixelPresentation(key) || withoutPicture.contains(key.text(2))) continue;
        ahead.push_back(key);
        loader->Request(this, key, FrameLoader::Urgency::Ahead);
    }
}

void FrameSource::receive(const FrameKey& key, const LoadedImagePtr& image) {
    const bool shown = wanted == key;
    const auto expected = std::find(ahead.begin(), ahead.end(), key);
    if (!shown && expected == ahead.end()) return;
    if (expected != ahead.end()) ahead.erase(expected);
    if (!image->frame) withoutPicture.insert(key.text(2));
    if (cache && image->frame && (shown || !cache->HasPixelPresentation(key)))
        cache->AddPixelPresentation(key, image);
    if (!shown) return;
    wanted.reset();
    emit Ready(image);
}
