/*
 * Keeps for each form field the text it has without any order, so that worklist orders can follow
 * one another. Clear compares the form with what Taken noted, and so tells typed texts from those
 * of the last order. Begin must run first, since Clear and Taken index the fields it creates.
 */
#include "import/OrderMemory.h"

#include "dicom/PatientIdentity.h"
#include "dicom/PersonNames.h"

bool AreDifferent(const PatientKey& one, const PatientKey& other) {
    if (!one.id.isEmpty() && !other.id.isEmpty()) return one.id.trimmed() != other.id.trimmed();
    return ComparableName(one.name) != ComparableName(other.name);
}

QString NamesOf(const QList<PatientKey>& patients) {
    constexpr int maxNamed = 10;
    QStringList names;
    for (const PatientKey& patient : patients.mid(0, maxNamed))
        names << (patient.name.isEmpty() ? patient.id : PNToDisplayName(patient.name));
    if (patients.size() > maxNamed) names << "...";
    return names.join("; ");
}

void OrderMemory::Begin(const QStringList& texts, const PatientKey& patient) {
    m_fields.clear();
    for (const QString& text : texts) m_fields.append({text, patient, text});
}

QStringList OrderMemory::Clear(const QStringList& texts, const PatientKey& patient,
                               const QSet<int>& personal) {
    QStringList cleared;
    for (int i = 0; i < texts.size(); ++i) {
        Field& field = m_fields[i];
        // When own is "A" and last is "B", a field showing "B" goes back to "A". One showing "C"
        // was typed, so "C" becomes its own text and now belongs to `patient`.
        if (texts[i] != field.last) field = {texts[i], patient, texts[i]};
        const bool isGone = personal.contains(i) && !patient.IsEmpty() && AreDifferent(field.whose, patient);
        cleared << (isGone ? QString() : field.own);
    }
    return cleared;
}

void OrderMemory::Taken(const QStringList& texts) {
    for (int i = 0; i < texts.size(); ++i) m_fields[i].last = texts[i];
}
