#pragma once

#include <QDate>
#include <QString>

#include "core/Tags.h"

class TdcmHdrObj;

/// The patient of an object, as the object itself or a list names him.
struct PatientIdentity {
    QString name, id;  ///< the name in DICOM's form or as people read it
    QDate birth;       ///< null when it is not known

    static PatientIdentity Of(const TdcmHdrObj& object);
    /// Takes over an element when it is the name, ID or birth date.
    void Take(TTagArray tag, const QString& value);
};

/// How the patient of an object compares with the known one. Each answer asks for more care than the last.
enum class PatientMatch {
    Same,       ///< nothing differs; the object may tell more than is known
    LeftOut,    ///< the same, but the object lacks name, ID, birth date or letters of the name
    Corrected,  ///< ID or birth date differs
    Renamed,    ///< only the name differs
    /// Two of name, ID and birth date differ, or AreNamesakes. A missing name or ID counts as different, a
    /// missing birth date does not.
    Another
};

/// The one place that compares patients. Names are compared by ComparableName, IDs regardless of case.
PatientMatch Compare(const PatientIdentity& object, const PatientIdentity& known);

/// Whether two patients count as one on a disc: name and ID are the same, and one may lack the birth date.
bool AreOneOnDisc(const PatientIdentity& a, const PatientIdentity& b);

/// Whether IDs and third parts of the names differ, as for the newborn twins "JONES^BOY^A" and "JONES^BOY^B".
/// A third part that is missing or shortened does not differ.
bool AreNamesakes(const PatientIdentity& a, const PatientIdentity& b);

/// A word or part of a name in one form for all its spellings: "MULLER" for "Müller" and "Mueller", "OCONNOR"
/// for "O'Connor". In capitals, without accents, apostrophes, hyphens, dots and blanks. A form of up to three
/// letters keeps an "E" at its end: "Noé" is not "No". "*", "?" and what could not be read stay.
QString ComparableWord(const QString& word);

/// "MULLER^HANS" for "Müller, Hans, Dr." and for "Mueller^Hans=...": family and given name in the first
/// writing that is not empty, a "*" for what could not be read. Empty without a name.
QString ComparableName(const QString& name, QString (*wordForm)(const QString&) = ComparableWord);
