// TImport2DcmForm: the staged files become objects of a study.
#include <QComboBox>
#include <QTime>
#include <optional>

#include "core/Config.h"
#include "core/Texts.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "import/DIFrameCustom.h"
#include "import/Import2DcmForm.h"
#include "import/ImportDialogs.h"
#include "import/ScanFolder.h"
#include "import/StagedPicture.h"
#include "import/StagedPreview.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {

// Compared with the index of cbDependencies, so the order must be that of its entries.
enum Grouping { DifferentStudies, DifferentSeries, SameSeries };
constexpr char secondaryCapture[] = "1.2.840.10008.5.1.4.1.1.7";
constexpr int maxNamed = 12;  // images that the message names

// DICOM numbers have a point in every locale.
QString textOf(double number) {
    // Ten significant digits hide the rounding errors of binary numbers: 0.1 + 0.2 gives "0.3",
    // and 70.0 gives "70".
    return QString::number(number, 'g', 10);
}

QString fourDigits(int number) {
    return QString("%1").arg(number, 4, 10, QChar('0'));
}

// Entrance Dose holds whole dGy only.
Elements doseOf(const ImageValues& values) {
    // A dose in mGy is stored as it is, and one in an unknown unit becomes a comment together with
    // its unit. Whole dGy go into Entrance Dose; others are converted, so 3 dGy stays "3" while
    // 2.5 dGy becomes 250 mGy.
    if (values.Dose <= 0) return {};
    if (values.DoseEntity == "mGy") return {{Tag::EntranceDoseInmGy, textOf(values.Dose)}};
    if (values.DoseEntity != "dGy")
        return {{Tag::CommentsOnRadiationDose, textOf(values.Dose) + values.DoseEntity}};
    if (values.Dose == int(values.Dose)) return {{Tag::EntranceDose, textOf(values.Dose)}};
    return {{Tag::EntranceDoseInmGy, textOf(values.Dose * 100)}};
}

Elements elementsOf(const TImportThumb& item) {
    const ImageValues& values = item.values;
    Elements elements = doseOf(values);
    // Leaves out empty values, so that a field without text does not blank what the staged file
    // says.
    const auto add = [&elements](TTagArray tag, const QString& value) {
        if (!value.isEmpty()) elements << std::pair(tag, value);
    };
    if (item.window) {
        // DICOM allows no window narrower than 1, and a width of 0.3 would round to 0.
        add(Tag::WindowWidth, QString::number(std::max(1, qRound(item.window->width))));
        add(Tag::WindowCenter, QString::number(qRound(item.window->center)));
    }
    if (values.kvp > 0) add(Tag::KVP, textOf(values.kvp));
    if (values.mAS > 0) add(Tag::XRayTubeCurrentInmA, textOf(values.mAS));
    add(Tag::ImageComments, values.Description);
    add(Tag::BodyPartExamined, values.BodyPart);
    add(Tag::ViewPosition, values.ViewPosition);
    for (const TTagArray tag : {Tag::Laterality, Tag::ImageLaterality}) add(tag, values.Laterality);
    if (!item.staged.isFilm) add(Tag::SOPClassUID, secondaryCapture);
    // Gives the directions in which rows and columns run, as DICOM wants them. With both Left and
    // Head set this is L\F: towards the patient's left, and towards the feet.
    const QString orientation = QString(values.Left ? "L" : "R") + '\\' + (values.Head ? 'F' : 'H');
    // Goes past add() on purpose: without markers the tag is written empty, which replaces an
    // orientation from the staged file.
    elements << std::pair(Tag::PatientOrientation, item.hasMarkers ? orientation : QString());
    return elements;
}

// One of the study's stored images; invalid when it has none.
TdcmHdrObj storedImage(const QString& study) {
    const Archive& archive = Archive::Instance();
    // Series without images are passed over, and the first image found is the only one that is
    // read.
    for (const TSeriesInfo& series : archive.SeriesOf(study))
        for (const TImageInfo& image : archive.ImagesOf(study, series.SerInstUID))
            return TdcmHdrObj(image.ImgFilename);
    return TdcmHdrObj();
}

