#pragma once

#include <QObject>
#include <QSet>
#include <memory>
#include <optional>
#include <vector>

#include "picture/ViewState.h"
#include "picture/pixels/FrameLoader.h"

class SeriesFiles;
class TdcmCacheList;

/// Brings the pictures of one view: from the cache at once, otherwise from the workers. Reads ahead in the
/// direction in which the user steps.
class FrameSource : public QObject {
    Q_OBJECT
public:
    /// `cache` is the view's own member, which may be null or change.
    explicit FrameSource(TdcmCacheList* const& cache);
    ~FrameSource() override;

    /// Asks for a picture, and forgets the one wanted before. Ready follows, at once when the cache has the
    /// picture. With `sopInstanceUid` a cached picture counts only when it has the same one, since the next
    /// disc may have another patient under the same file name.
    void Want(const FrameKey& key, const QString& sopInstanceUid = {});
    void ReadAhead(const SeriesFiles& files, const FrameKey& shown);
    /// Forgets the wanted picture.
    void Cancel();

signals:
    void Ready(const LoadedImagePtr& image);

private:
    void receive(const FrameKey& key, const LoadedImagePtr& image);

    TdcmCacheList* const& m_cache;
    std::shared_ptr<FrameLoader> m_loader;
    std::optional<FrameKey> m_wanted;
    std::vector<FrameKey> m_ahead;
    QSet<QString> m_withoutPicture;  ///< frames without a picture are not read ahead again
    int m_lastIndex = -1;
    int m_direction = 1;
};
