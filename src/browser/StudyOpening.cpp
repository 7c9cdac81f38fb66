/*
 * Takes the ticked studies to the viewer or the mammography program, by a path that depends on the
 * browser's page. Studies of the database are shown at once; those of a folder or a server go
 * through LocalStudies first, whose callbacks can come much later. Each opening therefore carries
 * a Way with the value of FOpeningNumber, and WhenStillWanted compares the two before Show runs.
 * BeginOpening raises the number, which makes all earlier Ways stale.
 */
#include "browser/StudyOpening.h"

#include "browser/BrowserPages.h"
#include "browser/BrowserTexts.h"
#include "browser/LocalStudies.h"
#include "browser/dialogs/Questions.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "dicom/PersonNames.h"
#include "ui/MessageDialog.h"
#include "viewer/ViewerForm.h"

namespace {

const TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

bool justRetrieve() {
    return info().GetLocalSettings()->RetrievalOption == roJustRetrieve;
}

QString titleOf(const TStudyInfo& study) {
    return ShownName(study.PatientName) + ": " + ShownText(study.StudyDescription);
}

}  // namespace

StudyOpening::StudyOpening(const BrowserParts& parts, QObject* parent)
    : QObject(parent), m_parts(parts), m_queue(parts) {}

// Appending works only in the viewer, so `append` overrules a mammography program that is the
// default.
void StudyOpening::ViewerButtonClick(bool append) {
    Open(append, m_mammography.IsDefaultViewer() && !append);
}

void StudyOpening::OpenWithSecViewer() {
    Open(false, !m_mammography.IsDefaultViewer());
}

void StudyOpening::Open(bool append, bool inMammography) {
    TViewerForm* viewer = m_parts.viewer;
    if (!viewer) return;
    if (m_parts.list->TickedCount() == 0) {
        if (viewer->isVisible()) viewer->BringToFront();  // back to the open studies
        return;
    }
    const bool isShowing = viewer->isVisible();
    if (isShowing) viewer->CheckAddedFiles();
    if (ProfilingIsOn()) {
        const TStudyInfo first = m_parts.list->TickedStudies().first();
        TLogger::getInstance()->Log(
            LOG_BASIC, "PROFILING > Loading study: " + first.PatientName + " - " + first.StudyDescription);
    }
    // May untick studies, so the ticks are read afterwards and can be none.
    ConfirmTransferSyntaxes();
    const TArrStudyInfo studies = m_parts.list->TickedStudies();
    if (studies.isEmpty()) return;
    // A hidden viewer has nothing to append to; the click then counts as a new opening.
    append = append && isShowing;
    // A retrieve gives up the progress panel for the next opening; other work does not.
    const bool panelIsFree = m_parts.local->HasPanel() && !append;
    // An opening that does not append makes a retrieve leave the panel in BeginOpening, so
    // MayBegin need not be asked then.
    if (m_parts.local->TakesFilesOver() && !panelIsFree && !m_parts.local->MayBegin()) return;
    // With "just retrieve" the viewer keeps its studies, except on the database page, where there
    // is nothing to retrieve and the studies are shown regardless.
    const bool replaces = isShowing && !append && !inMammography &&
                          (m_parts.pages->Page() == BrowserPage::Database || !justRetrieve());
    // Asked before BeginOpening, so that a refusal leaves an earlier opening, its queue and
    // LastOpened as they are.
    if (replaces && !viewer->MayLeaveStudies()) return;
    FFirstSelected = studies.first().StudyInstanceUID;
    // Appending keeps the number, so an earlier opening that still waits is shown as well. The Way
    // below must be made after this call, or it would be stale from the start.
    if (!append) BeginOpening();
    const Way way{append, inMammography, FOpeningNumber};
    switch (m_parts.pages->Page()) {
        case BrowserPage::Network:
            return OpenFromNetwork(studies, way);
        case BrowserPage::Filesystem:
            return OpenFromFolder(studies, way);
        default:
            return OpenLocal(studies, way);
    }
}

// Asks about each study that the server does not accept; "to all" ends the questions.
void StudyOpening::ConfirmTransferSyntaxes() {
    bool noToAll = false;
    TMultipleConfirmationDlg question(m_parts.window);
    const auto leaveOut = [&](const TStudyInfo& study) {
        m_parts.list->TickStudy(study.StudyInstanceUID, false);
    };
    for (const TStudyInfo& study : m_parts.list->TickedStudies()) {
        if (study.IsReadable == Readable::UnknownClass) {
            // After "no to all" this No stands without a question, and the study is unticked.
            auto answer = QMessageBox::No;
            if (!noToAll) {
                question.SetMessage(BrowserText(BrowserMessage::NotFullySupported, {titleOf(study)}));
                answer = QMessageBox::StandardButton(question.ShowModal());
            }
            if (answer == QMessageBox::YesToAll) return;
            // Cancel counts as "no to all": further studies of an unknown class are left out
            // silently, while the opening goes on with the rest.
            noToAll = noToAll || answer == QMessageBox::NoToAll || answer == QMessageBox::Cancel;
            if (answer != QMessageBox::Yes) leaveOut(study);
        } else if (study.IsReadable == Readable::UnknownSyntax) {
            ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::UnknownSyntax),
                                         .details = titleOf(study),
                                         .type = QMessageBox::Warning});
            // There is no choice here: a study with an unknown syntax is left out after the
            // message, whatever was answered before.
            leaveOut(study);
        }
    }
}

