#pragma once

#include "database/StudyInfo.h"
#include "import/ModificationRun.h"
#include "import/OrderMemory.h"
#include "ui/NyForm.h"

class AttributeModel;
class AttributeTable;
class QCheckBox;
class QLabel;
class QProgressBar;
class QPushButton;

/// Corrects the attributes of a study in the local database or of some of its series, makes it anonymous,
/// makes a study of its own out of series, or moves them into another study.
///
///     TModifyDcmForm form(this);
///     form.LoadStudy(study);                 // the whole study
///     form.LoadSeries(series);               // or only these series of it; the only one is the study
///     form.SetTargetStudyForMerge(target);   // moves them into this study
///     if (form.ShowModal() == QDialog::Accepted) Show(form.ModifiedStudies());
class TModifyDcmForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TModifyDcmForm(QWidget* AOwner = nullptr);

    void LoadStudy(const TStudyInfo& StudyInfo);
    void LoadSeries(const QList<TSeriesInfo>& SeriesInfo);
    void SetTargetStudyForMerge(const TStudyInfo& Study);
    /// Gives a stored study the patient of `row`, while the window shows the progress. Call it in place of
    /// ShowModal. A row of an archive changes all objects of the study. A row of the local database changes
    /// only the reports and other objects that were made here, since the device may correct its images again.
    /// False when nothing was changed; the user has been told why.
    bool GiveTo(const TStudyInfo& row);
    /// Fills the study's values from an order of the worklist, as far as the settings take them over.
    void TakeOrder(const TStudyInfo& entry);
    /// Called when all questions are answered, just before anything is changed. When it returns false,
    /// nothing is changed and the window stays open; the function itself tells the user why. `moves`: UIDs
    /// change, or names are removed for good.
    std::function<bool(bool moves)> MayModify;
    /// After "Accept", the UIDs of the study that has the objects now and of the former one, unless that is
    /// empty.
    QStringList ModifiedStudies() const;
    /// Whether images are being changed. The window cannot be closed before that is done.
    bool IsWorking() const { return m_isWorking; }

    void UpdateLanguage() override;

protected:
    void showEvent(QShowEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void done(int result) override;

private:
    void Arrange();
    void ShowConversion();
    void btnWorkListClick();
    void ForgetOrderOfAnother();
    PatientKey Patient() const;
    void btnAnonymizeClick();
    void btnSplitClick();
    void TakeSplitBack();
    void btnAcceptClick();
    bool DatesAreValid();
    bool FillMandatoryValues();
    bool ConfirmNewStudy(bool isOtherPatient);
    bool ChooseDocuments();
    void LookForDifferences();
    void ShowNote();
    ModificationOrder MakeOrder() const;
    void Run(const ModificationOrder& order);
    void RunEnded(ModificationRun::Outcome outcome, const QString& text);
    void ShowWork(bool works);
    bool IsStudyLevel() const {
        return m_series.isEmpty() || (m_series.size() == 1 && m_hasAllSeries && !IsMerge());
    }
    bool IsMerge() const { return !FTargetStudyInstanceUID.isEmpty(); }

    TStudyInfo FStudy;
    QList<TSeriesInfo> m_series;  ///< empty: the whole study
    bool m_hasAllSeries = false;  ///< m_series had all series of the study when they were loaded
    QString FTargetStudyInstanceUID, FOriginalCharSet, FTargetCharSet;
    AttributeModel *m_studyValues, *m_seriesValues;
    AttributeTable *ModifyGridStudy, *ModifyGridSeries;
    QPushButton *btnWorkList, *btnAnonymize, *btnSplit, *btnAccept, *btnCancel;
    QLabel *lblSeriesNotification, *lblSeriesList, *m_target, *m_note, *m_conversion, *m_step, *m_count;
    QCheckBox* chkConversion;
    QProgressBar* pbModify;
    QWidget *m_lastLine, *m_progress;
    ModificationRun* m_run;
    ModificationOrder m_order;
    int m_looks = 0;                      ///< counts the searches for other patients
    std::optional<OrderMemory> m_orders;  ///< exists once an order was taken
    PatientKey m_takenFor;                ///< the patient of the last order
    QString m_takenStudy, m_takenNumber;  ///< study UID and accession number of the last order
    QString m_splitUid;                   ///< new study UID for series that are to leave the study
    QStringList m_patients;               ///< the patients in the objects; empty until these are read
    QSet<QString> m_documents;            ///< files to delete, since they can name the patient
    bool m_isAnonymous = false, m_keepsDocuments = false, m_splits = false, m_isWorking = false;
};
