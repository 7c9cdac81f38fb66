/*
 * Goes through the kept report drafts and asks about each what to do. A draft whose study is still
 * in the archive can be continued in the viewer; otherwise its text can be copied to the
 * clipboard.
 */
#include "browser/dialogs/KeptReports.h"

#include <QApplication>
#include <QClipboard>

#include "browser/StudyBrowserForm.h"
#include "browser/StudyOpening.h"
#include "database/Archive.h"
#include "picture/StudyCaption.h"
#include "printing/report/ReportDraft.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "viewer/ViewerForm.h"

namespace {

void goOnWith(const TStudyInfo& study, TStudyBrowserForm& browser, TViewerForm& viewer) {
    browser.Opening()->BeginOpening();
    viewer.ShowStudies({study}, false);
    // The commands are refreshed after the study is shown and before one is triggered, so that
    // they match the new study.
    viewer.Commands()->Refresh();
    viewer.Commands()->Find("Report1")->trigger();
}

}  // namespace

void OfferKeptReports(TStudyBrowserForm& browser, TViewerForm& viewer) {
    for (const ReportDraft& draft : ReportDraft::All()) {
        // Empty when the archive has no such row. This decides the caption, the first button's
        // text and what Yes does.
        const std::optional<TStudyInfo> study = Archive::Instance().Row(draft.studyUid);
        const auto answer =
            ShowMessage(viewer.isVisible() ? static_cast<QWidget*>(&viewer) : &browser,
                        {.text = TNyLocalize::Localize("ReportWasKept",
                                                       "This report was not saved when the program ended."),
                         .details = study ? GetStudyTabCaption(*study) : draft.study,
                         .type = QMessageBox::Question,
                         .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                         .defaultButton = QMessageBox::Yes,
                         // The report's study may have been deleted, or merged with another one.
                         .captions = {study ? TNyLocalize::Localize("ReportGoOn", "Go on writing")
                                            : TNyLocalize::Localize("ReportCopy", "Copy text to clipboard"),
                                      TNyLocalize::Localize("ReportDiscard", "Discard"),
                                      TNyLocalize::Localize("ReportLater", "Later")}});
        if (answer == QMessageBox::No) ReportDraft::Remove(draft.studyUid);
        // Cancel leaves the draft in place, so it can be offered again.
        if (answer != QMessageBox::Yes) continue;
        // Ends the loop: the remaining drafts stay kept and are not asked about in this call.
        if (study) return goOnWith(*study, browser, viewer);
        const ReportText& text = draft.text;
        // The parts are separated by blank lines, with the study's description on top.
        QApplication::clipboard()->setText(
            QStringList{draft.study, text.technique, text.observation, text.summary}.join("\n\n"));
    }
}
