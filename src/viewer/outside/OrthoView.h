#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

/// Hands the marked images, else the series in the active view, to the orthopaedic planning program. Sends
/// them over the network when it runs, else starts it with a folder of copies.
class OrthoView : public QObject {
    Q_OBJECT
public:
    explicit OrthoView(const ViewerParts& parts) : m_parts(parts) {}

    static bool IsInstalled();
    bool IsRunning() const { return m_isRunning; }
    void Export();

private:
    void Ended(const QString& studyUid, const QString& problem);

    const ViewerParts m_parts;
    bool m_isRunning = false;  ///< images are being handed over
};
