#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

/// Stores the reader's layout as a hanging protocol for studies of this kind, and hangs the main study by it
/// at once.
class HangingEditor : public QObject {
    Q_OBJECT
public:
    explicit HangingEditor(const ViewerParts& parts);

private:
    void open();
    const ViewerParts m_parts;
};
