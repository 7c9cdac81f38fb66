#pragma once

#include <QHash>
#include <QList>
#include <QObject>
#include <functional>

#include "dicom/Frames.h"

/// The images that the user has ticked, in the order of ticking. Views draw their select box from it.
class SelectedImages : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    bool Contains(const FrameKey& key) const;
    /// Without effect when the image is selected already.
    void Add(const FrameKey& key);
    void Remove(const FrameKey& key) { Remove(QList{key}); }
    void Remove(const QList<FrameKey>& keys);
    void Clear();
    bool IsEmpty() const { return m_places.isEmpty(); }
    int Count() const { return int(m_places.size()); }
    QList<FrameKey> Keys() const;
    bool AnyFile(const std::function<bool(const QString& file)>& fits) const;

signals:
    void Changed();

private:
    QHash<std::pair<QString, int>, quint64> m_places;
    quint64 m_last = 0;
};
