#pragma once

#include <QWidget>

#include "core/DicomSettings.h"
#include "core/IniFile.h"
#include "database/StudyInfo.h"
#include "import/ImportRun.h"
#include "import/OrderMemory.h"

class ImageFields;
class QComboBox;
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
    void SwitchStudyLevelTags(bool enable);
    /// "Doe^John". While nobody types, the name as it was set, with parts that no field shows.
    QString PatientName() const;
    virtual void SetPatientName(const QString& name);
    virtual QString PatientID() const = 0;
    virtual void SetPatientID(const QString& id) = 0;
    PatientKey Patient() const { return {PatientID(), PatientName()}; }
    virtual QString ResponsiblePerson() const { return {}; }
    QString PatientAge() const;  ///< on the day of the study; empty without birth date
    QDate PatientBirthDate() const;
    QDate StudyDate() const;
    void SetStudyDate(const QDate& date);

    /// A row of whatever source. What it lacks is emptied.
    void ShowStudy(const TStudyInfo& study);
    /// Only what the settings of the worklist take over. What an order before has brought goes; of another
    /// patient nothing stays but what was typed since.
    void ShowWorklistEntry(const TStudyInfo& entry, const TWorklistSettings& settings);
    /// All that a stored file says of its patient and study.
    virtual void ShowFile(const TdcmHdrObj& file);
    /// What is shown now is no work of the user's: a next order may empty it.
    void TextsAreGiven();

    /// What every object of the import gets.
    virtual void TakeInto(FinalObject& object) const;
    /// Marks the fields without which nobody would find the pictures again.
    void MarkMissing(bool hasItems);
    /// False, with a word below the patient and the focus in the field, for what cannot be stored.
    bool Check();

    ImageFields* Image;  ///< stands below the picture; shown and owned by the window
    QLineEdit *edAccession, *edReferringPhys, *edStudyDescription;
    QComboBox *cbPerformingPhys, *cbPerformingRad, *cbInstitution, *cbModality, *cbDependencies;
    TDateField *dtpStudy, *dtpBirth;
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
    void KeepPatientName(const QString& name);
    static QString JoinNames(const QLineEdit* family, const QLineEdit* given);

    static QLayout* MakeRow(std::initializer_list<std::pair<QLayout*, int>> fields);  ///< each with its share
    QLineEdit* MakeEdit(const char* name);
    QComboBox* MakeList(const char* name);
    /// With buttons that add and remove entries.
    QLayout* MakeEditableField(const char* label, const char* caption, QComboBox* list);
    /// Birth date and sex of a patient who is in the database already: they stand in their fields as soon as
    /// name and ID are there, unless something was typed, and go when these become another patient's.
    void TakeStoredPatient();
    /// Fills the lists from the file, once all are made.
    void LoadLists();
    virtual QString SectionOf(const QComboBox* list) const;
    virtual void ComboBoxAddClick(QComboBox* list);
    virtual void ComboBoxRemoveClick(QComboBox* list);
    void FillList(QComboBox* list);

    QVBoxLayout* m_patient;        ///< for the fields of the edition
    QList<QWidget*> m_studyLevel;  ///< what belongs to the study
    QList<QLineEdit*> m_wanted;
    QList<QWidget*> m_personal;  ///< what goes with the patient; of two the one that empties the other first
    IniFile m_ini;

private:
    QLayout* MakeHeading();
    QLayout* MakeStudy();
    QList<QWidget*> OrderFields() const;
    QStringList Texts() const;

    struct {
        QString name, family, given;
    } m_nameAsSet;
    OrderMemory m_orders;
    void GiveUpStoredPatient();
    struct {
        QString asked;  ///< ID and name, in one text
        QString birth, sex;
    } m_stored;

    QList<QComboBox*> m_lists;
    QLabel *lbAdded, *lbWrong;
    bool m_hasItems = false;
    bool m_makesSeveralStudies = false;  ///< again, once nothing is added to a stored one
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
