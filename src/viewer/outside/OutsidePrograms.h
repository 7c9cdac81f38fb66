#pragma once

#include <QObject>

#include "viewer/ViewerParts.h"
#include "viewer/outside/OrthoView.h"
#include "viewer/outside/Quilter.h"
#include "viewer/outside/VolumeExport.h"

class QAction;

/// Programs of other makers that work with the images on the screen, in the menu "Post processing". The
/// entries of missing programs are greyed and say that they are not installed.
class OutsidePrograms : public QObject {
    Q_OBJECT
public:
    explicit OutsidePrograms(const ViewerParts& parts);

private:
    struct Program {
        QAction* action;
        std::function<bool()> isInstalled;
    };
    void Add(const char* name, const char* caption, const char* icon, std::function<void()> run,
             const std::function<bool()>& isInstalled, const std::function<bool()>& canRun);
    void ShowReasons() const;

    const ViewerParts m_parts;
    VolumeExport m_volume;
    OrthoView m_orthoView;
    Quilter m_quilter;
    QList<Program> m_programs;
};
