#pragma once

#include <QHash>
#include <QObject>
#include <QSet>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "dicom/Frames.h"

/// Reads from the headers of files what their study records lack, such as the planes of frames, and keeps it.
/// Workers do the reading. The object itself belongs to one thread, which needs an event loop.
class HeaderFacts {
public:
    struct Facts {
        QString orientation, position, frameOfReferenceUid;
        FrameTable frames;  ///< the planes of frames, for enhanced and multi-frame objects; else null
        std::vector<int> sequenceStarts;  ///< the frames at which sub-sequences begin
    };

    HeaderFacts() = default;
    ~HeaderFacts();
    HeaderFacts(const HeaderFacts&) = delete;
    HeaderFacts& operator=(const HeaderFacts&) = delete;

    /// Null for a file that has not been read yet.
    const Facts* find(const QString& file) const;
    /// Has workers read the files that were not asked for before.
    void fetch(const QStringList& files);
    /// Like the other fetch, and calls `then` as soon as all of these files have been read: at once, or from
    /// the event loop.
    void fetch(const QStringList& files, std::function<void()> then);
    /// Grows each time the files of one call of fetch have been read.
    quint64 arrivals() const { return m_arrivals; }

private:
    static Facts read(const QString& file);

    QHash<QString, Facts> m_facts;
    QSet<QString> m_asked;
    struct Waiting {
        QStringList files;
        std::function<void()> then;
    };
    bool areRead(const QStringList& files) const;
    QList<Waiting> m_waiting;
    quint64 m_arrivals = 0;
    std::shared_ptr<std::atomic<bool>> m_isWanted = std::make_shared<std::atomic<bool>>(true);
    QObject m_context;  ///< destroyed first, so that no result arrives any more
};
