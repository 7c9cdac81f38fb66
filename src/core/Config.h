#pragma once

#include <QHash>
#include <QVariant>
#include <memory>

#include "core/NyInfo.h"
#include "core/Singleton.h"

/// Holds the application object, reads the settings files into its records and writes them back. Main thread.
class TConfig : public TSingleton {
public:
    static TConfig* GetInstance() { return TSingleton::Of<TConfig>(); }

    TNyInfo* GetInfo() const { return FInfo.get(); }

    /// Missing files and keys give the defaults, and so does a file that cannot be read; that one is logged,
    /// and kept under another name before the first WriteIni. True when both files were read or missing.
    bool ReadIni();
    /// The settings files that could not be read, the list of DICOM nodes among them.
    QStringList UnreadableFiles() const;
    /// For files that others read: people are told of all at once.
    void AddUnreadableFile(const QString& filePath) { m_unreadable << filePath; }
    /// Writes what has changed here since it was read or written, and keys that the files lack: what somebody
    /// else has set meanwhile stays. True when both were written; failures are logged.
    bool WriteIni();

protected:
    void Initialize() override;
    void Finalize() override;

private:
    std::unique_ptr<TNyInfo> FInfo;
    QStringList m_unreadable;
    QHash<QString, QVariant> m_stored;  ///< by file, section and key: the values as last read or written
};
