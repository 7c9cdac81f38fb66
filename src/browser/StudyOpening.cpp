#include "browser/StudyOpening.h"

#include <algorithm>

#include "browser/BrowserPages.h"
#include "browser/BrowserTexts.h"
#include "browser/ProgressPanel.h"
#include "browser/ServerWatch.h"
#include "browser/dialogs/Questions.h"
#include "browser/studies/MissingImages.h"
#include "browser/studies/StudySearch.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "database/PresentationStateFiles.h"
#include "dicom/PersonNames.h"
#include "network/RetrieveJob.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ViewerForm.h"

namespace {

const TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

bool justRetrieve() {
    return info().GetLocalSettings()->RetrievalOption == roJustRetrieve;
}

// With the first image of each series and the presentation states a study can be laid out: they are taken
// first. Returns their number.
int putAhead(const TArrStudyInfo& studies, QStringList& files) {
    QSet<QString> ahead;
    const auto isBefore = [](const TImageInfo& a, const TImageInfo& b) {
        return a.ImageNumber.toInt() < b.ImageNumber.toInt();
    };
    for (const TStudyInfo& study : studies)
        for (const TSeriesInfo& series : study.Series) {
            if (!series.Images.isEmpty())
                ahead << std::min_element(series.Images.begin(), series.Images.end(), isBefore)->ImgFilename;
            for (const TImageInfo& image : series.Images)
                if (image.SopClassUID == PresentationStateFiles::sopClass) ahead << image.ImgFilename;
        }
    const auto isAhead = [&ahead](const QString& file) { return ahead.contains(file); };
    return int(std::stable_partition(files.begin(), files.end(), isAhead) - files.begin());
}

QString titleOf(const TStudyInfo& study) {
    return ShownName(study.PatientName) + ": " + ShownText(study.StudyDescription);
}

// How many images each series has when all of these files have come.
QMap<QString, int> imagesAfter(const TStudyInfo& study) {
    QMap<QString, int> images;
    for (const TSeriesInfo& series : study.Series) {
        if (study.Checked == TriStateCheck::Mix && !series.Checked) continue;
        QSet<QString> uids;
        for (const TImageInfo& image : series.Images)
            if (image.SopClassUID != PresentationStateFiles::sopClass) uids << image.SopInstUID;
        for (const TImageInfo& image :
             Archive::Instance().ImagesOf(study.StudyInstanceUID, series.SerInstUID))
            uids << image.SopInstUID;
        if (!uids.isEmpty()) images[series.SerInstUID] = int(uids.size());
    }
    return images;
}

}  // namespace

StudyOpening::StudyOpening(const BrowserParts& parts, QObject* parent)
    : QObject(parent), m_parts(parts), m_queue(parts) {
    connect(&m_takeOver, &FileTakeOver::Progress, m_parts.progress, &ProgressPanel::SetProgress);
}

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
    const bool panelIsFree = m_panelJob != 0 && !append;
    if (TakesFilesOver() && !panelIsFree && !MayBegin()) return;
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
    const TArrStudyInfo rest = BrokenOff(studies);
    if (rest.isEmpty()) return;
    m_parts.server->Ensure([this, rest](bool running) {
        if (running) AddRetrieveJob(rest, {}, false);
    });
}

// Local studies whose retrieve has not brought all, as rows of the archives that have the rest.
TArrStudyInfo StudyOpening::BrokenOff(const TArrStudyInfo& studies) {
    TArrStudyInfo rows;
    for (const TStudyInfo& study : studies) {
        std::optional<TStudyInfo> row = StudySearch::RowOfArchive(study);
        if (!row || m_fetchedAgain.contains(study.StudyInstanceUID)) continue;
        m_fetchedAgain.insert(study.StudyInstanceUID);
        rows.append(*std::move(row));
    }
    return rows;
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
    if (!append && !justRetrieve()) m_parts.viewer->ClearViewer();
    const int number = FOpeningNumber;
    const auto isOpen = std::make_shared<bool>(false);
    const Then open = [this, studies, number, append, isOpen](const TArrStudyInfo& local) {
        if (std::exchange(*isOpen, true)) {
            for (const TStudyInfo& study : local) m_parts.viewer->MarkStudyLocal(study.StudyInstanceUID);
            return;
        }
        Untick(studies);
        if (justRetrieve()) return;
        WhenStillWanted(number, local, append, [=, this] { Show(local, append); });
    };
    if (!TakesFilesOver()) return MakeLocal(studies, open);
    const bool wantsAll = m_inMammography || justRetrieve();
    TakeOver(studies, open, wantsAll ? Then() : open);
}

