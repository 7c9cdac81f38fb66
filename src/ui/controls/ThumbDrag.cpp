/*
 * Packs the three IDs of a dragged series into MIME data and reads them back.
 */
#include "ui/controls/ThumbDrag.h"

#include <QDataStream>
#include <QIODevice>

QMimeData* ThumbDrag::ToMimeData() const {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << ThumbID << StudyInstanceUID << SeriesInstanceUID;
    auto* data = new QMimeData;
    data->setData(MimeType, bytes);
    return data;
}

std::optional<ThumbDrag> ThumbDrag::From(const QMimeData* data) {
    if (!data || !data->hasFormat(MimeType)) return {};
    ThumbDrag drag;
    QDataStream stream(data->data(MimeType));
    // The order must be that of ToMimeData(). Data that ends too early sets the status, and
    // nothing is returned.
    stream >> drag.ThumbID >> drag.StudyInstanceUID >> drag.SeriesInstanceUID;
    return stream.status() == QDataStream::Ok ? std::optional(drag) : std::nullopt;
}
