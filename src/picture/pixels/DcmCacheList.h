#pragma once

#include <QHash>
#include <QString>
#include <deque>
#include <utility>

#include "picture/ViewState.h"
#include "picture/pixels/ImgObj.h"

/// All that scaled pixels depend on. They are the same for every grey window.
struct ViewStateKey {
    PixelFramePtr picture;  ///< the frame that was scaled
    bool flipRight = false, flipDown = false;
    double angle = 0, zoom = 0;
    QPointF position;
    QSize client;
    bool operator==(const ViewStateKey&) const = default;
};

/// Keeps pictures in memory, so that paging, cine and showing again neither decode nor scale. One cache
/// serves all views of a window. What it hands out is shared and stays valid when the cache makes room: it
/// deletes scaled copies, then images, the oldest first, but never the one being added. UI thread only.
class TdcmCacheList {
public:
    /// One image is always kept, however large.
    void SetMaxCacheInMB(quint64 megabytes);  ///< at least 10
    quint64 MaxCacheInMB() const { return FMaxSize >> 20; }
    quint64 Size() const { return FSize; }
    /// Empties the cache and gives it back its first, small budget.
    void Clear();

    void AddPixelPresentation(const FrameKey& key, const LoadedImagePtr& image);
    LoadedImagePtr GetPixelPresentation(const FrameKey& key) const;  ///< null when not in the cache
    bool HasPixelPresentation(const FrameKey& key) const { return GetPixelPresentation(key) != nullptr; }

    /// The cached images of one study.
    QList<LoadedImagePtr> ImagesOf(const QString& studyUid) const;
    /// Forgets the image, and what was derived from it, unless another one has replaced it.
    void Drop(const LoadedImagePtr& image);

    /// Keep and return a frame after its filters.
    void AddFilteredFrame(const FrameKey& key, const FilterStrengths& filters, const PixelFramePtr& frame);
    PixelFramePtr GetFilteredFrame(const FrameKey& key, const FilterStrengths& filters) const;

    /// Keep and return the visible part of a frame, scaled to the screen but not yet windowed.
    void AddFovBuffer(const FrameKey& key, const ViewStateKey& state, const ScaledPixelsPtr& pixels);
    ScaledPixelsPtr GetFovBuffer(const FrameKey& key, const ViewStateKey& state) const;

    /// Forgets what was derived from the frame, and the frame itself when its file has changed since.
    void DeletePresentation(const FrameKey& key);

private:
    static constexpr quint64 FirstBudget = 0x1F6FF;
    using Place = std::pair<QString, int>;
    struct Entry {
        LoadedImagePtr image;
        FilterStrengths filters;
        PixelFramePtr filtered;
        ViewStateKey state;
        ScaledPixelsPtr scaled;
        quint64 size() const;
    };
    const Entry* find(const FrameKey& key) const;
    template <class Change>
    void change(const FrameKey& key, const Change& change);
    void makeRoom(const Place& filled);

    QHash<Place, Entry> FCache;
    std::deque<Place> FFiFO;  ///< in the order of first insertion
    quint64 FSize = 0;
    quint64 FMaxSize = FirstBudget;
};
