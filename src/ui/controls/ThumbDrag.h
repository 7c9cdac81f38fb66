#pragma once

#include <QMimeData>
#include <QString>
#include <optional>

/// What a dragged series carries from a thumbnail bar to the place where it is dropped. A drop handler asks
/// From() and gets nothing for every other drag.
struct ThumbDrag {
    QString ThumbID;
    QString StudyInstanceUID;
    QString SeriesInstanceUID;

    static constexpr char MimeType[] = "application/x-tessaro-series";

    QMimeData* ToMimeData() const;  ///< the caller owns it
    static std::optional<ThumbDrag> From(const QMimeData* data);
};