// Lines with "Image 5, Image 6", each followed by the problem that these images share.
QStringList problemsOf(const QList<ImportThumbPtr>& items) {
    // The map joins equal problems and sorts them by their text. Images are numbered by their
    // place in the given list, from 1. If 15 share a problem, the line names 12 and ends with
    // "...".
    QMap<QString, QStringList> images;
    for (int i = 0; i < items.size(); ++i)
        if (!items[i]->problem.isEmpty())
            images[items[i]->problem]
                << TNyLocalize::Localize("ImportImage", "Image") + ' ' + QString::number(i + 1);
    QStringList lines;
    for (auto problem = images.begin(); problem != images.end(); ++problem) {
        QStringList named = problem->mid(0, maxNamed);
        if (named.size() < problem->size()) named << "...";
        lines << named.join(", ") << problem.key();
    }
    return lines;
}

}  // namespace

// Makes one object for each running item, in the same order: first what all share, then what a
// stored image of the study corrects, and last the UIDs and numbers of each item. ObjectEnded()
// finds the item and its study by the object's number, so m_running, m_studyOf and the result must
// stay parallel.
QList<FinalObject> TImport2DcmForm::MakeObjects() {
    const QTime now = QTime::currentTime();
    FinalObject common;
    common.characterSet = GetInfo()->GetLocalSettings()->GetCharSetAccordingToBehavior(FOriginalCharacterSet);
    FDIFrame->TakeInto(common);
    common.elements << std::pair(
        Tag::StudyTime, FDIFrame->FStudyTime.isEmpty() ? now.toString("HHmmss") : FDIFrame->FStudyTime);
    common.ofPicture << std::pair(Tag::AcquisitionTime, now.toString("HHmmss"));

    const int grouping = FDIFrame->cbDependencies->currentIndex();
    // A study that is stored already takes all images, even if the box asks for separate studies.
    const bool isOneStudy = grouping != DifferentStudies || m_isStored;
    if (ImportStudyUID.isEmpty()) ImportStudyUID = GenerateUID(2);
    // Name, sex and time come from a stored image. The fields can lack parts of the name, and cannot leave
    // the sex open. A study has one time, whatever the time of its further series.
    if (const TdcmHdrObj stored = storedImage(isOneStudy ? ImportStudyUID : QString()); stored.IsValid())
        for (auto& [tag, text] : common.elements)
            if (tag == Tag::PatientsSex || tag == Tag::StudyTime ||
                (tag == Tag::PatientName && !stored.ReadTagValue(Tag::PatientName).isEmpty()))
                text = stored.ReadTagValue(tag);

    struct Series {
        QString uid, number;
        int images = 0;
    };
    // A series has only one kind of objects, so documents get a series of their own.
    std::optional<Series> pictures, documents;
    QList<FinalObject> objects;
    m_studyOf.clear();
    for (const ImportThumbPtr& item : m_running) {
        std::optional<Series>& series = item->staged.isDocument ? documents : pictures;
        // Each item starts a series unless all are to share one, and a new series counts its
        // images from 1 again. With SameSeries and a picture, a document and a picture, the first
        // and third become images 0001 and 0002 of one series, and the document is 0001 of
        // another. Separate studies each have a series "0001".
        if (!series || grouping != SameSeries)
            series = {GenerateUID(3), isOneStudy ? IntToStr5(++FSeriesNumber) : "0001"};
        m_studyOf << (isOneStudy ? ImportStudyUID : GenerateUID(2));
        FinalObject object = common;
        object.staged = item->staged.file;
        // The number keeps the targets of one run apart: Image0001.dcm, Image0002.dcm and so on.
        object.target = m_converter + "Image" + fourDigits(int(objects.size()) + 1) + ".dcm";
        object.elements << Elements{{Tag::StudyInstanceUID, m_studyOf.last()},
                                    {Tag::SeriesInstanceUID, series->uid},
                                    {Tag::SOPInstanceUID, GenerateUID(4)},
                                    {Tag::SeriesNumber, series->number},
                                    {Tag::InstanceNumber, fourDigits(++series->images)}};
        object.ofPicture << elementsOf(*item);
        // Only a window that differs from the first one may change colour pixels. An unchanged one
        // is still written as tags by elementsOf().
        if (item->window != item->firstWindow) object.window = item->window;
        objects << object;
    }
    return objects;
}

bool TImport2DcmForm::IsOfOnePatient() {
    QList<PatientKey> patients;
    for (const ImportThumbPtr& item : FImageList->Items())
        if (const PatientKey& patient = item->staged.patient;
            !patient.IsEmpty() &&
            std::none_of(patients.begin(), patients.end(),
                         [&](const PatientKey& known) { return !AreDifferent(known, patient); }))
            patients << patient;
    if (patients.size() < 2) return true;
    ShowMessage(this, {.text = TNyLocalize::Localize("ImportDifferentPatients",
                                                     "These are images of different patients. Please import "
                                                     "those of one patient at a time."),
                       .details = NamesOf(patients),
                       .type = QMessageBox::Warning});
    return false;
}

