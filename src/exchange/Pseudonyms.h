#pragma once

#include <QHash>
#include <QMutex>

#include "dicom/Anonymizer.h"

/// Replaces the names of patients in studies that are sent out. All objects of a study get the same new
/// names, as long as this object lives. Any thread.
class Pseudonyms {
public:
    /// Learns the names in an object's header. Call it for all objects before the first Apply, since the name
    /// in one header can be in another object's text.
    void Learn(const TdcmHdrObj& header);
    /// Makes a DICOM file anonymous. When it throws Error, the file must not be handed on.
    void Apply(const QString& file);

private:
    QMutex m_lock;
    QHash<QString, Anonymizer> m_studies;  ///< one for each study, by its UID
};
