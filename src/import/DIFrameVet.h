#pragma once

#include "import/DIFrameCustom.h"

class QRadioButton;
class QTabWidget;

/// An animal, its owner and its studbook, on three pages.
class TDIFrameVet : public TDIFrameCustom {
    Q_OBJECT
public:
    explicit TDIFrameVet(const QString& IniDirectory, QWidget* AOwner = nullptr);

    QString PatientID() const override;
    void SetPatientID(const QString& id) override;
    /// `name`: the owner's name, "^" or a comma, and the animal's name. Without a separator it is the
    /// animal's name alone.
    void SetPatientName(const QString& name) override;
    /// Empty when the owner is known only from the patient's name.
    QString ResponsiblePerson() const override;
    void ClearInputMaskContent() override;
    void ForgetFormerPatient(const PatientKey& next) override;
    void ShowFile(const TdcmHdrObj& file) override;
    void TakeInto(FinalObject& object) const override;

    QLineEdit *edAnimalName, *edAnimalID;
    QComboBox *cbSpecies, *cbBreed, *cbSexNeutered;
    QRadioButton *rbRespPerson, *rbRespOrg;
    QLineEdit *edRespPersonLast, *edResPersonFirst, *edRespOrg, *edOwnerMail;
    QComboBox *cbAIDIssuer, *cbAIDType;
    QLineEdit *edStudbookName, *edAID;

protected:
    std::pair<QLineEdit*, QLineEdit*> GetNameControls() const override;
    QString FamilyNameCaption() const override;
    QString SectionOf(const QComboBox* list) const override;
    void ComboBoxAddClick(QComboBox* list) override;
    void ComboBoxRemoveClick(QComboBox* list) override;
    bool focusNextPrevChild(bool next) override;  ///< Tab leads through all three pages

private:
    QWidget* MakeAnimal();
    QWidget* MakeOwner();
    QWidget* MakeStudbook();
    void LoadBreeds();
    void SwitchOwner();

    QTabWidget* m_pages;
    QString m_ownerInName;
};
