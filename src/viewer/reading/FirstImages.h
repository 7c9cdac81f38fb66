#pragma once

#include <QHash>
#include <QObject>

#include "dicom/Frames.h"
#include "viewer/ViewerParts.h"

class TdView;

/// A study opens at the first image of each series, also when an archive sends another one first: views go
/// there when it has come, until somebody clicks, types or turns the wheel in the viewer.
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
