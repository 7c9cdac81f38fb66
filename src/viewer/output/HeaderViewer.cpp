/*
 * Adds the command that shows the DICOM header of the active image, and carries out changes made
 * there. Show opens the modal form and passes this object as its changer when the file belongs to
 * the archive. Change turns one edited element into a ModificationOrder, lets a ModificationRun
 * execute it and reports the result through the callback `then`.
 */
#include "viewer/output/HeaderViewer.h"

#include "database/Archive.h"
#include "database/StudyElements.h"
#include "imageview/View.h"
#include "import/ModificationRun.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/StudyModel.h"

HeaderViewer::HeaderViewer(const ViewerParts& parts) : m_parts(parts) {
    parts.commands.Add({.names = {"DICOMHeaderDump1"},
                        .caption = "DICOM header",
                        .icon = "tag",
                        .key = Qt::Key_H,
                        .run = [this] { Show(); },
                        .enabled = [this] { return m_parts.active.View()->GetActiveView()->HasImage(); }});
}

void HeaderViewer::Show() {
    const QString file = m_parts.active.View()->GetActiveView()->Filename(),
                  box = Archive::Instance().Box().folder();
    // The test for an empty folder is needed because every path starts with an empty string.
    const bool isStored = !box.isEmpty() && file.startsWith(box);
    TDcmHeaderDumpForm form(&m_parts.window, isStored ? this : nullptr);
    form.ShowFile(file);
    form.ShowModal();
    m_parts.active.View()->update();
}

bool HeaderViewer::ReachesStudy(const HeaderChange& change) const {
    return IsStudyElement(change.tag);
}

void HeaderViewer::Change(const HeaderChange& change, Then then) {
    ModificationOrder order;
    order.studyUid = order.newStudyUid = Archive::Instance().Box().uidsOf(change.file).study;
    QStringList uses = Archive::Instance().UsesOf(order.studyUid);
    // Being on screen must not block the change, as the study is open in this viewer; any other
    // use does.
    uses.removeAll("shown");
    if (!uses.isEmpty())
        return then(false, TNyLocalize::Localize(
                               "HeaderInUse", "The study is being sent, burnt or changed. Try again soon."));
    order.elements = {{change.tag, change.name, change.value}};
    // Without a list of files the order covers the whole study.
    if (!ReachesStudy(change)) order.files = {change.file};
    auto* run = new ModificationRun;  // lives until its worker has ended, whichever window is closed
    connect(run, &ModificationRun::Finished, this,
            [this, run, study = order.studyUid, then](ModificationRun::Outcome outcome, const QString& text) {
                const Message question{.text = text,
                                       .type = QMessageBox::Question,
                                       .buttons = QMessageBox::Yes | QMessageBox::No};
                // After Yes the run goes on and reports again, so it is neither deleted nor
                // answered yet. After No, `then` gets false with an empty text, which tells a
                // refusal from a failure.
                if (outcome == ModificationRun::Question &&
                    ShowMessage(&m_parts.window, question) == QMessageBox::Yes)
                    return run->GoOn();
                run->deleteLater();
                m_parts.studies.Refresh(m_parts.studies.IndexOf(study));
                then(outcome == ModificationRun::Done, outcome == ModificationRun::Failed ? text : QString());
            });
    run->Start(order);
}
