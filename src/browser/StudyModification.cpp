#include "browser/StudyModification.h"

#include <memory>
#include <vector>

#include "browser/BrowserTexts.h"
#include "browser/LocalStudies.h"
#include "browser/StudyBrowserForm.h"
#include "browser/TransferMenu.h"
#include "browser/studies/StudyTable.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "dicom/DicomDates.h"
#include "import/ModifyDcmForm.h"
#include "picture/PatientMix.h"
#include "picture/StudyCaption.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ViewerForm.h"

namespace {

// The ticked series, with what the database knows of them; none when the whole study is ticked.
QList<TSeriesInfo> tickedSeries(const TStudyInfo& study) {
    QStringList ticked;
    for (const TSeriesInfo& series : study.Series)
        if (series.Checked) ticked << series.SerInstUID;
    QList<TSeriesInfo> found;
    for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study.StudyInstanceUID))
        if (study.Checked == TriStateCheck::Mix && ticked.contains(series.SerInstUID)) found << series;
    return found;
}

}  // namespace

// Whether nobody uses the studies; else the user is told who does. `moves`: images move or become anonymous,
// so that devices must not be sending them either.
bool StudyModification::IsFree(const TArrStudyInfo& studies, QWidget* window, bool moves,
                               const QString& ownUse) const {
    const Archive& archive = Archive::Instance();
    QStringList inUse;
    for (const TStudyInfo& study : studies)
        if (QStringList uses = moves ? archive.DeletionWaitsFor(study.StudyInstanceUID)
                                     : archive.UsesOf(study.StudyInstanceUID);
            uses.removeAll(ownUse), !uses.isEmpty())
            inUse << GetStudyTabCaption(study) + " (" + UsesText(uses) + ')';
    if (!inUse.isEmpty())
        ShowMessage(window, {.text = BrowserText(BrowserMessage::InUse), .details = inUse.join('\n')});
    return inUse.isEmpty();
}

// Asks about findings that are not stored yet: new UIDs would separate them from their series, and texts can
// name the former patient.
bool StudyModification::HasFindingsSettled(const TArrStudyInfo& studies) const {
    QStringList uids;
    for (const TStudyInfo& study : studies) uids << study.StudyInstanceUID;
    TViewerForm* viewer = m_browser->Parts().viewer;
    return !viewer || viewer->MayChange(uids);
}

void StudyModification::Modify() {
    const BrowserParts& parts = m_browser->Parts();
    const TArrStudyInfo studies = parts.list->TickedStudies();
    if (studies.size() != 1 || !IsFree(studies, m_browser)) return;
    const StudyTableModel::Place place = parts.list->PlaceOf(parts.table->currentIndex());
    const bool isSeriesChosen =
        place.series >= 0 && place.study->StudyInstanceUID == studies.first().StudyInstanceUID;
    parts.local->MakeWhole(studies, [this, studies, isSeriesChosen](const TArrStudyInfo&) {
        if (!IsFree(studies, m_browser) || !HasFindingsSettled(studies)) return;
        TModifyDcmForm form(m_browser);
        form.LoadStudy(studies.first());
        QList<TSeriesInfo> series = tickedSeries(studies.first());
        // The tick of an only series is that of its study.
        if (const auto all = Archive::Instance().SeriesOf(studies.first().StudyInstanceUID);
            isSeriesChosen && all.size() == 1)
            series = all;
        if (!series.isEmpty()) form.LoadSeries(series);
        Show(form, studies);
    });
}

void StudyModification::Merge() {
    const TArrStudyInfo studies = m_browser->Parts().list->TickedStudies();
    if (studies.size() != 2 || !IsFree(studies, m_browser, true)) return;
    m_browser->Parts().local->MakeWhole(studies, [this, studies](const TArrStudyInfo&) {
        if (IsFree(studies, m_browser) && HasFindingsSettled(studies)) AskAndMerge(studies);
    });
}