void StudyOpening::OpenFromNetwork(const TArrStudyInfo& studies, bool append) {
    const int number = FOpeningNumber;
    const TRetrievalOption chosen = info().GetLocalSettings()->RetrievalOption;
    const bool complete = m_inMammography && chosen == roShowWhileRetrieving;  // it wants whole studies
    const TRetrievalOption option = complete ? roShowAfterRetrieval : chosen;
    if (option == roShowWhileRetrieving) {
        m_parts.server->Ensure([this, studies, number, append](bool running) {
            const TArrStudyInfo missing = Missing(studies);
            if (!running && !missing.isEmpty()) return Retrieve(studies, {});  // says why
            m_parts.list->TickAll(false);
            if (!missing.isEmpty()) AddRetrieveJob(missing, {}, false);
            WhenStillWanted(number, studies, append, [=, this] { Show(studies, append); });
        });
        return;
    }
    if (option == roShowAfterRetrieval && !append) m_parts.viewer->ClearViewer();
    MakeLocal(studies, [this, studies, number, append, option](const TArrStudyInfo& local) {
        Untick(studies);
        if (option == roJustRetrieve) return;
        WhenStillWanted(number, local, append, [=, this] {
            m_parts.viewer->UpdateViewerBeforeShowImagesAfterFullRetrieve(append);
            Show(local, append);
        });
    });
}

// The user may have ticked others meanwhile.
void StudyOpening::Untick(const TArrStudyInfo& studies) {
    for (const TStudyInfo& study : studies) m_parts.list->TickStudy(study.StudyInstanceUID, false);
}

void StudyOpening::RetrieveEnded(const TDCMNetThrdClass& job) {
    if (const auto next = m_afterRetrieve.take(job.Id())) next(job.AbortAssociation());
}

// --------------------------------------------------------------------------------- into the local database

bool StudyOpening::TakesFilesOver() const {
    return m_parts.pages->Page() == BrowserPage::Filesystem &&
           info().GetServerSettings()->DatabaseDir != "direct";
}

void StudyOpening::MakeLocal(const TArrStudyInfo& studies, Then then) {
    if (m_parts.pages->Page() == BrowserPage::Network) return Retrieve(studies, then);
    if (TakesFilesOver()) return TakeOver(studies, then, {});
    // Whoever hands them on needs all, however often the archive has failed before.
    for (const TStudyInfo& study : studies) m_fetchedAgain.remove(study.StudyInstanceUID);
    const TArrStudyInfo rest = BrokenOff(studies);
    if (rest.isEmpty()) return then(studies);
    Retrieve(rest, [studies, then](const TArrStudyInfo&) { then(studies); });
}

// As the database knows them; of partly ticked ones the same series.
TArrStudyInfo StudyOpening::LocalRows(const TArrStudyInfo& studies) const {
    TArrStudyInfo rows;
    for (const TStudyInfo& study : studies) {
        std::optional<TStudyInfo> row = Archive::Instance().Row(study.StudyInstanceUID);
        if (!row) continue;
        row->Checked = study.Checked;
        if (study.Checked == TriStateCheck::Mix) row->Series = study.Series;
        rows.append(*std::move(row));
    }
    return rows;
}

void StudyOpening::BeginOpening() {
    ++FOpeningNumber;
    m_queue.Clear();
    ReleasePanel(m_panelJob);  // that retrieve goes on behind the work; nothing waits for it any more
}

void StudyOpening::ReleasePanel(int job) {
    if (job == 0 || job != m_panelJob) return;
    m_panelJob = 0;
    m_parts.progress->End();
}

bool StudyOpening::MayBegin() const {
    if (!m_parts.progress->IsActive()) return true;
    ShowMessage(m_parts.window,
                {.text = BrowserText(BrowserMessage::JobMustNotStop), .type = QMessageBox::Information});
    return false;
}

