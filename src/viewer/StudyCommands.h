#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

/// Commands for the study on the screen: send objects, show the jobs, mark the study as read.
class StudyCommands : public QObject {
    Q_OBJECT
public:
    explicit StudyCommands(const ViewerParts& parts);

private:
    void AddSending();
    void AddReadMark();

    const ViewerParts m_parts;
};
