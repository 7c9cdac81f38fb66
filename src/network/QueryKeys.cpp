/*
 * Writes the keys of a query into a dataset and reads the values of an answer, with the site's
 * rules translating between a key and the element that carries it. Both classes only refer to the
 * rules, which must outlive them.
 */
#include "network/QueryKeys.h"

#include "dicom/DatasetTags.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"

void QueryKeys::Put(TTagArray key, const QString& value) {
    Write(key, value);
}

void QueryKeys::PutExposed(TTagArray key, const QString& value) {
    if (const auto tag = m_rules.SentAs(key)) Write(*tag, value);
}

void QueryKeys::PutGuarded(TTagArray key, const QString& value) {
    // The first failure is final: later guarded keys are not even written.
    if (m_hasFailed) return;
    // A key for which the rules give no tag is left out, which is no failure.
    if (const auto tag = m_rules.SentAs(key)) m_hasFailed = !Write(*tag, value);
}

void QueryKeys::PutItem(TTagArray sequence, const QueryKeys& item) {
    constexpr int append = -2;
    // Taken over even if there is no dataset to insert into.
    m_hasFailed = m_hasFailed || item.m_hasFailed;
    if (m_dataset && item.m_dataset)
        m_dataset->InsertSequenceItem(quint16(sequence.Group), quint16(sequence.Element),
                                      item.m_dataset.get(), append);
}

bool QueryKeys::Write(TTagArray key, const QString& value) {
    // A missing dataset counts as success, so that it is not mistaken for a value that does not
    // fit.
    return !m_dataset || SetTagString(*m_dataset, key, value);
}

bool AnswerValues::Read(TTagArray key, QString& value) const {
    return GetTagString(m_dataset, m_rules.ReadFrom(key), value);
}

QString AnswerValues::Text(TTagArray key) const {
    QString value;
    // The result is dropped, so callers that must tell an absent element from an empty one need
    // Read.
    Read(key, value);
    return value;
}

QString AnswerValues::Own(TTagArray key) const {
    QString value;
    GetTagString(m_dataset, key, value);
    return value;
}

QString AnswerValues::Date(TTagArray key) const {
    return FormatDicomDate(Text(key));
}

QString AnswerValues::Name(TTagArray key) const {
    return PNToDisplayName(Text(key));
}
