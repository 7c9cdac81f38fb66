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

/// The fields for patient and study of the imported pictures. The editions for humans and animals add their
/// own. Lists whose entries the user adds and removes are kept in "ImportToDicom.ini".
class TDIFrameCustom : public QWidget {
    Q_OBJECT
public:
    /// `IniDirectory`: the folder of the file in which the form keeps its choices.
    TDIFrameCustom(const QString& IniDirectory, QWidget* AOwner);

    /// Stores the choices that the next start shows again.
    void PrepareDestruction();
    virtual void ClearInputMaskContent();
    /// Puts the cursor into the patient's name and marks it, so that the next name replaces it.
    void AskForPatient();
    /// Call with false when the study exists already: its own data cannot be changed here.
    void SwitchStudyLevelTags(bool enable);
    /// The name in the form "Doe^John". Until somebody types, this is the name as it was set, with parts that
    /// no field shows.
    QString PatientName() const;
    virtual void SetPatientName(const QString& name);
    virtual QString PatientID() const = 0;
    virtual void SetPatientID(const QString& id) = 0;
    PatientKey Patient() const { return {PatientID(), PatientName()}; }
    /// Whether the name has its first part: the family name, or an animal's owner.
    bool HasFamilyName() const;
    /// Captions of the fields for name and ID that are empty. A name can lack its first part, unless
    /// `needsFamilyName`.
    QStringList Missing(bool needsFamilyName) const;
    virtual QString ResponsiblePerson() const { return {}; }
    QString PatientAge() const;  ///< on the day of the study; empty without birth date
    QDate PatientBirthDate() const;
    QDate StudyDate() const;
    void SetStudyDate(const QDate& date);

    /// Shows a study's row from any source. Fields without a value in the row are emptied.
    void ShowStudy(const TStudyInfo& study);
    /// Shows an order of the worklist, as far as the settings take it over, and removes the texts of the
    /// former order. When the patient changes, only texts that were typed since that order stay.
    void ShowWorklistEntry(const TStudyInfo& entry, const TWorklistSettings& settings);
    /// Shows all that a stored file says about its patient and study.
    virtual void ShowFile(const TdcmHdrObj& file);
    /// Call when the fields have been filled for a patient. An order for another patient then removes these
    /// texts.
    void TextsAreGiven();

    /// Call when `next` was typed over the patient for whom the fields were filled. Removes all that came
    /// with the former one; typed texts stay.
    virtual void ForgetFormerPatient(const PatientKey& next);

    /// Adds the elements that every object of the import gets.
    virtual void TakeInto(FinalObject& object) const;
    /// Marks empty fields without which nobody would find the pictures again.
    void MarkMissing(bool hasItems);
    /// False when a value cannot be stored. The field of this value then has the focus, and the reason is
    /// shown below the patient's fields.
    bool Check();

    ImageFields* Image;  ///< the fields of one picture; the window shows and owns them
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
    virtual QString FamilyNameCaption() const;
    static void SplitAndFillNames(const QString& name, QLineEdit* family, QLineEdit* given);
    void KeepPatientName(const QString& name);
    static QString JoinNames(const QLineEdit* family, const QLineEdit* given);

    /// A row of fields, each with its share of the width.
    static QLayout* MakeRow(std::initializer_list<std::pair<QLayout*, int>> fields);
    QLineEdit* MakeEdit(const char* name);
    QComboBox* MakeList(const char* name);
    /// A list with buttons that add and remove entries.
    QLayout* MakeEditableField(const char* label, const char* caption, QComboBox* list);
    /// Fills in birth date and sex of a patient who is in the database already, as soon as name and ID are
    /// known. What the user has typed stays. Both values are removed again when name or ID change.
    void TakeStoredPatient();
    /// Shows all fields, with Tab leading from the first to the last, and fills the lists from the ini file.
    /// Call when an edition has made its own fields.
    void Complete();
    virtual QString SectionOf(const QComboBox* list) const;
    virtual void ComboBoxAddClick(QComboBox* list);
    virtual void ComboBoxRemoveClick(QComboBox* list);
    void FillList(QComboBox* list);

    QVBoxLayout* m_patient;        ///< the layout for the fields of an edition
    QList<QWidget*> m_studyLevel;  ///< fields that cannot be changed for a stored study
    QList<QLineEdit*> m_wanted;
    /// The fields of the patient. They are filled in this order, since a change of some empties later ones.
    QList<QWidget*> m_personal;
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

    /// Gets its widget in Complete(), when all fields are in it, since Tab follows their order.
    QVBoxLayout* m_all;
    QList<QComboBox*> m_lists;
    QLabel *lbAdded, *lbWrong;
    bool m_hasItems = false;
    bool m_makesSeveralStudies = false;  ///< to be chosen again when no stored study is set any more
};

/// A human patient.
class TDIFrameHuman : public TDIFrameCustom {
public:
    explicit TDIFrameHuman(const QString& IniDirectory, QWidget* AOwner = nullptr);

    QString PatientID() const override;
    void SetPatientID(const QString& id) override;
    void ClearInputMaskContent() override;
    void ForgetFormerPatient(const PatientKey& next) override;

    QLineEdit *edPatientLastName, *edPatientFirstName, *edPatientID;

protected:
    std::pair<QLineEdit*, QLineEdit*> GetNameControls() const override;
};
