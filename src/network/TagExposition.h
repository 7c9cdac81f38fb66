#pragma once

#include <QHash>
#include <QString>
#include <optional>

#include "core/IniFile.h"
#include "core/Tags.h"

/// What a site has said about the keys of queries in NetworkTagExposition.ini, for archives that choke on one
/// or keep its value elsewhere. A section for each kind of query ("FindSCUStudy", ...), a line for each key:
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
        /// The element that its value is read from.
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
