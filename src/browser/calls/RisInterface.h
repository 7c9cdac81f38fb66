#pragma once

#include <QList>
#include <QObject>
#include <QSet>
#include <QStringList>

#include "browser/calls/CommandLineParser.h"
#include "browser/calls/RisRecords.h"
#include "platform/Mailbox.h"
#include "viewer/hosts.h"

/// What calls from outside ask of the windows.
class IRisTarget {
public:
    virtual ~IRisTarget() = default;
    /// Searches the local database for the studies that the parameters name, and opens them.
    virtual void RemoteOpenStudy(const TCommandLineParser& parameters, bool append) = 0;
    virtual void ImagesAsParameter(const QStringList& paths, bool append) = 0;
    virtual void OpenRisStudy(const TRisStudyRecord& record) = 0;
    virtual void CloseSecondaryWindows() = 0;
    virtual void CloseTopmostWindow() = 0;  ///< unless it is the browser
    virtual void BringBrowserToFront() = 0;
    virtual void CloseProgram() = 0;
    /// "Img0.JPG", "Img1.JPG", ... right behind `prefix`, which ends with a separator when it is a folder.
    virtual void ExportSelectedImages(const QString& prefix) = 0;
    virtual void ImageReceived(const QString& callingTitle) = 0;
};

/// The viewer's mailbox for other programs: command lines of Relay and of second instances, notices of
/// received images, commands of an information system, which in turn is told what the viewer does.
class TOrvHisRisInterface : public QObject, public IRisNotifier {
public:
    explicit TOrvHisRisInterface(QObject* parent = nullptr);

    /// From here on messages are taken, and kept until Start. False, with a line in the log, when that cannot
    /// be.
    bool Open();
    /// Handles the program's own command line, then the kept messages in their order.
    void Start(IRisTarget* target, const QString& ownCommandLine);

    void CallWindowControl(int code) override;
    void CallStudyOpen(const TStudyInfo& study) override;

private:
    qint64 Take(const MailMessage& message);
    void Handle(const MailMessage& message);
    void HandleCommandLine(const QString& text);
    void HandleImageReceived(const QString& text);
    void HandleCommand(int code, const QByteArray& data);
    void Notify(int code, const QByteArray& data = {});

    Mailbox FMailbox;
    IRisTarget* FTarget = nullptr;
    QList<MailMessage> FKept;
    QSet<quint32> FHandleList;  ///< mailboxes that registered for notifications
};
