#pragma once

#include <QHash>
#include <QObject>

#include "viewer/ViewerParts.h"

/// Stores a picture of the active view as an image of the study: in a new series, or in the series of earlier
/// captures.
class SecondaryCapture : public QObject {
    Q_OBJECT
public:
    explicit SecondaryCapture(const ViewerParts& parts);

    void CreateSecCapImage(bool Append);

private:
    /// The series of captures in a study.
    struct Series {
        int FSecCapSerNb = 0;  ///< series number; 0: no series yet
        int FSecCapImgNb = 1;  ///< number of the next image
        QString FSecCaptureUID, FLastSeriesDescr;
    };
    void AskDescription(Series& series);

    const ViewerParts m_parts;
    QHash<QString, Series> m_series;  ///< by study
};
