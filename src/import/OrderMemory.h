#pragma once

#include <QList>
#include <QSet>
#include <QStringList>

/// A patient to whom images belong.
struct PatientKey {
    QString id, name;

    bool IsEmpty() const { return id.isEmpty() && name.isEmpty(); }
};

/// Whether these are two patients. IDs decide, or the names when one has no ID; form and case do not matter.
bool AreDifferent(const PatientKey& one, const PatientKey& other);
/// "Doe, John; Roe, Jane": names as people read them, or IDs where there are none. At most ten.
QString NamesOf(const QList<PatientKey>& patients);

/// Lets a form take worklist orders one after the other, each as if it were the only one. The next order
/// removes the texts of the last one, and typed texts stay. `texts` are those of the form's fields, always in
/// the same order.
class OrderMemory {
public:
    /// Call when the form was filled anew, for this patient. Texts that differ later were typed.
    void Begin(const QStringList& texts, const PatientKey& patient);
    /// Call when an order of `patient` comes, or when he was typed. Returns the texts without those of the
    /// last order. Fields in `personal` keep their text only when it belongs to the same patient, or was
    /// typed since.
    QStringList Clear(const QStringList& texts, const PatientKey& patient, const QSet<int>& personal);
    void Taken(const QStringList& texts);

private:
    struct Field {
        QString own;       ///< the text of the field without any order
        PatientKey whose;  ///< the patient of that text
        QString last;      ///< the text after the last order; the user has typed when it differs
    };
    QList<Field> m_fields;
};
