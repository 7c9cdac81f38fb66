#pragma once

#include <QHash>
#include <QString>
#include <optional>

#include "core/IniFile.h"
#include "core/Tags.h"

/// A site's rules for the keys of queries, for archives that fail at a key or keep its value elsewhere. The
/// file NetworkTagExposition.ini has a section for each kind of query ("FindSCUStudy", ...) and a line for
/// each key:
///
///     0010,0030=0             not sent
///     0008,0050=0040,2016     sent, and read back, as this element
class TagExposition {
public:
    /// The rules of one kind of query.
    class Rules {
    public:
        /// The element that a key is sent as; none when it is not sent.
        std::optional<TTagArray> SentAs(TTagArray key) const;
        /// The element from which the key's value is read.
        TTagArray ReadFrom(TTagArray key) const;

    private:
        friend class TagExposition;
        static quint32 Number(TTagArray key) { return quint32(key.Group) << 16 | quint32(key.Element); }
        QHash<quint32, std::optional<TTagArray>> m_rules;
    };

    /// Reads the file of the installation. A missing one has no rules.
    TagExposition();
    explicit TagExposition(const IniFile& file);

    const Rules& Of(const QString& query) const;

private:
    QHash<QString, Rules> m_queries;
};