// Takes the studies by value, since it sorts them in place for the viewer. The mammography program
// gets them in the order in which they came.
void StudyOpening::Show(TArrStudyInfo studies, const Way& way) {
    if (studies.isEmpty()) return;
    if (way.inMammography) return m_mammography.Open(studies);
    SortStudies(studies, colStudyDate, !info().GetCustomSettings()->SortStudiesOldestFirst);
    m_parts.viewer->ShowStudies(studies, way.append);
}

void StudyOpening::OpenLocal(const TArrStudyInfo& studies, const Way& way) {
    m_parts.list->TickAll(false);
    Show(studies, way);
    m_parts.local->FetchBeside(studies);
}

// Opens the studies, unless something else has been opened since they were asked for.
void StudyOpening::WhenStillWanted(const Way& way, const TArrStudyInfo& studies,
                                   const std::function<void()>& open) {
    if (way.number == FOpeningNumber) {
        // Reads FOpeningNumber when it runs, not when it is made. An opening asked for under
        // number 7 whose turn comes at 9 goes on with 9 instead of being dropped as stale.
        const auto again = [=, this] {
            WhenStillWanted({way.append, way.inMammography, FOpeningNumber}, studies, open);
        };
        // When Waits returns true, nothing opens now and `again` is left to the queue. The
        // mammography program does not wait there.
        if (!way.inMammography && m_queue.Waits({way.append, {}, again})) return;
        return open();
    }
    for (const TStudyInfo& study : studies)
        TLogger::getInstance()->Log(
            LOG_BASIC, "Study browser",
            "Another study was opened meanwhile. Left in the database: " + study.StudyInstanceUID);
}

void StudyOpening::OpenFromFolder(const TArrStudyInfo& studies, const Way& way) {
    const bool replaces = way.Replaces() && !justRetrieve();
    // Shared by all copies of `open`, which TakeOver can get twice: the first call shows the
    // studies, a later one only marks them as local in the viewer.
    const auto isOpen = std::make_shared<bool>(false);
    const LocalStudies::Then open = [this, studies, way, isOpen](const TArrStudyInfo& local) {
        if (std::exchange(*isOpen, true)) {
            for (const TStudyInfo& study : local) m_parts.viewer->MarkStudyLocal(study.StudyInstanceUID);
            return;
        }
        // Unticks just these studies, since others can have been ticked in the meantime.
        m_parts.list->Untick(studies);
        if (justRetrieve()) return;
        WhenStillWanted(way, local, [=, this] { Show(local, way); });
    };
    // With `wantsAll` the second callback stays empty, so that `open` is called only through the
    // first.
    const bool takesOver = m_parts.local->TakesFilesOver(), wantsAll = way.inMammography || justRetrieve();
    // When the user cancels, the viewer keeps its studies.
    if (takesOver && !m_parts.local->TakeOver(studies, open, wantsAll ? LocalStudies::Then() : open)) return;
    if (replaces) m_parts.viewer->ClearViewer();
    if (!takesOver) m_parts.local->MakeLocal(studies, open);
}

void StudyOpening::OpenFromNetwork(const TArrStudyInfo& studies, const Way& way) {
    const bool replaces = way.Replaces() && !justRetrieve();
    m_parts.local->MayFetch(studies, replaces ? LocalStudies::For::Viewer : LocalStudies::For::Keeping,
                            [=, this] { FetchAndShow(studies, way); });
}

void StudyOpening::FetchAndShow(const TArrStudyInfo& studies, const Way& way) {
    const auto open = [this, studies, way](const TArrStudyInfo& local) {
        m_parts.list->Untick(studies);
        if (!justRetrieve()) WhenStillWanted(way, local, [=, this] { Show(local, way); });
    };
    const TRetrievalOption option = info().GetLocalSettings()->RetrievalOption;
    // MayFetch can call back late, so the number is checked again: the viewer must not lose
    // studies that a newer opening has put there.
    if (option == roShowAfterRetrieval && way.Replaces() && way.number == FOpeningNumber)
        m_parts.viewer->ClearViewer();
    // This comes before the test for roShowWhileRetrieving, so that option does not apply to the
    // mammography program.
    if (way.inMammography && option != roJustRetrieve)  // the mammography program needs whole studies
        return m_parts.local->FetchAll(studies, [this, studies, open](const QStringList& problems) {
            // Problems are reported but do not stop the opening; what the database has by then is
            // opened.
            if (!problems.isEmpty())
                ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::ImagesMissing),
                                             .details = problems.join('\n'),
                                             .type = QMessageBox::Warning});
            open(m_parts.local->Rows(studies));
        });
    // Serves both "just retrieve" and "show after retrieval"; `open` tells them apart when the
    // retrieve is done.
    if (option != roShowWhileRetrieving) return m_parts.local->Retrieve(studies, open);
    const auto show = [=, this] {
        m_parts.list->Untick(studies);
        WhenStillWanted(way, studies, [=, this] { Show(studies, way); });
    };
    // Reads the rows from the database again, whereas `show` uses those of the server's list. The
    // ticks are left to `show`.
    const auto showJoined = [=, this] {
        const TArrStudyInfo local = m_parts.local->Rows(studies);
        WhenStillWanted(way, local, [=, this] { Show(local, way); });
    };
    m_parts.local->FetchBeside(studies, show, showJoined);
}

void StudyOpening::BeginOpening() {
    // For example from 4 to 5: a retrieve that was started under 4 still finishes, but
    // WhenStillWanted only logs its studies.
    ++FOpeningNumber;
    m_queue.Clear();
    m_parts.local->LeavePanel();  // nothing waits for that retrieve any more
}
