#pragma once

#include <QHash>
#include <QObject>

#include "viewer/ViewerParts.h"

/// What the active view shows becomes an image of the study: the first one of a new series, or a further one
/// of the series made before.
class SecondaryCapture : public QObject {
    Q_OBJECT
public:
    explicit SecondaryCapture(const ViewerParts& parts);

    void CreateSecCapImage(bool Append);

private:
    /// The captures' series of a study.
    struct Series {
        int FSecCapSerNb = 0;  ///< 0: none yet
        int FSecCapImgNb = 1;  ///< of the next image
        QString FSecCaptureUID, FLastSeriesDescr;
    };
    void AskDescription(Series& series);

    const ViewerParts m_parts;
    QHash<QString, Series> m_series;  ///< by study
};
