#pragma once

#include <QObject>

class ImageSteps;
class ScoutLines;
class SliceSync;
struct ViewerParts;

/// The five modes of the side bar, which say how the views work together. Exactly one is on. Synchronised
/// views stay coupled until the mode "Off" is chosen.
class SideBarModes : public QObject {
    Q_OBJECT
public:
    enum Mode { Sync, Bind, Scope, Lines, Off };

    /// Adds the buttons of the modes to the side bar.
    SideBarModes(const ViewerParts& parts, SliceSync& sync, ScoutLines& lines);

private:
    void choose(int next);

    SliceSync& m_sync;
    ScoutLines& m_lines;
    ImageSteps& m_steps;
    int m_mode = Off;
};