void StudyModification::AskAndMerge(const TArrStudyInfo& studies) {
    // Time and number of images tell the halves of a divided study apart.
    const auto details = [](const TStudyInfo& study) {
        const int images = Archive::Instance().NumberOfFiles(study.StudyInstanceUID);
        QStringList parts{
            GetStudyTabCaption(study), FormatDicomTime(study.StudyTime, "HH:mm"),
            FillPlaceholders(TNyLocalize::Localize("MergeImages", "images: %d"), {QString::number(images)})};
        parts.removeAll(QString());
        return parts.join(", ");
    };
    QStringList lines{"1: " + details(studies[0]), "2: " + details(studies[1])};
    const bool isSure = IsSamePatient(studies[0], studies[1]);
    if (!isSure)
        lines << TNyLocalize::Localize("MergePatients",
                                       "Perhaps they are different patients! The images that move get the "
                                       "other study's name, ID and date of birth.");
    const auto answer = ShowMessage(
        m_browser, {.text = TNyLocalize::Localize("MergeInto", "Which study do the images move into?"),
                    .details = lines.join('\n'),
                    .type = isSure ? QMessageBox::Question : QMessageBox::Warning,
                    .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                    .defaultButton = QMessageBox::Cancel,
                    .captions = {BrowserText(BrowserMessage::MoveInto, {"1", "2"}),
                                 BrowserText(BrowserMessage::MoveInto, {"2", "1"})}});
    if (answer != QMessageBox::Yes && answer != QMessageBox::No) return;
    const TStudyInfo &target = studies[answer == QMessageBox::Yes ? 1 : 0],
                     &source = studies[answer == QMessageBox::Yes ? 0 : 1];
    TModifyDcmForm form(m_browser);
    form.LoadStudy(source);
    const QList<TSeriesInfo> series = tickedSeries(source);
    form.LoadSeries(series.isEmpty() ? Archive::Instance().SeriesOf(source.StudyInstanceUID) : series);
    form.SetTargetStudyForMerge(target);
    Show(form, studies);
}

bool StudyModification::RenameStored(const TArrStudyInfo& rows, bool clearsViewer) {
    QWidget* front = m_browser->TopmostWindow();
    // Reports and findings of a study can be renamed while it is shown, as the device does with its images.
    const bool isOfArchive = !rows.first().ServerIP.isEmpty();
    if (!IsFree(rows, front, false, clearsViewer || !isOfArchive ? "shown" : "")) return false;
    if (isOfArchive && !HasFindingsSettled(rows)) return false;
    if (TViewerForm* viewer = m_browser->Parts().viewer; viewer && clearsViewer) viewer->ClearViewer();
    return std::all_of(rows.begin(), rows.end(), [this, front](const TStudyInfo& row) {
        TModifyDcmForm form(front);
        m_form = &form;
        return form.GiveTo(row);
    });
}

// Shows the window, and marks the studies as in use meanwhile, since another correction would be overwritten.
// Another program can still open one of them, so MayModify checks again.
void StudyModification::Show(TModifyDcmForm& form, const TArrStudyInfo& studies) {
    const QString use = "modified";
    std::vector<std::shared_ptr<void>> uses;
    for (const TStudyInfo& study : studies)
        uses.push_back(Archive::Instance().Use(study.StudyInstanceUID, use));
    m_form = &form;
    form.MayModify = [&](bool moves) { return IsFree(studies, &form, moves, use); };
    form.CenterInRect(m_browser->GetAbsoluteClientRect());
    if (form.ShowModal() == QDialog::Accepted) ShowResult(form.ModifiedStudies());
}

bool StudyModification::IsWorking() const {
    return m_form && m_form->IsWorking();
}

// Lists the corrected studies, even those that the search no longer finds. Ticks only the study that has the
// images now, since the one that they have left can be another patient's.
void StudyModification::ShowResult(const QStringList& studies) {
    m_browser->RefreshDatabaseView();
    StudyTableModel* list = m_browser->Parts().list;
    TArrStudyInfo rows;
    for (const QString& study : studies)
        if (const std::optional<TStudyInfo> row = Archive::Instance().Row(study)) {
            rows << *row;
            list->PutStudy(*row);
        }
    m_browser->Parts().table->ChooseOnly(list->IndexOf(studies.value(0)));
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const QString node = info->GetCustomSettings()->ModifyDicomSendDestination;
    if (!node.isEmpty() && info->GetDicomSettings()->NodeCanReceive(node))
        TransferMenu::SendStudies(rows, node, false);
}
