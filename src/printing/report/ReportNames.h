#pragma once

#include <QWidget>

#include "printing/report/ReportFile.h"

class QComboBox;
class QLabel;

/// Who observed, who verified and where: three fields, each with a list of names that the practice keeps.
class ReportNames : public QWidget {
    Q_OBJECT
public:
    ReportNames();

    /// A report that has these names and nothing else.
    ReportText Names() const;
    void SetNames(const ReportText& report);
    void SetEditable(bool editable);
    /// Whether the names that the report needs are given: the observer, for a verified report also verifier
    /// and institution. Missing ones are marked until ForgetMissing().
    bool AreGiven(bool isVerified);
    void ForgetMissing();
    /// Observer, verifier, institution.
    const QList<QComboBox*>& Fields() const { return m_fields; }

    /// Read and store the names with which the user's next report begins.
    static ReportText OfUser();
    static void KeepForUser(const ReportText& report);

signals:
    void Changed();

private:
    QLayout* MakeList(const char* name, const char* label, const char* caption);

    QList<QComboBox*> m_fields;
    QLabel* m_missing;
};
