#pragma once

#include <QMimeData>
#include <QString>
#include <optional>

/// The data of a series that is dragged from a thumbnail bar. A drop handler calls From(), which returns
/// nothing for any other drag.
struct ThumbDrag {
    QString ThumbID;
    QString StudyInstanceUID;
    QString SeriesInstanceUID;

    static constexpr char MimeType[] = "application/x-tessaro-series";

    QMimeData* ToMimeData() const;  ///< the caller owns it
    static std::optional<ThumbDrag> From(const QMimeData* data);
};
