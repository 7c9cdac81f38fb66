#pragma once

#include <QHash>
#include <QVariant>
#include <memory>

#include "core/NyInfo.h"
#include "core/Singleton.h"

/// Owns the TNyInfo, reads the settings files into its records and writes them back. Main thread.
class TConfig : public TSingleton {
public:
    static TConfig* GetInstance() { return TSingleton::Of<TConfig>(); }

    TNyInfo* GetInfo() const { return FInfo.get(); }

    /// Missing files and keys give the defaults. So does a file that cannot be read, which is logged, and
    /// kept under another name before WriteIni replaces it. False when a file could not be read.
    bool ReadIni();
    /// The settings files that could not be read, the list of DICOM nodes among them.
    QStringList UnreadableFiles() const;
    /// Adds a file that was read elsewhere, so that the user is told of all unreadable files at once.
    void AddUnreadableFile(const QString& filePath) { m_unreadable << filePath; }
    /// Writes the values that this program has changed since they were last read or written, and keys that
    /// the files lack. Values that another program has set meanwhile stay. False when a file could not be
    /// written, which is logged.
    bool WriteIni();

protected:
    void Initialize() override;
    void Finalize() override;

private:
    std::unique_ptr<TNyInfo> FInfo;
    QStringList m_unreadable;
    QHash<QString, QVariant> m_stored;  ///< by file, section and key: the values as last read or written
};
