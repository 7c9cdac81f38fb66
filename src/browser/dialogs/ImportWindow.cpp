/*
 * Runs one import window for each study browser. The public functions and a drop on the import
 * button get it from importForm(), which builds it on first need and connects its callbacks, then
 * hand it files, a study or a patient. Results return through the callbacks: created files are
 * noted with the viewer, files to take over are read in the background and passed to the local
 * study list, and a chosen node is sent the objects. Since the window may already be open, the
 * public functions check isVisible() before they call ShowModal().
 */
#include "browser/dialogs/ImportWindow.h"

#include <QDropEvent>
#include <QMimeData>
#include <QTimer>
#include <QToolButton>

#include "browser/LocalStudies.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/TransferMenu.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Background.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/ReadStudies.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"
#include "import/Import2DcmForm.h"
#include "network/SendFiles.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "viewer/CreatedObjects.h"
#include "viewer/ViewerForm.h"

namespace {

// Sends imported objects: their files or, when they went through the server, their studies.
void send(TViewerForm* viewer, const ImportedObjects& objects, const QString& node) {
    // Files take precedence: when there are any, the list of studies is not looked at.
    if (!objects.files.isEmpty()) {
        // The viewer forgets the created files only after SendFiles() has returned true, so a send
        // that was not carried out leaves them noted.
        if (SendFiles(objects.files, node) && viewer) viewer->Parts().created.Remove(objects.files);
        return;
    }
    TArrStudyInfo studies;
    // A study without a row in the archive is left out without a message.
    for (const QString& uid : objects.studies)
        if (const auto row = Archive::Instance().Row(uid)) studies << *row;
    TransferMenu::SendStudies(studies, node, false);
}

// Takes files over into the local database, as the study list does with those of a folder.
void takeOver(TStudyBrowserForm& browser, TImport2DcmForm* form, const QStringList& files) {
    if (!form->HasItems()) form->close();  // the study list shows the progress
    // Called after the take-over, when the import window may be closed, so the parent of the
    // message is chosen at that moment and not now.
    const auto tell = [&browser, form](const TArrStudyInfo& studies) {
        QWidget* window = form->isVisible() ? static_cast<QWidget*>(form) : &browser;
        if (!studies.isEmpty())
            ShowMessage(window, {.text = TNyLocalize::Localize("ImagesTakenOver",
                                                               "The images are in the local database now.")});
    };
    // The reading gets its own copy of the file list and touches no window; the study list is used
    // only in the second function.
    RunInBackground(
        &browser, [files] { return ReadStudies(files, false); },
        [&browser, tell](const auto& read) {
            TArrStudyInfo studies = read.ValueOr();
            for (TStudyInfo& study : studies) {
                study.Checked = TriStateCheck::Checked;
                study.CheckSeriesLevel();
            }
            browser.Parts().local->TakeOver(studies, tell);
        });
}

TImport2DcmForm* importForm(TStudyBrowserForm& browser) {
    // The window is a child of the browser, so later calls find it here and the callbacks are
    // connected only once.
    if (auto* form = browser.findChild<TImport2DcmForm*>()) return form;
    auto* form = new TImport2DcmForm(&browser);
    form->OnCreated = [&browser](const QString& file, const QString& study) {
        // The viewer is looked up anew for each created file; without one, nothing is noted.
        if (TViewerForm* viewer = browser.Parts().viewer) viewer->Parts().created.Add(file, study);
    };
    form->OnTakeOver = [&browser, form](const QStringList& files) { takeOver(browser, form, files); };
    auto* nodes = new TransferMenu(browser.Parts(), form);
    form->OnTransferPopup = [nodes, viewer = browser.Parts().viewer](const QPoint& position,
                                                                     const ImportedObjects& objects) {
        // The node is chosen later, so the inner function holds copies of the viewer pointer and
        // the objects instead of references to this call.
        nodes->ShowFor(position, [viewer, objects](const QString& node) { send(viewer, objects, node); });
    };
    return form;
}

void importInto(TStudyBrowserForm& browser, const QString& studyUid) {
    const std::optional<TStudyInfo> study = Archive::Instance().Row(studyUid);
    // A dropped study that has no row any more opens the ordinary import without files.
    if (!study) return ShowImport(browser);
    // Nothing reads this variable, but the object must live until the function returns, and so
    // past ShowModal().
    const auto use = Archive::Instance().Use(studyUid, "modified");
    TImport2DcmForm* form = importForm(browser);
    // value(0) yields an empty entry for a study without series or images, so the file name is
    // then empty instead of the access running out of range.
    const QString series = Archive::Instance().SeriesOf(studyUid).value(0).SerInstUID;
    const QString file = Archive::Instance().ImagesOf(studyUid, series).value(0).ImgFilename;
    form->SetOriginalCharacterSet(TdcmHdrObj(file).ReadTagValue(Tag::SpecificCharacterSet));
    // The veterinary version fills the window from the first image; a study without one falls back
    // to its archive row.
    if (TConfig::GetInstance()->GetInfo()->IsVetVersion() && !file.isEmpty())
        form->LoadStudyInformations(file);
    else
        form->LoadStudyInformations(*study);
    form->ShowModal();
}

// Opens the import for a study that is dragged from the list onto the button.
class StudyDrop : public QObject {
public:
    // The button is the parent and deletes this filter with itself, so nobody needs to keep a
    // pointer to it.
    StudyDrop(TStudyBrowserForm& browser, QWidget* button) : QObject(button), m_browser(browser) {
        button->setAcceptDrops(true);
        button->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        const bool isDrag = event->type() == QEvent::DragEnter || event->type() == QEvent::DragMove;
        if (!isDrag && event->type() != QEvent::Drop) return false;
        // The cast fits all three kinds of event, because Qt derives the drag enter and drag move
        // events from QDropEvent.
        auto* drop = static_cast<QDropEvent*>(event);
        const QByteArray uid = drop->mimeData()->data(StudyTableModel::StudyMimeType);
        if (uid.isEmpty()) return false;
        // Enter and move must be accepted too, or Qt would not deliver the drop.
        drop->acceptProposedAction();
        if (!isDrag)  // the drag must end before a window opens
            QTimer::singleShot(0, &m_browser,
                               [&browser = m_browser, uid] { importInto(browser, QString::fromUtf8(uid)); });
        return true;
    }

private:
    TStudyBrowserForm& m_browser;
};

}  // namespace

