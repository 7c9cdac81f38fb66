/*
 * Remembers the menu entry used last and lets one button repeat it. A triggered entry goes to
 * TakeOver, which keeps its object name in the settings and dresses the button; Chosen finds the
 * entry again by that name for Run. Both Run and the opening of a study emit aboutToShow by hand,
 * because they judge entries without showing the menu.
 */
#include "viewer/outside/PostProcessing.h"

#include <QCursor>
#include <QMenu>

#include "core/Config.h"
#include "ui/CommandTable.h"
#include "ui/language/Texts.h"
#include "viewer/StudyModel.h"

namespace {

// Gives a reference into the settings, so that TakeOver can assign a new choice through it.
QString& chosenName() {
    return TConfig::GetInstance()->GetInfo()->GetCustomSettings()->PostProcBtnName;
}

}  // namespace

QMenu* PostProcessingMenu(CommandTable& commands) {
    return commands.AddMenu("PostProcPopup", "&Post processing", {}, true);
}

PostProcessing::PostProcessing(const ViewerParts& parts)
    : m_parts(parts),
      PostProcPopup(PostProcessingMenu(parts.commands)),
      PostProcBtn(parts.commands.Add({.names = {"PostProcBtn"},
                                      .caption = "Post Processing",
                                      .icon = "link-external",
                                      .run = [this] { Run(); },
                                      .shortCaption = "Programs"})) {
    connect(PostProcPopup, &QMenu::triggered, this, &PostProcessing::TakeOver);
    connect(&parts.studies, &StudyModel::Opened, this, [this] {
        emit PostProcPopup->aboutToShow();  // gives the entries of missing programs their hints
        if (const QAction* entry = Chosen(); entry && m_parts.commands.Hint(entry).isEmpty()) TakeOver(entry);
    });
}

void PostProcessing::TakeOver(const QAction* entry) {
    // Entries with this property still run, but do not become the choice that the button repeats.
    if (entry->property("isSetUp").toBool()) return;
    chosenName() = entry->objectName();
    PostProcBtn->setIcon(entry->icon());
    m_parts.commands.SetHint(PostProcBtn, WithoutAccessKey(CommandTable::Caption(entry)));
}

QAction* PostProcessing::Chosen() const {
    // Entries without a name are passed over, or an empty setting would match the first of them.
    for (QAction* entry : PostProcPopup->actions())
        if (!entry->objectName().isEmpty() && entry->objectName() == chosenName()) return entry;
    return nullptr;
}

void PostProcessing::Run() {
    emit PostProcPopup->aboutToShow();  // updates which entries can be used
    if (QAction* entry = Chosen(); entry && entry->isEnabled())
        entry->trigger();
    else
        PostProcPopup->popup(QCursor::pos());
}
