#include "viewer/hanging/HangingEditor.h"

#include "ui/CommandTable.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyDisplay.h"
#include "viewer/hanging/HangingProtocolForm.h"
#include "viewer/hanging/HangingProtocols.h"

HangingEditor::HangingEditor(const ViewerParts& parts) : m_parts(parts) {
    parts.commands.Add({.names = {"HangingProtocolls1"},
                        .caption = "Hanging Protocols",
                        .icon = "hanging",
                        .run = [this] { open(); },
                        .enabled = [this] { return !m_parts.hanging.PathForStudy().isEmpty(); }});
}

void HangingEditor::open() {
    const QString file = m_parts.hanging.PathForStudy();
    const TStudyInfo study = m_parts.hanging.StudyToMatch();
    THangingProtocolForm form({file, m_parts.hanging.FromScreen(study), study}, &m_parts.window);
    if (form.ShowModal() != QDialog::Accepted ||
        m_parts.hanging.StudyToMatch().StudyInstanceUID != study.StudyInstanceUID)
        return;
    if (form.Result == 0) return m_parts.display.Show();
    // What the reader has measured and set in the study stays.
    m_parts.placement.IsPlaced = false;
    m_parts.hanging.ApplyHangingProtocol(file, form.Result - 1);
}
