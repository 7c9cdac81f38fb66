#pragma once

#include <QObject>

#include "printing/DcmHeaderDumpForm.h"
#include "viewer/ViewerParts.h"

/// Opens the header of the image in the active view, and takes its changes into the study database: what
/// speaks of patient or study into all files of the study, anything else into this one.
class HeaderViewer : public QObject, private HeaderChanger {
    Q_OBJECT
public:
    explicit HeaderViewer(const ViewerParts& parts);

private:
    void Show();
    bool ReachesStudy(const HeaderChange& change) const override;
    void Change(const HeaderChange& change, Then then) override;

    const ViewerParts m_parts;
};
