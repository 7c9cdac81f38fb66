/*
 * Holds one entry per frame of a file, with the loaded image, its filtered frame and the scaled
 * pixels, and counts their bytes against a budget. Additions and removals of content go through
 * change(), which corrects the total by the difference in size and calls makeRoom() when it is too
 * high. Lookups leave the queue alone, so age counts from the first insertion and not from the
 * last use.
 */
#include "picture/pixels/DcmCacheList.h"

#include <QFileInfo>
#include <algorithm>

// The pointers of an entry often share one frame, which must count once. An unfiltered 16-bit
// frame of 512 by 512 adds 524288 bytes, even if picture, filtered and state.picture all point to
// it.
quint64 TdcmCacheList::Entry::size() const {
    quint64 bytes = 0;
    const auto add = [&bytes](const PixelFramePtr& frame) {
        if (frame) bytes += quint64(frame->bytes.size() + frame->overlay.size());
    };
    if (image) {
        add(image->frame);
        if (image->picture != image->frame) add(image->picture);
        bytes += quint64(image->document.size());
    }
    if (!image || filtered != image->picture) add(filtered);
    if (state.picture != filtered && (!image || state.picture != image->picture)) add(state.picture);
    if (scaled) bytes += quint64(scaled->bytes.size());
    return bytes;
}

void TdcmCacheList::SetMaxCacheInMB(quint64 megabytes) {
    // Nothing is deleted here; a smaller budget takes effect at the next change().
    FMaxSize = std::max<quint64>(megabytes, 10) << 20;
}

void TdcmCacheList::Clear() {
    FCache.clear();
    FFiFO.clear();
    FSize = 0;
    FMaxSize = FirstBudget;
}

// The pointer leads into the hash, so it must not be kept across a change().
const TdcmCacheList::Entry* TdcmCacheList::find(const FrameKey& key) const {
    const auto entry = FCache.constFind({key.file, key.frame});
    return entry == FCache.cend() ? nullptr : &*entry;
}

template <class Change>
void TdcmCacheList::change(const FrameKey& key, const Change& change) {
    const Place place{key.file, key.frame};
    // Has to come before FCache[place], which creates the entry. Thus the queue holds each place
    // once, and the same places as the hash.
    if (!FCache.contains(place)) FFiFO.push_back(place);
    Entry& entry = FCache[place];
    FSize -= entry.size();
    change(entry);
    FSize += entry.size();
    if (FSize > FMaxSize) makeRoom(place);
}

void TdcmCacheList::makeRoom(const Place& filled) {
    // Scaled copies are deleted first. They are larger than a slice and made anew in milliseconds, while a
    // slice has to be read again.
    for (const Place& place : FFiFO) {
        if (FSize <= FMaxSize) return;
        // The scaled pixels of this entry may be just what was added.
        if (place == filled) continue;
        Entry& entry = FCache[place];
        FSize -= entry.size();
        // The state goes too, since it holds a pointer that would keep the scaled frame in memory.
        entry.state = {};
        entry.scaled = nullptr;
        FSize += entry.size();
    }
    while (FSize > FMaxSize && FFiFO.size() > 1) {
        // With at least two places in the queue there is a second one to take when the filled one
        // is in front.
        const auto oldest = FFiFO.front() == filled ? FFiFO.begin() + 1 : FFiFO.begin();
        FSize -= FCache.take(*oldest).size();
        FFiFO.erase(oldest);
    }
}

void TdcmCacheList::AddPixelPresentation(const FrameKey& key, const LoadedImagePtr& image) {
    // Replaces the whole entry, so that nothing derived from a former image survives.
    change(key, [&](Entry& entry) { entry = {image, {}, nullptr, {}, nullptr}; });
}

LoadedImagePtr TdcmCacheList::GetPixelPresentation(const FrameKey& key) const {
    const Entry* entry = find(key);
    return entry ? entry->image : nullptr;
}

QList<LoadedImagePtr> TdcmCacheList::ImagesOf(const QString& studyUid) const {
    QList<LoadedImagePtr> images;
    for (const Entry& entry : FCache)
        if (entry.image && entry.image->data.SUID == studyUid) images << entry.image;
    return images;
}

void TdcmCacheList::Drop(const LoadedImagePtr& image) {
    // The emptied entry stays in the queue, so an image added again under this key keeps the old
    // age.
    if (GetPixelPresentation(image->key) == image) change(image->key, [](Entry& entry) { entry = {}; });
}

void TdcmCacheList::AddFilteredFrame(const FrameKey& key, const FilterStrengths& filters,
                                     const PixelFramePtr& frame) {
    change(key, [&](Entry& entry) {
        entry.filters = filters;
        entry.filtered = frame;
    });
}

PixelFramePtr TdcmCacheList::GetFilteredFrame(const FrameKey& key, const FilterStrengths& filters) const {
    const Entry* entry = find(key);
    return entry && entry->filters == filters ? entry->filtered : nullptr;
}

void TdcmCacheList::AddFovBuffer(const FrameKey& key, const ViewStateKey& state,
                                 const ScaledPixelsPtr& pixels) {
    change(key, [&](Entry& entry) {
        entry.state = state;
        entry.scaled = pixels;
    });
}

ScaledPixelsPtr TdcmCacheList::GetFovBuffer(const FrameKey& key, const ViewStateKey& state) const {
    const Entry* entry = find(key);
    // The state includes the picture pointer, so pixels scaled from a frame with other filters do
    // not match, although AddFilteredFrame() leaves them in place.
    return entry && entry->state == state ? entry->scaled : nullptr;
}

void TdcmCacheList::DeletePresentation(const FrameKey& key) {
    // Without this, change() would create an empty entry for an unknown key.
    if (!find(key)) return;
    change(key, [&](Entry& entry) {
        const QFileInfo file(key.file);
        const bool same = entry.image && file.lastModified() == entry.image->fileTime &&
                          file.size() == entry.image->fileSize;
        entry = {same ? entry.image : nullptr, {}, nullptr, {}, nullptr};
    });
}
