#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

class QAction;
class QMenu;

/// Returns the menu "PostProcPopup" for programs that work with the images on the screen, and makes it if
/// needed. Call before adding a command to it.
QMenu* PostProcessingMenu(CommandTable& commands);

/// The tool button of the menu "Post processing". A click repeats the last choice, even one from before the
/// viewer's last start.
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
