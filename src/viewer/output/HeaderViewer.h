#pragma once

#include <QObject>

#include "printing/DcmHeaderDumpForm.h"
#include "viewer/ViewerParts.h"

/// Opens the header of the image in the active view, and stores changes in the study database. Changes to
/// patient and study are written into all files of the study, other changes into this file only.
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
