#pragma once

#include <QDate>
#include <QString>

#include "core/Tags.h"

class TdcmHdrObj;

/// Whose an object is, as it says itself or as a list has it.
struct PatientIdentity {
    QString name, id;  ///< the name in DICOM's form or as people read it
    QDate birth;       ///< null when it is not told

    static PatientIdentity Of(const TdcmHdrObj& object);
    /// One element of an object; those that are none of the three change nothing.
    void Take(TTagArray tag, const QString& value);
};

/// What the patient of an object is to the one who is known. Each answer asks for more care than the last.
enum class PatientMatch {
    Same,       ///< nothing differs; the object may tell more than is known
    LeftOut,    ///< the same, but the object lacks name, ID, birth date or letters of the name
    Corrected,  ///< ID or birth date is another one
    Renamed,    ///< the name is another one, nothing else
    Another     ///< neither name nor ID is the same, or two of the three differ. What either side lacks is
                ///< not the same; a lacking birth date makes no difference.
};

/// The one place that decides it. Names count as ComparableName has them, IDs without case.
PatientMatch Compare(const PatientIdentity& object, const PatientIdentity& known);

/// On a disc one patient has one ID and one name; a birth date may be lacking.
bool AreOneOnDisc(const PatientIdentity& a, const PatientIdentity& b);

/// Whether IDs and third parts of the names differ, as for the newborn twins "JONES^BOY^A" and "JONES^BOY^B".
/// A third part that is missing or shortened does not differ.
bool AreNamesakes(const PatientIdentity& a, const PatientIdentity& b);

/// A word or part of a name in one form for all its spellings: "MULLER" for "Müller" and "Mueller", "OCONNOR"
/// for "O'Connor". In capitals, without accents, apostrophes, hyphens, dots and blanks. Up to three letters
/// keep each "E": "Noé" is not "No". "*", "?" and what could not be read stay.
QString ComparableWord(const QString& word);

/// "MULLER^HANS" for "Müller, Hans, Dr." and for "Mueller^Hans=...": family and given name in the first
/// writing that is not empty, a "*" for what could not be read. Empty without a name.
QString ComparableName(const QString& name, QString (*wordForm)(const QString&) = ComparableWord);
