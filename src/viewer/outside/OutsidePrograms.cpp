/*
 * Fills one menu with the outside programs and decides when each entry can be used. The
 * constructor registers the entries through Add, each with an action to run, a test for the
 * installed program and a test for whether an export can start now. Both tests must hold for an
 * entry to be enabled, while the hint set just before the menu shows depends on the first alone.
 */
#include "viewer/outside/OutsidePrograms.h"

#include <QMenu>

#include "imageview/View.h"
#include "ui/CommandTable.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/ImageSelection.h"
#include "viewer/outside/PostProcessing.h"

namespace {

// Must be the name that PostProcessingMenu gives the menu, or the entries would not land in it.
const char* const menu = "PostProcPopup";

}  // namespace

OutsidePrograms::OutsidePrograms(const ViewerParts& parts)
    : m_parts(parts),
      m_volume(parts, VolumeExport::InstalledProgram()),
      m_orthoView(parts),
      m_quilter(parts) {
    const auto hasImages = [this] { return m_parts.active.View()->HasImage() || HasMarkedImages(m_parts); };
    const QMenu* popup = PostProcessingMenu(parts.commands);
    Add(
        "Ny3DMPRVRTMIPSDD1", "Ny-3D (MPR/VRT/MIP/SDD)", "cube", [this] { m_volume.ExportTo3D(); },
        [this] { return m_volume.IsInstalled(); },
        [this, hasImages] { return !m_volume.IsRunning() && hasImages(); });
    Add(
        "OrthoViewprothesisplanning1", "OrthoView (orthopaedic planning)", "angle",
        [this] { m_orthoView.Export(); }, OrthoView::IsInstalled,
        [this, hasImages] { return !m_orthoView.IsRunning() && hasImages(); });
    Add(
        "SeqTool1", "Quilter", "merge", [this] { m_quilter.Export(); }, Quilter::IsInstalled,
        [this, hasImages] { return !m_quilter.IsRunning() && hasImages(); });
    connect(popup, &QMenu::aboutToShow, this, &OutsidePrograms::ShowReasons);
}

void OutsidePrograms::Add(const char* name, const char* caption, const char* icon, std::function<void()> run,
                          const std::function<bool()>& isInstalled, const std::function<bool()>& canRun) {
    // The tests are captured by copy: the parameters may refer to temporaries of the constructor's
    // call, while the command asks them later.
    QAction* action = m_parts.commands.Add({.names = {name},
                                            .caption = caption,
                                            .icon = icon,
                                            .menu = menu,
                                            .run = std::move(run),
                                            .enabled = [=] { return isInstalled() && canRun(); }});
    m_programs << Program{action, isInstalled};
}

void OutsidePrograms::ShowReasons() const {
    const QString absent = TNyLocalize::Localize("ProgramAbsent", "This program is not installed.");
    // Clearing the hint matters as well, since PostProcessing reads an empty one as a sign that
    // the entry can be taken over.
    for (const Program& program : m_programs)
        m_parts.commands.SetHint(program.action, program.isInstalled() ? QString() : absent);
}
