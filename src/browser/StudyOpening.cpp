#include "browser/StudyOpening.h"

#include "browser/BrowserPages.h"
#include "browser/BrowserTexts.h"
#include "browser/LocalStudies.h"
#include "browser/dialogs/Questions.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "dicom/PersonNames.h"
#include "ui/MessageDialog.h"
#include "ui/language/Texts.h"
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

void StudyOpening::ViewerButtonClick(bool append) {
    Open(append, m_mammography.IsDefaultViewer() && !append);
}

void StudyOpening::OpenWithSecViewer() {
    Open(false, !m_mammography.IsDefaultViewer());
}

void StudyOpening::Open(bool append, bool inMammography) {
    m_inMammography = inMammography;
    TViewerForm* viewer = m_parts.viewer;
    if (!viewer) return;
    if (m_parts.list->TickedCount() == 0) {
        if (viewer->isVisible()) viewer->BringToFront();  // the way back to what is open
        return;
    }
    const bool isShowing = viewer->isVisible();
    if (isShowing) viewer->CheckAddedFiles();
    if (ProfilingIsOn()) {
        const TStudyInfo first = m_parts.list->TickedStudies().first();
        TLogger::getInstance()->Log(
            LOG_BASIC, "PROFILING > Loading study: " + first.PatientName + " - " + first.StudyDescription);
    }
    ConfirmTransferSyntaxes();
    const TArrStudyInfo studies = m_parts.list->TickedStudies();
    if (studies.isEmpty()) return;
    append = append && isShowing;
    // A retrieve gives up the panel for the next opening; other work does not.
    const bool panelIsFree = m_parts.local->HasPanel() && !append;
    if (m_parts.local->TakesFilesOver() && !panelIsFree && !m_parts.local->MayBegin()) return;
    const bool replaces = isShowing && !append && !inMammography &&
                          (m_parts.pages->Page() == BrowserPage::Database || !justRetrieve());
    if (replaces && !viewer->MayLeaveStudies()) return;
    FFirstSelected = studies.first().StudyInstanceUID;
    if (!append) BeginOpening();
    switch (m_parts.pages->Page()) {
        case BrowserPage::Network:
            return OpenFromNetwork(studies, append);
        case BrowserPage::Filesystem:
            return OpenFromFolder(studies, append);
        default:
            return OpenLocal(studies, append);
    }
}

// Asks about each study that the server does not accept; "to all" ends the questions.
bool StudyOpening::ConfirmTransferSyntaxes() {
    bool noToAll = false, unticked = false;
    TMultipleConfirmationDlg question(m_parts.window);
    const auto leaveOut = [&](const TStudyInfo& study) {
        m_parts.list->TickStudy(study.StudyInstanceUID, false);
        unticked = true;
    };
    for (const TStudyInfo& study : m_parts.list->TickedStudies()) {
        if (study.IsReadable == Readable::UnknownClass) {
            auto answer = QMessageBox::No;
            if (!noToAll) {
                question.SetMessage(BrowserText(BrowserMessage::NotFullySupported, {titleOf(study)}));
                answer = QMessageBox::StandardButton(question.ShowModal());
            }
            if (answer == QMessageBox::YesToAll) return unticked;
            noToAll = noToAll || answer == QMessageBox::NoToAll || answer == QMessageBox::Cancel;
            if (answer != QMessageBox::Yes) leaveOut(study);
        } else if (study.IsReadable == Readable::UnknownSyntax) {
            ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::UnknownSyntax),
                                         .details = titleOf(study),
                                         .type = QMessageBox::Warning});
            leaveOut(study);
        }
    }
    return unticked;
}

void StudyOpening::Show(TArrStudyInfo studies, bool append) {
    if (studies.isEmpty()) return;
    if (m_inMammography) return m_mammography.Open(studies);
    SortStudies(studies, colStudyDate, !info().GetCustomSettings()->SortStudiesOldestFirst);
    m_parts.viewer->ShowStudies(studies, append);
}

void StudyOpening::OpenLocal(const TArrStudyInfo& studies, bool append) {
    m_parts.list->TickAll(false);
    Show(studies, append);
    m_parts.local->FetchBeside(studies);
}

