#pragma once

#include <QObject>
#include <atomic>
#include <functional>
#include <memory>

#include "core/SettingsRecords.h"
#include "database/StudyInfo.h"
#include "exchange/mail/MailAddresses.h"
#include "exchange/mail/MailServer.h"
#include "network/DcmNetThreadHandler.h"

class MailContent;
class Pseudonyms;

/// One mailing, from ticked studies to the server or the mail program of this computer: fetches missing
/// images, makes the files, sends them. The work is done beside the UI thread, to which this object belongs.
/// Deleting the object cancels the mailing.
class MailRun : public QObject {
    Q_OBJECT
public:
    struct Order {
        TArrStudyInfo studies;  ///< the ticked studies
        QList<MailAddress> to;
        QString subject, text;
        TMailSettings settings;
    };
    enum Step { Downloading, Preparing, Sending };

    /// Several mailings may share the pseudonyms, so that a study keeps its new names.
    MailRun(Order order, std::shared_ptr<Pseudonyms> pseudonyms, QObject* parent = nullptr);
    ~MailRun() override;

    /// Asks whether to send the mail without what is missing; false ends the mailing. Without this function
    /// nothing incomplete is sent.
    std::function<bool(const QStringList& missing)> OnMissing;
    void Start();
    /// The files that the database had when the mail was made.
    const QStringList& Files() const { return m_files; }

signals:
    void Progress(MailRun::Step step, int percent);  ///< percent -1: not known
    /// `problem`: a failure before anything was sent. When it is empty, `result` tells how the mailing ended.
    void Finished(const MailResult& result, const QString& problem);

private:
    struct Folder;
    QStringList m_files;
    using Flag = std::shared_ptr<std::atomic<bool>>;

    void Retrieve(const TArrStudyInfo& missing);
    void RetrieveEnded(const TDCMNetThrdClass& job);
    void Prepare();
    void Prepared(const QStringList& missing);
    void Pack();
    void Send(const QList<QStringList>& mails);

    const Order m_order;
    const std::shared_ptr<Pseudonyms> m_pseudonyms;
    std::shared_ptr<Folder> m_folder;
    std::shared_ptr<MailContent> m_content;
    QStringList m_notRetrieved;  ///< missing studies and series, as texts for the user
    /// UIDs of the studies that m_notRetrieved names, and of those that must not be sent.
    QStringList m_named, m_refused;
    int m_retrieve = 0;  ///< number of the job that fetches missing images
    Flag m_cancelled = std::make_shared<std::atomic<bool>>(false);
};
