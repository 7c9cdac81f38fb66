#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

class QAction;
class QMenu;

/// Returns the menu "PostProcPopup" for programs that go on with the images, and makes it if needed. Call
/// before adding a command to it.
QMenu* PostProcessingMenu(CommandTable& commands);

/// The tool button of the menu "Post processing". A click repeats the last choice, also after a new start.
class PostProcessing : public QObject {
public:
    explicit PostProcessing(const ViewerParts& parts);

private:
    void TakeOver(const QAction* entry);
    QAction* Chosen() const;
    void Run();

    const ViewerParts m_parts;
    QMenu* PostProcPopup;
    QAction* PostProcBtn;
};
