#pragma once

#include <QStringList>
#include <functional>
#include <memory>

#include "core/SettingsRecords.h"
#include "database/StudyInfo.h"

class Pseudonyms;

/// Makes the files that a mail carries, in a folder of their own: compressed, under pseudonyms, scrambled and
/// packed as the mail settings say. For a worker.
class MailContent {
public:
    /// `goOn` is called from several threads; false stops the work.
    MailContent(const TMailSettings& settings, std::shared_ptr<Pseudonyms> pseudonyms, const QString& folder,
                std::function<bool()> goOn);

    /// Copies the objects, or makes pictures of them. Returns the names of those that failed. Throws Error
    /// when something would be less protected than the settings say: then nothing may be sent.
    QStringList Prepare(const TArrStudyInfo& studies);
    int Count() const { return m_count; }  ///< number of files made

    /// Packs the files and returns the attachments of each mail: the archive or a part of it, or all files in
    /// one mail. Empty when stopped. Throws Error.
    QList<QStringList> Pack();

private:
    struct Object;
    bool IsDicom() const { return m_settings.ExportType == 0; }
    QList<Object> ObjectsOf(const TArrStudyInfo& studies) const;
    void Copy(const Object& object) const;
    void MakePicture(const Object& object) const;

    const TMailSettings m_settings;
    const std::shared_ptr<Pseudonyms> m_pseudonyms;
    const QString m_folder, m_files;
    const std::function<bool()> m_goOn;
    int m_count = 0;
};
