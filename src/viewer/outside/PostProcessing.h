#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"

class QAction;
class QMenu;

/// "PostProcPopup", the menu of the programs that go on with the images. Call before adding a command to it,
/// so that the menu is there.
QMenu* PostProcessingMenu(CommandTable& commands);

/// The tool button of that menu: it repeats what was chosen last, also after the next start.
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
