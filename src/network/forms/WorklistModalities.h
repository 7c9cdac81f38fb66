#pragma once

#include <QStringList>

/// The modalities that a worklist search offers, kept in WorklistModalities.cfg, one to a line.
class WorklistModalities {
public:
    explicit WorklistModalities(const QString& fileName);

    const QStringList& Names() const { return m_names; }
    /// False when the list has it already.
    bool Add(const QString& name);
    void Remove(const QString& name);

private:
    void Save() const;

    QString m_fileName;
    QStringList m_names;
};