bool TImport2DcmForm::ConfirmNameless() {
    const QStringList missing = FDIFrame->Missing(m_hadFamilyName);
    // Images that join a stored study are not held up by missing fields.
    if (m_isStored || missing.isEmpty()) return true;
    const Message question{.text = TNyLocalize::Localize("ImportNameless",
                                                         "Missing: %s. Do you want to import the images "
                                                         "anyway?")
                                       .replace("%s", missing.join(", ")),
                           .type = QMessageBox::Warning,
                           .buttons = QMessageBox::Yes | QMessageBox::No,
                           .defaultButton = QMessageBox::No};
    return ShowMessage(this, question) == QMessageBox::Yes;
}

// Asks the user when the study that an order names is in the database already, but belongs to another
// patient.
bool TImport2DcmForm::ConfirmStudy() {
    // Where every image gets a study of its own, none is joined and there is nothing to ask.
    if (FDIFrame->cbDependencies->currentIndex() == DifferentStudies && !m_isStored) return true;
    const std::optional<TStudyInfo> study =
        ImportStudyUID.isEmpty() ? std::nullopt : Archive::Instance().Row(ImportStudyUID);
    // A study that is not in the database, or whose patient agrees with the fields, needs no
    // question.
    if (!study || !AreDifferent({study->PatientID, study->PatientName}, FDIFrame->Patient())) return true;
    const auto answer = ShowMessage(
        this, {.text = TNyLocalize::Localize("ImportOtherPatient",
                                             "The study that these images would join is of another patient: "
                                             "%s. Is this the same person?")
                           .replace("%s", NamesOf({{study->PatientID, study->PatientName}})),
               .details = study->PatientID,
               .type = QMessageBox::Warning,
               .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
               .defaultButton = QMessageBox::Cancel,
               .captions = {TNyLocalize::Localize("ImportJoin", "Add to this study"),
                            TNyLocalize::Localize("ImportNewStudy", "Make a new study")}});
    // "Yes" adds to the study and shows its data in the fields. "No" drops the link, and
    // m_isStored must go with it, or MakeObjects() would still put all images into one study. Any
    // other answer stops the import with nothing changed here.
    if (answer == QMessageBox::Yes) {
        FDIFrame->ShowStudy(*study);
        AddTo(study->StudyInstanceUID);
    } else if (answer == QMessageBox::No) {
        m_isStored = false;
        FDIFrame->SwitchStudyLevelTags(true);
        SetStudy({});
    }
    return answer == QMessageBox::Yes || answer == QMessageBox::No;
}

void TImport2DcmForm::OnImport2DCMClick() {
    // While a run exists, a second click does nothing; ImportEnded() clears the pointer.
    if (m_run || !FDIFrame->Check()) return;
    ForgetStudyOfAnother();
    // The questions come before anything is reset or created, so refusing one leaves the items and
    // the last result as they were.
    if (!IsOfOnePatient() || !ConfirmNameless() || !ConfirmStudy()) return;
    UpdatePropertiesOfCurrentImage();
    // Keeps the items of this run apart from the list in the window, since the run reports by
    // position and that position must not shift.
    m_running = FImageList->Items();
    m_stored.clear();
    m_imported = {};
    m_isCancelled = m_isNextStudy = false;
    for (const ImportThumbPtr& item : std::as_const(m_running)) item->problem.clear();

    FProgressForm = new TProgressForm(PatientText(), this);
    FProgressForm->setWindowModality(Qt::WindowModal);
    FProgressForm->SetProgress(0, int(m_running.size()));
    m_run = new ImportRun(MakeObjects(), GetInfo()->GetCustomSettings()->ImportUseStore, this);
    // The flag is for the result, the call for the run. The present object is still finished, and
    // the progress window stays until ImportEnded().
    connect(FProgressForm, &TProgressForm::Cancelled, this, [this] {
        m_isCancelled = true;
        m_run->Cancel();
    });
    connect(m_run, &ImportRun::ObjectEnded, this, &TImport2DcmForm::ObjectEnded);
    connect(m_run, &ImportRun::Ended, this, &TImport2DcmForm::ImportEnded);
    FProgressForm->show();
    UpdateTexts();
    m_run->Start();
}

