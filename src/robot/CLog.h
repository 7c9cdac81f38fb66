#pragma once

#include <QString>

/// The file Perrin.log. Each line is written at once; another program may read it meanwhile.
class CLog {
public:
    /// `directory` ends with a slash, since the file's name is put right behind it.
    void SetDirectory(const QString& directory) { m_directory = directory; }
    bool IsOn() const { return !m_directory.isEmpty(); }

    /// Writes an error, its solution and where else to look, if the error and the directory are known.
    void WriteAdvice(int error) const;

private:
    QString m_directory;
};
