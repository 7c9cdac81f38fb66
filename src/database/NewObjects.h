#pragma once

#include <QObject>
#include <functional>

#include "database/Registration.h"

/// How a new object joins its study, whoever has made it: capture, report, curve, finding, import.

/// What has become of a new object.
struct StoredObject {
    QString path;     ///< in the image box; empty when it was not stored
    QString problem;  ///< why it was not stored; empty when only the log says it
    explicit operator bool() const { return !path.isEmpty(); }
};

/// Writes the DICOM file to this path. Runs in a worker; what it throws becomes the problem.
using ObjectWriter = std::function<void(const QString& file)>;

/// Has the file written into a temporary folder, puts it into the image box and enters its rows, also when
/// `owner` has gone by then. `then` gets the result in the UI thread while the owner exists. The folder of
/// `options` is set here.
void StoreNewObject(QObject* owner, const ObjectWriter& write, std::function<void(const StoredObject&)> then,
                    const PlacingOptions& options = {{}, false, true});

/// Stores several objects, written one after the other and entered together. One that fails does not stop the
/// others.
void StoreNewObjects(QObject* owner, const QList<ObjectWriter>& writers,
                     std::function<void(const QList<StoredObject>&)> then,
                     const PlacingOptions& options = {{}, false, true});
