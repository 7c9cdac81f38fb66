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

/// One mailing, from ticked studies to the server or the mail program of this computer: fetches what is not
/// here, makes the files, sends them. The work is done beside the UI thread, to which this object belongs.
/// Deleting it cancels.
class MailRun : public QObject {
    Q_OBJECT
public:
    struct Order {
        TArrStudyInfo studies;  ///< the ticked ones
        QList<MailAddress> to;
        QString subject, text;
        TMailSettings settings;
    };
    enum Step { Downloading, Preparing, Sending };

    /// The pseudonyms may serve several mailings.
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
    /// `problem`: what failed before anything was sent; empty: see the result.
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
    QStringList m_notRetrieved;      ///< texts for the user
    QStringList m_named, m_refused;  ///< UIDs of studies that these texts name, and that must not be sent
    int m_retrieve = 0;              ///< the job that is waited for
    Flag m_cancelled = std::make_shared<std::atomic<bool>>(false);
};
