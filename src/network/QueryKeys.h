#pragma once

#include <QString>

#include "dicom/DICOM.h"
#include "network/TagExposition.h"

/// Connects a key of a query with a field of a row. The field gives the value to search for, and gets the
/// value that is found.
template <class Row>
struct RowField {
    TTagArray tag;
    QString Row::*field;
    bool isDate = false;
};

/// The keys of a query, or of an item in it, under construction. An empty value asks for the element without
/// restricting the matches.
class QueryKeys {
public:
    explicit QueryKeys(const TagExposition::Rules& rules) : m_rules(rules), m_dataset(NewDataset()) {}

    /// Adds the key under its own tag. PutExposed uses the tag that the site's rules give.
    void Put(TTagArray key, const QString& value);
    void PutExposed(TTagArray key, const QString& value);
    /// Like PutExposed, but a value that does not fit the character set fails the query, which would
    /// otherwise find something else.
    void PutGuarded(TTagArray key, const QString& value);
    template <class Row, size_t count>
    void PutExposed(const RowField<Row> (&fields)[count], const Row& row) {
        for (const RowField<Row>& field : fields) PutExposed(field.tag, row.*field.field);
    }
    /// Appends the item to a sequence. If a value of the item has failed, this query fails, too.
    void PutItem(TTagArray sequence, const QueryKeys& item);

    bool HasFailed() const { return m_hasFailed; }
    IDcmDataset* Dataset() const { return m_dataset.get(); }  ///< null without the toolkit

private:
    bool Write(TTagArray key, const QString& value);

    const TagExposition::Rules& m_rules;
    DatasetPtr m_dataset;
    bool m_hasFailed = false;
};

/// Reads the values of an answer. The site's rules tell in which element the value of a key is.
class AnswerValues {
public:
    AnswerValues(IDcmDataset& dataset, const TagExposition::Rules& rules)
        : m_dataset(dataset), m_rules(rules) {}

    /// False when the element is absent.
    bool Read(TTagArray key, QString& value) const;
    QString Text(TTagArray key) const;
    QString Own(TTagArray key) const;   ///< text of the key's own tag, whatever the site's rules say
    QString Date(TTagArray key) const;  ///< in the date format of this computer
    QString Name(TTagArray key) const;  ///< "Doe, John"
    template <class Row, size_t count>
    void Fill(const RowField<Row> (&fields)[count], Row& row) const {
        for (const RowField<Row>& field : fields)
            row.*field.field = field.isDate ? Date(field.tag) : Text(field.tag);
    }

private:
    IDcmDataset& m_dataset;
    const TagExposition::Rules& m_rules;
};
