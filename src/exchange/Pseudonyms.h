#pragma once

#include <QHash>
#include <QMutex>

#include "dicom/Anonymizer.h"

/// Other names for the patients of studies that leave the house. All objects of a study get the same ones for
/// as long as this object lives. Any thread.
class Pseudonyms {
public:
    /// First of all objects that go along: what one of them tells, a text in another may repeat.
    void Learn(const TdcmHdrObj& header);
    /// Makes a DICOM file anonymous. Throws Error, and the file is as it was.
    void Apply(const QString& file);

private:
    QMutex m_lock;
    QHash<QString, Anonymizer> m_studies;  ///< by the study's UID
};
