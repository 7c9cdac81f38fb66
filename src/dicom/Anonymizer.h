#pragma once

#include <QDate>
#include <QSet>
#include <QString>

#include "core/Tags.h"

class IDcmDataset;
class TdcmHdrObj;

/// Removes from the objects of a study what identifies people: names, numbers, addresses and visits of the
/// patient, the people and the institution, number and time of the study, comments, and private elements of
/// other makers. UIDs, sex, age, descriptions, device data and all other times stay; all dates move by the
/// same number of days, the study date to 1 January. In texts that stay, the patient's names and numbers are
/// replaced. What is written into pixels stays, too. Elements that the dictionary does not know are removed
/// when they seem to hold a name, or a date among other words.
///
///     Anonymizer anonymizer;
///     for (object of the study) anonymizer.Learn(object);
///     for (object of the study) anonymizer.Apply(object, dataset);
///
/// Copies are cheap, and Apply can run in several threads.
class Anonymizer {
public:
    /// The new names; random ones at first.
    struct Names {
        QString patient, patientId, accessionNumber, otherPerson;
    };
    Anonymizer();

    const Names& NewNames() const { return m_names; }
    void SetNames(const Names& names) { m_names = names; }
    /// The new study date. An invalid one stands for 1 January of the old date's year.
    void SetNewStudyDate(const QDate& date) { m_newStudyDate = date; }

    void Learn(const TdcmHdrObj& header);
    /// Makes the dataset anonymous. `header` has been read from the same file. Throws Error.
    void Apply(const TdcmHdrObj& header, IDcmDataset& dataset) const;

    /// Whether an element tells of the former patient after a correction has given the images to another one.
    /// These are comments, and all elements of person, visit and request except descriptions and those that
    /// the correction writes anew.
    static bool TellsOfFormerPatient(TTagArray tag, bool isInItem);
    /// Removes the elements that tell of the former patient. Throws Error.
    static void ForgetPatient(const TdcmHdrObj& header, IDcmDataset& dataset);

    /// Whether the object holds a document, whose pages may name the patient. They are not changed here.
    static bool HoldsDocument(const TdcmHdrObj& header);

private:
    class Work;

    Names m_names;
    QDate m_studyDate, m_newStudyDate;
    QSet<QString> m_words;       ///< words of the names that texts must not hold
    QSet<QString> m_identities;  ///< IDs, telephone numbers, the date of birth in its usual forms
    QSet<QString> m_birthDates;
};
