#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QSet>
#include <functional>
#include <memory>

#include "database/StudyInfo.h"
#include "import/OrderMemory.h"
#include "import/StagingList.h"
#include "ui/NyForm.h"

class ImportRun;
class KeptFiles;
class QLabel;
class QPushButton;
class ScanFolder;
class ScannerLink;
class StagedPreview;
class StagingQueue;
class TDIFrameCustom;
class TImportInfoDialog;
class TProgressForm;
class TRawImageForm;
enum class StagingProblem;
struct FinalObject;

/// What an import has brought into the archive.
struct ImportedObjects {
    QStringList files;    ///< in the image box; empty when they went through the server
    QStringList studies;  ///< their Study Instance UIDs
};

/// Makes DICOM objects of pictures, documents and scans, and brings them into a study.
///
///   +---------------------------------------+------------------+
///   | sources | StagingList     | delete    |                  |
///   +---------------------------------------+  TDIFrameCustom  |
///   | StagedPreview                         |  whose they are  |
///   | its tools                             |                  |
///   | ImageFields: this one picture         | close | import   |
///   +---------------------------------------+------------------+
class TImport2DcmForm : public TNyForm {
    Q_OBJECT
public:
    explicit TImport2DcmForm(QWidget* AOwner = nullptr);
    ~TImport2DcmForm() override;

    /// Chooses the study that gets the pictures. Call before the window is shown; without this call the
    /// pictures make a new study. A row without study UID, as other programs hand it over, only fills the
    /// fields.
    void LoadStudyInformations(const TStudyInfo& study);
    /// Reads the study from a DICOM file, which tells more about an animal than a TStudyInfo.
    void LoadStudyInformations(const QString& filename);
    void SetOriginalCharacterSet(const QString& CharacterSet) { FOriginalCharacterSet = CharacterSet; }
    /// Opens files as if the user had chosen them; before the window is shown they wait for it.
    void OpenFiles(const QStringList& files);

    /// Takes pictures that another program sends without a patient, after asking the user. Before the window
    /// is shown they wait for it.
    void OfferFiles(const QStringList& files);
    /// Shows the patient whom another program names for the next pictures. Call only while IsFree(). He gets
    /// the pictures that have come since a complete import, unless the user says that they are another one's.
    void TakeCall(const TStudyInfo& patient);
    /// Whether the next pictures can be another patient's: nobody has typed one, and all pictures of the
    /// former one are stored.
    bool IsFree() const;

    bool HasItems() const;
    bool IsConverting() const;  ///< files are opened or changed; an import waits for it

    /// Called for each new file in the image box.
    std::function<void(const QString& file, const QString& studyUid)> OnCreated;
    std::function<void(const QPoint& position, const ImportedObjects& objects)> OnTransferPopup;
    /// Copies DICOM files into the local database as they are.
    std::function<void(const QStringList& files)> OnTakeOver;

    void done(int result) override;
    void UpdateLanguage() override;

protected:
    void InitializeVariables() override;
    void InitializeControls() override;
    void showEvent(QShowEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // The window
    void AddCommands();
    QWidget* MakeSources();
    QWidget* MakeData();
    void AddTo(const QString& studyUid);
    void SetStudy(const QString& studyUid);
    void ForgetStudyOfAnother();
    void FormShow();
    void OfferLeftFiles();
    void FormClose();
    bool FormCloseQuery();
    bool MayDelete(const QString& question, QMessageBox::Icon type);
    void UpdateTexts();
    QString PatientText() const;
    bool IsScanning() const;  ///< pages of this patient still come, also into the watched folder
    bool IsIdle() const;      ///< no picture waits to be imported, scanned or read
    bool IsUnused() const;    ///< nobody works here
    bool IsNextUnnamed() const;

    // The list
    void LoadFromFileBtnClick();
    void OfferObjects(const QStringList& files);
    void TwainBtnClick();
    void CaptureBtnClick();
    void Notice(const QString& text);  ///< shows a text about files that came without the user
    void AddThumbnail(const StagedFile& file);
    void StagingFailed(const QString& source, bool isTemporary, StagingProblem problem);
    void StagingEnded();
    void ShowItem(int row);
    void UpdatePropertiesOfCurrentImage();
    void DeleteItem(const ImportThumbPtr& item);
    bool IsLastOfSource(const ImportThumbPtr& item) const;
    void ReleaseSource(const ImportThumbPtr& item);
    void RemoveItems(const QList<ImportThumbPtr>& items);
    void DeleteAll();
    void DeleteBtnClick();

    // The import
    void WorklistImportClicked();
    void OnImport2DCMClick();
    bool IsOfOnePatient();
    bool ConfirmNameless();
    bool ConfirmStudy();
    QList<FinalObject> MakeObjects();
    void ObjectEnded(int number, const QString& stored, const QString& problem);
    void ImportEnded();
    void NextStudy();

    StagingModel* FImageList;
    StagingList* m_list;
    StagingQueue* m_queue;
    StagedPreview* m_preview;
    ScannerLink* m_scanner;
    ScanFolder* m_scanFolder;
    TDIFrameCustom* FDIFrame;
    QPushButton *Imp2DCMBtn, *CloseBtn;
    QLabel* m_notice;
    QPointer<TRawImageForm> m_raw;
    QStringList Messages;

    // This window's own folders. They are inside folders that other windows use, too.
    const QString m_spooler, m_converter;  ///< for staged files; for finished objects, scans and stills
    QString m_folder;                      ///< the folder from which files were opened last
    QStringList m_waitingFiles;            ///< files that wait until the window is shown
    QStringList m_problems;                ///< problems with the files that were opened last
    QList<std::pair<QString, bool>> m_unwritten;  ///< files to try again, and whether each is temporary
    /// Pictures from the watched folder; scans and video stills.
    std::unique_ptr<KeptFiles> m_photographs, m_scans;
    int m_reading = 0;        ///< calls of OfferObjects that still look for patients
    int m_import = 0;         ///< counts the times the window was closed
    QString m_calledFor;      ///< the patient whom a call has filled in
    QStringList m_offers;     ///< files from another program, until the user is asked
    QElapsedTimer m_offered;  ///< time since the last offer
    bool m_isAsking = false, m_takesOffers = false;
    bool m_showsNext = false;  ///< the next staged file is shown at once

    QString ImportStudyUID;      ///< the study that gets the next import; empty: a new one
    PatientKey m_whose;          ///< the patient of this study and of the filled fields; empty: all was typed
    bool m_isNext = false;       ///< his study is stored: whoever is typed next is another one
    bool m_isNextStudy = false;  ///< "Next study" was chosen, and nothing was imported since
    std::optional<TStudyInfo> m_call;  ///< a call that ends the result's window
    bool m_hadFamilyName = false;      ///< the patient who was typed over had one, or an animal an owner
    bool m_isStored = false;           ///< the study ImportStudyUID exists already
    QString FOriginalCharacterSet;
    int FSeriesNumber = 0;  ///< number of the last series; the next one gets the next number

    ImportRun* m_run = nullptr;
    TProgressForm* FProgressForm = nullptr;
    TImportInfoDialog* m_result = nullptr;  ///< while it is shown
    bool m_isCancelled = false;
    QList<ImportThumbPtr> m_running, m_stored;
    QSet<QString> m_cutSources;  ///< temporary files of which a page was deleted
    QStringList m_studyOf;       ///< study UID of each object that is being imported
    ImportedObjects m_imported;
};
