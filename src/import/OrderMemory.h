#pragma once

#include <QList>
#include <QSet>
#include <QStringList>

/// Whose images are.
struct PatientKey {
    QString id, name;

    bool IsEmpty() const { return id.isEmpty() && name.isEmpty(); }
};

/// IDs decide, and the names where one has no ID. Names count in either form, without regard to case.
bool AreDifferent(const PatientKey& one, const PatientKey& other);
/// "Doe, John; Roe, Jane": as people read them, by ID where there is no name. The first of many.
QString NamesOf(const QList<PatientKey>& patients);

/// Lets a form take worklist orders, each as if it were the only one: what an order has brought goes with the
/// next, and what was typed by hand stays. Texts are those of the form's fields, always in the same order.
///
///     Show(m_orders.Clear(texts, patient, personal));  // then the order's own values
///     m_orders.Taken(texts);
class OrderMemory {
public:
    /// The form was filled anew, for this patient. What differs later was typed.
    void Begin(const QStringList& texts, const PatientKey& patient);
    /// What the form shows when an order of `patient` comes, without the order before. Of the fields in
    /// `personal` only those keep their text that are the same patient's, or were typed since.
    QStringList Clear(const QStringList& texts, const PatientKey& patient, const QSet<int>& personal);
    void Taken(const QStringList& texts);

private:
    struct Field {
        QString own;       ///< without any order
        PatientKey whose;  ///< that text
        QString last;      ///< since when what differs was typed
    };
    QList<Field> m_fields;
};
