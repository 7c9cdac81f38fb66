#pragma once

#include <QHash>
#include <QObject>

#include "dicom/Frames.h"
#include "viewer/ViewerParts.h"

class TdView;

/// Shows the first image of each series when a study opens, also when an archive sends another one first.
/// Views go to the first image when it has come, unless somebody has clicked, typed or turned the wheel in
/// the viewer.
class FirstImages : public QObject {
    Q_OBJECT
public:
    explicit FirstImages(const ViewerParts& parts);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void begin();
    void end();
    void goToFirst();

    const ViewerParts m_parts;
    bool m_isUntouched = false;
    QHash<TdView*, FrameKey> m_shown;  ///< the image that each view was opened with
};