// Called once for each object that was tried. A failed item only keeps its problem and its staged
// file, so it can be imported again; the staged file is deleted only after success.
void TImport2DcmForm::ObjectEnded(int number, const QString& stored, const QString& problem) {
    const ImportThumbPtr& item = m_running[number];
    FProgressForm->SetProgress(number + 1, int(m_running.size()));
    item->problem = problem;
    if (!problem.isEmpty()) return;
    m_stored << item;
    DeleteStagedFile(item->staged.file);
    ReleaseSource(item);
    const QString& study = m_studyOf[number];
    if (!m_imported.studies.contains(study)) m_imported.studies << study;
    // The server took the object, so there is no file to pass on. The study has been noted above
    // all the same.
    if (stored.isEmpty()) return;
    m_imported.files << stored;
    if (OnCreated) OnCreated(stored, study);
}

void TImport2DcmForm::ImportEnded() {
    // This slot runs within a signal of the run, which therefore must not be deleted at once.
    m_run->deleteLater();
    m_run = nullptr;
    FProgressForm->Finish();
    FProgressForm->deleteLater();
    FProgressForm = nullptr;

    TImportInfoDialog::Result result;
    result.all = int(m_running.size());
    result.stored = int(m_stored.size());
    // Stored items leave the list before the problems are gathered, so that "Image 2" in the
    // message is the second one still shown.
    RemoveItems(m_stored);
    const QList<ImportThumbPtr> left = FImageList->Items();
    result.details = problemsOf(left);
    for (const ImportThumbPtr& item : left) {
        // Adds 1 for an item with a problem. Those that a cancelled run did not reach have none
        // and are not counted as failed.
        result.failed += !item->problem.isEmpty();
        FImageList->Changed(item);
    }
    // A cancel that came too late does not count: if it arrives during the last of 5 images and
    // all 5 are stored, the import is complete.
    result.isCancelled = m_isCancelled && result.stored < result.all;
    result.canSend = result.stored > 0;
    // Further pictures are added to the study, which exists now.
    if (result.stored > 0 && m_studyOf.first() == ImportStudyUID) m_isStored = true;
    if (m_isStored) FDIFrame->SwitchStudyLevelTags(false);
    m_running.clear();

    // The next patient may be photographed while the result is shown. Whoever cancels is busy with this one.
    m_scanFolder->HoldNewFiles(!result.isCancelled);
    TImportInfoDialog dialog(result, this);
    // Points to a local object, so it is valid only while the choice is open and is cleared right
    // after it.
    m_result = &dialog;
    UpdateTexts();
    dialog.adjustSize();
    dialog.CenterInRect(GetAbsoluteClientRect());
    dialog.OnTransferPopup = [this](const QPoint& position) {
        if (OnTransferPopup) OnTransferPopup(position, m_imported);
    };
    const TImportInfoDialog::Choice choice = dialog.ShowChoice();
    m_result = nullptr;
    m_scanFolder->HoldNewFiles(false);
    if (choice == TImportInfoDialog::NextStudy) NextStudy();
    if (result.stored > 0) {  // the next patient can follow
        FDIFrame->TextsAreGiven();
        m_whose = FDIFrame->Patient();
        m_isNext = true;
        m_isNextStudy = choice == TImportInfoDialog::NextStudy;
        m_hadFamilyName = false;
    }
    // The waiting call is taken out of the member before it is handled, so it cannot be handled
    // twice. It goes before the user's choice to close the window or go on.
    if (m_call) return TakeCall(*std::exchange(m_call, {}));
    // After "Close" pictures of this patient can be left: those that were held would be stored as his.
    if (choice != TImportInfoDialog::Close) return m_scanFolder->Release();
    // If images are left, the window stays open with them after "Close".
    if (result.stored == result.all) close();
}

// Begins another study: of the same patient, until another one is typed.
void TImport2DcmForm::NextStudy() {
    // Unties the form from the finished study. With the UID empty, MakeObjects() generates a new
    // one; with the time empty, it uses the time of the import; and the next series gets number 1
    // again. The patient's own fields are not cleared here.
    m_isStored = false;
    FDIFrame->SwitchStudyLevelTags(true);
    FDIFrame->SetStudyDate(QDate::currentDate());
    FDIFrame->FStudyTime.clear();
    for (QLineEdit* edit : {FDIFrame->edAccession, FDIFrame->edReferringPhys, FDIFrame->edStudyDescription})
        edit->clear();
    ImportStudyUID.clear();
    FSeriesNumber = 0;
    FDIFrame->AskForPatient();
    UpdateTexts();
}
