#pragma once

#include <QWidget>

#include "core/DicomSettings.h"
#include "core/IniFile.h"
#include "database/StudyInfo.h"
#include "import/ImportRun.h"

class ImageFields;
class QComboBox;
class QDateEdit;
class QLabel;
class QLineEdit;
class QPushButton;
class QVBoxLayout;
class TDateField;
class TdcmHdrObj;

/// Says whose the imported pictures are: patient and study. Each edition adds its patient's fields. Lists
/// whose entries the user adds and removes are kept in "ImportToDicom.ini".
class TDIFrameCustom : public QWidget {
    Q_OBJECT
public:
    /// The ini file lies in that folder.
    TDIFrameCustom(const QString& IniDirectory, QWidget* AOwner);

    /// Keeps the choices that the next start shows again.
    void PrepareDestruction();
    virtual void ClearInputMaskContent();
    /// False: the study exists, and its own data cannot change here.
    virtual void SwitchStudyLevelTags(bool enable);
    /// "Doe^John".
    QString PatientName() const;
    void SetPatientName(const QString& name);
    virtual QString PatientID() const = 0;
    virtual void SetPatientID(const QString& id) = 0;
    virtual QString ResponsiblePerson() const { return {}; }
    QString PatientAge() const;  ///< on the day of the study; empty without birth date
    QDate PatientBirthDate() const;
    QDate StudyDate() const;
    void SetStudyDate(const QDate& date);

    /// A row of whatever source. What it lacks is emptied.
    void ShowStudy(const TStudyInfo& study);
    /// Only what the settings of the worklist take over; the rest is emptied, since it is another patient's.
    void ShowWorklistEntry(const TStudyInfo& entry, const TWorklistSettings& settings);
    /// All that a stored file says of its patient and study.
    virtual void ShowFile(const TdcmHdrObj& file);

    /// What every object of the import gets.
    virtual void TakeInto(FinalObject& object) const;
    /// Marks the fields without which nobody would find the pictures again.
    void MarkMissing(bool hasItems);
    /// A date that cannot be read gets the focus.
    bool CheckDates();

    ImageFields* Image;  ///< stands below the picture; shown and owned by the window
    QLineEdit *edAccession, *edReferringPhys, *edStudyDescription;
    QComboBox *cbPerformingPhys, *cbPerformingRad, *cbInstitution, *cbModality, *cbDependencies;
    QDateEdit* dtpStudy;
    TDateField* dtpBirth;
    QComboBox* cbSex;
    QPushButton *btnClear, *btnWorklist;
    QString FStudyTime;  ///< "hhmmss"; empty: the time of the import

signals:
    void WorklistImportClicked();
    void Cleared();

protected:
    /// The family name's field, then the given name's.
    virtual std::pair<QLineEdit*, QLineEdit*> GetNameControls() const = 0;
    static void SplitAndFillNames(const QString& name, QLineEdit* family, QLineEdit* given);
    static QString JoinNames(const QLineEdit* family, const QLineEdit* given);

    static QLayout* MakeRow(std::initializer_list<std::pair<QLayout*, int>> fields);  ///< each with its share
    QLineEdit* MakeEdit(const char* name);
    QComboBox* MakeList(const char* name);
    /// With buttons that add and remove entries.
    QLayout* MakeEditableField(const char* label, const char* caption, QComboBox* list);
    /// Fills the lists from the file, once all are made.
    void LoadLists();
    virtual QString SectionOf(const QComboBox* list) const;
    virtual void ComboBoxAddClick(QComboBox* list);
    virtual void ComboBoxRemoveClick(QComboBox* list);
    void FillList(QComboBox* list);

    QVBoxLayout* m_patient;        ///< for the fields of the edition
    QList<QWidget*> m_studyLevel;  ///< what belongs to the study
    QList<QLineEdit*> m_wanted;
    IniFile m_ini;

private:
    QLayout* MakeHeading();
    QLayout* MakeStudy();

    QList<QComboBox*> m_lists;
    QLabel* lbAdded;
    bool m_hasItems = false;
};

/// A human patient.
class TDIFrameHuman : public TDIFrameCustom {
public:
    explicit TDIFrameHuman(const QString& IniDirectory, QWidget* AOwner = nullptr);

    QString PatientID() const override;
    void SetPatientID(const QString& id) override;
    void ClearInputMaskContent() override;

    QLineEdit *edPatientLastName, *edPatientFirstName, *edPatientID;

protected:
    std::pair<QLineEdit*, QLineEdit*> GetNameControls() const override;
};
