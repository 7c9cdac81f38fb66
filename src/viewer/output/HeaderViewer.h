#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

/// Opens the header of the image in the active view.
class HeaderViewer : public QObject {
    Q_OBJECT
public:
    explicit HeaderViewer(const ViewerParts& parts);

private:
    const ViewerParts m_parts;
};
