#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

/// Joins the marked images into one long picture with a separate program, and stores the picture in the study
/// database.
class Quilter : public QObject {
    Q_OBJECT
public:
    explicit Quilter(const ViewerParts& parts) : m_parts(parts) {}

    static bool IsInstalled();
    bool IsRunning() const { return m_isRunning; }
    void Export();

private:
    void Ended(const QString& studyUid, const QString& problem);
    void Fail(const QString& reason) const;

    const ViewerParts m_parts;
    bool m_isRunning = false;
};
