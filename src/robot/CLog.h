#pragma once

#include <QString>

/// The file Perrin.log. Each line is written at once; another program may read it meanwhile.
class CLog {
public:
    /// The file's name is put right behind it.
    void SetDirectory(const QString& directory) { m_directory = directory; }
    bool IsOn() const { return !m_directory.isEmpty(); }

    /// The error, its solution and where else to look. Nothing for an unknown error, or without a directory.
    void WriteAdvice(int error) const;

private:
    QString m_directory;
};
