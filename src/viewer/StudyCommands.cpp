/*
 * Registers the viewer's commands for sending objects, showing the jobs and toggling the read
 * mark. The constructor only fills the command table; the work is done later in the lambdas, which
 * look up the browser, the selection and the archive at each call. Sending and jobs need a browser
 * host and are disabled without one, while the read mark needs only a row in the archive.
 */
#include "viewer/StudyCommands.h"

#include <QCursor>
#include <QMenu>

#include "database/Archive.h"
#include "ui/CommandTable.h"
#include "viewer/CreatedObjects.h"
#include "viewer/ImageSelection.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/hosts.h"

StudyCommands::StudyCommands(const ViewerParts& parts) : m_parts(parts) {
    AddSending();
    parts.commands.Add({.names = {"JobsBtn"},
                        .caption = "Jobs",
                        .icon = "jobs",
                        .run = [this] { m_parts.hosts.browser->ShowJobs(); },
                        .enabled = [this] { return m_parts.hosts.browser != nullptr; }});
    AddReadMark();
}

// The menu is created first, because both send commands name it as their place. The button opens
// the same menu.
void StudyCommands::AddSending() {
    const QString menu = "TransPopup";
    QMenu* popup = m_parts.commands.AddMenu(menu, "Send", {}, true);
    // The browser is tested first, so without one the images are not looked at. The run lambdas
    // below rely on this test and do not repeat it.
    const auto hasSelected = [this] { return m_parts.hosts.browser && HasMarkedImages(m_parts); };
    const auto hasCreated = [this] { return m_parts.hosts.browser && !m_parts.created.Files().isEmpty(); };
    m_parts.commands.Add(
        {.names = {"Sendselectedobjects1"},
         .caption = "Send selected objects",
         .menu = menu,
         .run = [this] { m_parts.hosts.browser->ShowTransferPopup(TransferKind::SelectedImages); },
         .enabled = hasSelected});
    m_parts.commands.Add(
        {.names = {"Sendnewlyaddedobjects1"},
         .caption = "Send user created objects",
         .menu = menu,
         .run = [this] { m_parts.hosts.browser->ShowTransferPopup(TransferKind::CreatedObjects); },
         .enabled = hasCreated});
    // Enabled as soon as one of the two entries is. The lambda copies both conditions, since it
    // outlives this function.
    m_parts.commands.Add({.names = {"TransferBtn"},
                          .caption = "Send",
                          .icon = "send",
                          .run = [popup] { popup->popup(QCursor::pos()); },
                          .enabled = [=] { return hasSelected() || hasCreated(); }});
}

void StudyCommands::AddReadMark() {
    // Goes by the study being read, which need not be the one in the frame. Without such a study
    // there is no row, and the button is disabled and unchecked.
    const auto row = [this] {
        const QString studyUid = m_parts.placement.StudyBeingRead();
        return studyUid.isEmpty() ? std::nullopt : Archive::Instance().Row(studyUid);
    };
    m_parts.commands.Add({.names = {"btnRead"},
                          .caption = "Mark study as read",
                          .icon = "read",
                          .run =
                              [this, row] {
                                  // The row is fetched again at the click, so the toggle starts
                                  // from the mark stored now: a read study becomes unread, and the
                                  // reverse.
                                  const std::optional<TStudyInfo> study = row();
                                  Archive::Instance().SetRead(study->StudyInstanceUID, !study->Read);
                                  // The mark is stored even without a browser; only the refresh of
                                  // its study list is left out.
                                  if (m_parts.hosts.browser)
                                      m_parts.hosts.browser->UpdateLocalFlagOnStudyList();
                              },
                          .enabled = [row] { return row().has_value(); },
                          .checked =
                              [row] {
                                  const std::optional<TStudyInfo> study = row();
                                  return study && study->Read;
                              },
                          .shortCaption = "Read"});
}