void StudyOpening::TakeOver(const TArrStudyInfo& studies, const Then& then, const Then& withFirstImages) {
    if (!MayBegin()) return;
    QStringList files;
    TStudyInfoHelper::GetCheckedFilenames(studies, files);
    if (files.isEmpty()) {
        QStringList titles;
        for (const TStudyInfo& study : studies) titles << titleOf(study);
        ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::NoDicomFiles),
                                     .details = titles.join('\n'),
                                     .type = QMessageBox::Warning});
        return;
    }
    FileTakeOver::Ahead ahead{putAhead(studies, files), {}};
    if (withFirstImages)
        ahead.then = [this, studies, withFirstImages] {
            const TArrStudyInfo local = LocalRows(studies);
            if (local.size() == studies.size()) withFirstImages(local);
        };
    for (const TStudyInfo& study : studies)
        Archive::Instance().Parts()->Begin(study.StudyInstanceUID, {}, {}, imagesAfter(study));
    m_parts.progress->Begin(BrowserText(BrowserWord::Loading), [this] { m_takeOver.Cancel(); });
    const auto ended = [this, studies, then](const FileTakeOver::Result& result) {
        m_parts.progress->End();
        const QStringList& failed = result.failed;
        TakenOver(studies, result.cancelled || !failed.isEmpty());
        if (result.cancelled) {
            if (const QStringList parts = MissingImages::describe(studies); !parts.isEmpty())
                ShowMessage(m_parts.window,
                            {.text = TNyLocalize::Localize("TakenOverInPart", "Not all images are here:"),
                             .details = parts.join('\n'),
                             .type = QMessageBox::Information});
            return;
        }
        if (!result.cutOff.isEmpty())
            ShowMessage(
                m_parts.window,
                {.text = FillPlaceholders(
                     TNyLocalize::Localize("FilesCutOff",
                                           "%d files are damaged: only a part of their images is here."),
                     {QString::number(result.cutOff.size())}),
                 .details = result.cutOff.mid(0, 10).join('\n') + (result.cutOff.size() > 10 ? "\n..." : ""),
                 .type = QMessageBox::Warning});
        if (!failed.isEmpty()) {
            const QString more = failed.size() > 10 ? "\n..." : "";
            ShowMessage(m_parts.window,
                        {.text = TNyLocalize::Localize(
                             "FilesNotTakenOver", "Some files could not be taken over into the database."),
                         .details = (result.problem.isEmpty() ? QString() : result.problem + "\n\n") +
                                    failed.mid(0, 10).join('\n') + more,
                         .type = QMessageBox::Warning});
        }
        then(LocalRows(studies));
    };
    m_takeOver.Start(files, ended, ahead);
}

void StudyOpening::TakenOver(const TArrStudyInfo& studies, bool inPart) {
    for (const TStudyInfo& study : studies) {
        const QString uid = study.StudyInstanceUID;
        const auto parts = Archive::Instance().Parts();
        inPart ? parts->Settle(uid) : parts->End(uid, {});
        for (const TImageInfo& image : study.Damaged) {
            const ImageBox box = Archive::Instance().Box();
            parts->AddCutOff(uid, image.SopInstUID.isEmpty()
                                      ? image.ImgFilename
                                      : box.imageFile(uid, image.SerInstUID, image.SopInstUID));
        }
        emit Archive::Instance().Notices().changed(uid);
    }
}

// A local study need not hold the series that are ticked, nor all that the archive has.
TArrStudyInfo StudyOpening::Missing(const TArrStudyInfo& studies) const {
    TArrStudyInfo missing = studies;
    if (!info().GetCustomSettings()->AlwaysReload)
        missing.removeIf([](const TStudyInfo& study) {
            return study.Local && !study.Partial && study.Checked != TriStateCheck::Mix;
        });
    for (TStudyInfo& study : missing) study.Local = study.Local && !study.Partial;
    return missing;
}

void StudyOpening::Retrieve(const TArrStudyInfo& studies, const Then& then) {
    const TArrStudyInfo missing = Missing(studies);
    if (missing.isEmpty()) return then(LocalRows(studies));
    m_parts.server->Ensure([this, studies, missing, then](bool running) {
        if (!running) {
            ShowMessage(m_parts.window, {.text = BrowserText(BrowserMessage::ServerNotRunning),
                                         .details = m_parts.server->Text(),
                                         .type = QMessageBox::Warning});
            return;
        }
        const auto ended = [this, studies, then](bool aborted) {
            if (!aborted) then(LocalRows(studies));
        };
        AddRetrieveJob(missing, ended, !justRetrieve());
        if (justRetrieve()) Untick(studies);
    });
}

void StudyOpening::AddRetrieveJob(const TArrStudyInfo& missing, const std::function<void(bool)>& ended,
                                  bool showPanel) {
    const TDcmNetThreadHandler::Job job = MakeRetrieveJob(missing);
    showPanel = showPanel && !m_parts.progress->IsActive();
    TDcmNetThreadHandler::Instance().Add(job);
    const int id = job->Id();
    m_afterRetrieve.insert(id, [this, ended, id](bool aborted) {
        ReleasePanel(id);
        if (ended) ended(aborted);
    });
    if (!showPanel) return;
    m_panelJob = id;
    job->OnMove = [this, id](int position, int maximum) {
        if (id == m_panelJob) m_parts.progress->SetShare(position, maximum);
    };
    const TStudyInfo& first = missing.first();
    const QString text = TNyLocalize::Localize("Retrieving", "Retrieving %s");
    m_parts.progress->Begin(QString(text).replace("%s", titleOf(first)),
                            [id] { TDcmNetThreadHandler::Instance().Abort(id); });
    m_parts.progress->AllowClosing();
}
