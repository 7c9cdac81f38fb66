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
///     form.LoadSeries(series);               // or only these of it
///     form.SetTargetStudyForMerge(target);   // they go there
///     if (form.ShowModal() == QDialog::Accepted) Show(form.ModifiedStudies());
class TModifyDcmForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TModifyDcmForm(QWidget* AOwner = nullptr);

    void LoadStudy(const TStudyInfo& StudyInfo);
    void LoadSeries(const QList<TSeriesInfo>& SeriesInfo);
    void SetTargetStudyForMerge(const TStudyInfo& Study);
    /// Instead of ShowModal: what is stored of the study becomes that of the patient whom an archive names,
    /// while the window shows how far it is. False when it stays as it is; the user knows why.
    bool GiveTo(const TStudyInfo& row);
    /// Fills the study's values from an order of the worklist, as far as the settings take them over.
    void TakeOrder(const TStudyInfo& entry);
    /// Asked once all questions are answered, just before anything is changed. With false nothing is, and the
    /// window stays as it was filled in; whoever says so tells why. `moves`: UIDs change, or names go for
    /// good.
    std::function<bool(bool moves)> MayModify;
    /// After it was accepted: where the objects are now, and the study that they have left when some stayed.
    QStringList ModifiedStudies() const;
    /// Images are being changed: the window stays until that is done.
    bool IsWorking() const { return m_isWorking; }

    void UpdateLanguage() override;

protected:
    void showEvent(QShowEvent* event) override;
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
    bool IsStudyLevel() const { return m_series.isEmpty(); }
    bool IsMerge() const { return !FTargetStudyInstanceUID.isEmpty(); }

    TStudyInfo FStudy;
    QList<TSeriesInfo> m_series;  ///< empty: the whole study
    bool m_hasAllSeries = false;  ///< that the study had when they were loaded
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
    int m_looks = 0;                      ///< at the patients of the objects
    std::optional<OrderMemory> m_orders;  ///< once one was taken
    PatientKey m_takenFor;                ///< whose the last one is
    QString m_takenStudy, m_takenNumber;  ///< its study UID and accession number
    QString m_splitUid;                   ///< of what leaves the study, until that is done
    QStringList m_differences;            ///< of whom the study's objects speak, when of several
    QSet<QString> m_documents;            ///< files that go, since they would name the patient
    bool m_isAnonymous = false, m_keepsDocuments = false, m_splits = false, m_isWorking = false;
};
