#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

/// Commands on the study on the screen that need no way back to the study list: send, mark as read.
class StudyCommands : public QObject {
    Q_OBJECT
public:
    explicit StudyCommands(const ViewerParts& parts);

private:
    void AddSending();
    void AddReadMark();

    const ViewerParts m_parts;
};
