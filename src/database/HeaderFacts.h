#pragma once

#include <QString>
#include <QStringList>
#include <memory>
#include <optional>

#include "dicom/Frames.h"

/// What study records do not hold of their files, read from the headers by a worker. Nothing waits for it.
class HeaderFacts {
public:
    struct Facts {
        QString orientation, position, frameOfReferenceUid;
        FrameTable frames;  ///< of objects with geometry for each frame, else null
    };

    HeaderFacts();
    ~HeaderFacts();
    HeaderFacts(const HeaderFacts&) = delete;
    HeaderFacts& operator=(const HeaderFacts&) = delete;

    /// Nothing for a file that has not been read yet.
    std::optional<Facts> find(const QString& file) const;
    /// Has files read that were not asked for before.
    void fetch(const QStringList& files);
    /// Grows each time files asked for together have been read.
    quint64 arrivals() const;

    static Facts read(const QString& file);

private:
    struct State;
    std::shared_ptr<State> m_state;  ///< shared with the worker, which may outlive this object
};
