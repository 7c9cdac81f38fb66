#pragma once

#include <QStringList>
#include <QWidget>
#include <array>
#include <functional>

#include "browser/studies/StudySort.h"
#include "database/StudyInfo.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class TChip;
class TCustomSettings;
class TDateField;

/// Turns texts and dates of the search mask into the criteria of a query.
struct SearchCriteria {
    /// "Smith" finds Smith*, "Smith, John" Smith^John*, "*, John" *^John*. Empty stays empty.
    static QString Name(const QString& typed);
    /// The text with one "*" at its end. Empty stays empty.
    static QString Beginning(const QString& typed);
    /// "yyyymmdd-yyyymmdd", open at the side whose date is invalid; empty when both are.
    static QString DateRange(const QDate& from, const QDate& to);
    /// Whether the text is empty, or a wildcard alone.
    static bool IsEmptyOrWildcard(const QString& typed);
};

/// The search mask of the study browser. It knows nothing of what is searched: it gives the filter and tells
/// that a search is wanted.
class SearchMask : public QWidget {
    Q_OBJECT
public:
    explicit SearchMask(QWidget* parent = nullptr);

    TStudyInfo BuildNetworkFilter() const;
    TStudyInfo BuildLocalFilter() const;
    /// Whether a query to an archive would ask for everything.
    bool IsUnfiltered() const;
    /// The problem with a ticked date; empty when there is none. A search with a wrong date must find nothing
    /// instead of everything.
    QString MissingDate() const;
    StatusFilter Status() const;

    void ClearSearchFilterMask();
    void SetPatient(const QString& patientID, const QString& patientName);
    void SetIdentities(const QString& patientID, const QString& accessionNumber, const QString& studyUID);
    void ClearStudyUID();
    void FocusFirst();
    /// Begins a new search by name, or by patient ID when `letters` begin with a digit. Empties all other
    /// fields but the modality filter, and leads the cursor behind the letters.
    void BeginName(const QString& letters);

    void RestoreSettings(const TCustomSettings& settings);
    void KeepSettings(TCustomSettings& settings) const;

    /// Finds the study of a row that was dropped on the mask.
    std::function<const TStudyInfo*(const QString& studyUid)> FindStudy;

signals:
    void SearchWanted();
    void Cleared();        ///< the user has pressed "Clear entries"
    void ResultsWanted();  ///< the user has pressed Down in a text field
    void StatusChanged();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QLineEdit* MakeEdit(const char* name);
    QLayout* MakeNameField(const char* name, const char* caption, QLineEdit* edit, const char* iconName);
    QLayout* MakeDate(QCheckBox*& box, TDateField*& date, const char* boxName, const char* dateName,
                      const char* caption);
    QLayout* MakeModalities();
    QWidget* MakeDayButtons();
    QWidget* MakeSearchButtons();
    void SearchDay(const QDate& day);
    void ModalityFilterClick();
    void AllModalitiesClick();
    void ModalityCheckBoxClick();
    bool AllModalityBoxesChecked() const;
    QString BuildModalityFilterValue() const;
    void TakeDrop(QWidget* target, const TStudyInfo& study);

    QLineEdit *edPatientID, *edAccNumber, *edPatientName, *edStudyUID, *edRefPhysician, *edStudyDesc,
        *edInstitutionName;
    QCheckBox *m_isFrom, *m_isTo, *m_hasBirthDate;
    TDateField *m_from, *m_to, *m_birthDate;
    QCheckBox *m_filtersModalities, *m_allModalities;
    std::array<TChip*, 12> m_modalities;
    QComboBox* StatusBox;
};
