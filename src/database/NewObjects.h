#pragma once

#include <QObject>
#include <functional>

#include "database/Registration.h"

/// How a new object joins its study, whoever has made it: capture, report, curve, finding, import.

/// What has become of one.
struct StoredObject {
    QString path;     ///< in the image box; empty: it is not there
    QString problem;  ///< then: why; empty when only the log tells
    explicit operator bool() const { return !path.isEmpty(); }
};

/// Makes the DICOM file under the path that it gets. In a worker; what it throws is the problem.
using ObjectWriter = std::function<void(const QString& file)>;

/// The file is written into a folder of its own and put into the image box, its rows follow and StudyNotices
/// tells everybody: also when `owner` has gone by then. `then` hears of the end in the UI thread, while the
/// owner is there. Of the options the folder is set here.
void StoreNewObject(QObject* owner, const ObjectWriter& write, std::function<void(const StoredObject&)> then,
                    const PlacingOptions& options = {{}, false, true});

/// The same for several, written one after the other and entered together; one that fails does not keep the
/// others.
void StoreNewObjects(QObject* owner, const QList<ObjectWriter>& writers,
                     std::function<void(const QList<StoredObject>&)> then,
                     const PlacingOptions& options = {{}, false, true});