void ProvideImport(TStudyBrowserForm& browser) {
    browser.Actions()->Provide("btnImport", [&browser] { ShowImport(browser); });
    for (auto* button : browser.ToolBar()->findChildren<QToolButton*>("btnImport"))
        new StudyDrop(browser, button);
}

void ShowImport(TStudyBrowserForm& browser, const QStringList& files) {
    TImport2DcmForm* form = importForm(browser);
    form->OpenFiles(files);
    if (!form->isVisible()) form->ShowModal();
}

void OfferToImport(TStudyBrowserForm& browser, const QStringList& files) {
    TImport2DcmForm* form = importForm(browser);
    // Read once, so that the window is either brought to the front before the files are offered or
    // shown after it, not both.
    const bool isOpen = form->isVisible();
    if (isOpen) {
        form->raise();
        form->activateWindow();
    }
    form->OfferFiles(files);
    if (!isOpen) form->ShowModal();
}

void ShowImportFor(TStudyBrowserForm& browser, const TStudyInfo& study) {
    TImport2DcmForm* form = importForm(browser);
    if (form->isVisible()) {
        form->raise();
        form->activateWindow();
        // The window is still working for the former patient.
        if (!form->IsFree()) {
            ShowMessage(form, {.text = TNyLocalize::Localize(
                                           "ImportNotFinished",
                                           "Another program asks for images of %s. Please finish this "
                                           "import first.")
                                           .replace("%s", PNToDisplayName(study.PatientName)),
                               .type = QMessageBox::Warning});
            return;
        }
    }
    // Reached with a hidden window or a free one. A call refused above is not stored; the other
    // program has to ask again.
    form->TakeCall(study);
    if (!form->isVisible()) form->ShowModal();
}