// A late answer never replaces what has been opened meanwhile.
void StudyOpening::WhenStillWanted(int number, const TArrStudyInfo& studies, bool append,
                                   const std::function<void()>& open) {
    if (number == FOpeningNumber) {
        const auto again = [=, this] { WhenStillWanted(FOpeningNumber, studies, append, open); };
        if (!m_inMammography && m_queue.Waits({append, {}, again})) return;
        return open();
    }
    for (const TStudyInfo& study : studies)
        TLogger::getInstance()->Log(
            LOG_BASIC, "Study browser",
            "Another study was opened meanwhile. Left in the database: " + study.StudyInstanceUID);
}

void StudyOpening::OpenFromFolder(const TArrStudyInfo& studies, bool append) {
    const bool replaces = !append && !justRetrieve();
    const int number = FOpeningNumber;
    const auto isOpen = std::make_shared<bool>(false);
    const LocalStudies::Then open = [this, studies, number, append, isOpen](const TArrStudyInfo& local) {
        if (std::exchange(*isOpen, true)) {
            for (const TStudyInfo& study : local) m_parts.viewer->MarkStudyLocal(study.StudyInstanceUID);
            return;
        }
        m_parts.list->Untick(studies);
        if (justRetrieve()) return;
        WhenStillWanted(number, local, append, [=, this] { Show(local, append); });
    };
    const bool takesOver = m_parts.local->TakesFilesOver(), wantsAll = m_inMammography || justRetrieve();
    // Who cancels keeps what is shown.
    if (takesOver && !m_parts.local->TakeOver(studies, open, wantsAll ? LocalStudies::Then() : open)) return;
    if (replaces) m_parts.viewer->ClearViewer();
    if (!takesOver) m_parts.local->MakeLocal(studies, open);
}

void StudyOpening::OpenFromNetwork(const TArrStudyInfo& studies, bool append) {
    const int number = FOpeningNumber;
    const TRetrievalOption option = info().GetLocalSettings()->RetrievalOption;
    const auto open = [this, studies, number, append](const TArrStudyInfo& local) {
        m_parts.list->Untick(studies);
        if (justRetrieve()) return;
        WhenStillWanted(number, local, append, [=, this] {
            m_parts.viewer->UpdateViewerBeforeShowImagesAfterFullRetrieve(append);
            Show(local, append);
        });
    };
    if ((m_inMammography || option != roShowWhileRetrieving) && !m_parts.local->AreTheirsHere(studies))
        return;
    if (option == roShowAfterRetrieval && !append) m_parts.viewer->ClearViewer();
    if (m_inMammography && option != roJustRetrieve)  // it wants whole studies
        return m_parts.local->FetchAll(studies, [this, studies, open](const QStringList& problems) {
            if (!problems.isEmpty())
                ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::ImagesMissing),
                                             .details = problems.join('\n'),
                                             .type = QMessageBox::Warning});
            open(m_parts.local->Rows(studies));
        });
    if (option != roShowWhileRetrieving) return m_parts.local->MakeLocal(studies, open);
    // What is stored as another patient's does not come from there, and findings do not go there.
    TArrStudyInfo shown = studies, theirs;
    const CorrectionNotes notes(Archive::Instance().Box(), {});
    for (TStudyInfo& study : shown) {
        if (notes.IsOthers(study))
            study = m_parts.local->Rows({study}).value(0, study);
        else
            theirs << study;
    }
    const auto show = [=, this] {
        m_parts.list->TickAll(false);
        WhenStillWanted(number, studies, append, [=, this] { Show(shown, append); });
        if (theirs.size() < studies.size())
            m_parts.local->AreTheirsHere(studies);  // says that others are seen
    };
    const auto showJoined = [=, this] {
        const TArrStudyInfo local = m_parts.local->Rows(studies);
        WhenStillWanted(number, local, append, [=, this] { Show(local, append); });
    };
    m_parts.local->FetchBeside(theirs, show, showJoined);
}

void StudyOpening::BeginOpening() {
    ++FOpeningNumber;
    m_queue.Clear();
    m_parts.local->LeavePanel();  // nothing waits for that retrieve any more
}
