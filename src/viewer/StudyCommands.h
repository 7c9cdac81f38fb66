#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

/// What the reader does with the study on the screen without going back to the study list: send, mark as
/// read.
class StudyCommands : public QObject {
    Q_OBJECT
public:
    explicit StudyCommands(const ViewerParts& parts);

private:
    void AddSending();
    void AddReadMark();

    const ViewerParts m_parts;
};
