#pragma once

#include <QList>
#include <QObject>
#include <QSet>
#include <QStringList>

#include "browser/calls/CommandLineParser.h"
#include "browser/calls/RisRecords.h"
#include "platform/Mailbox.h"
#include "viewer/hosts.h"

/// The state of a call when it is answered.
enum class CallEnd {
    Opened,   ///< its studies are on the screen
    Begun,    ///< its studies are being loaded, and come to the front by themselves
    List,     ///< the user has to choose in the study list
    Nothing,  ///< there is nothing to show; the study list says why
};

/// Carries out calls from outside. One that opens nothing never leaves another patient on the screen.
class IRisTarget {
public:
    virtual ~IRisTarget() = default;
    /// Searches the local database for the studies that the parameters name, and opens them.
    virtual CallEnd RemoteOpenStudy(const TCommandLineParser& parameters, bool append) = 0;
    /// Opens or imports files and folders. The user is told which paths do not exist.
    virtual CallEnd ImagesAsParameter(const QStringList& paths, bool append) = 0;
    /// Reports that the call cannot be understood.
    virtual CallEnd RefuseCall(const QString& reason, bool append) = 0;
    virtual void OpenRisStudy(const TRisStudyRecord& record) = 0;
    virtual void CloseSecondaryWindows() = 0;
    virtual void CloseTopmostWindow() = 0;  ///< unless it is the browser
    virtual void BringBrowserToFront() = 0;
    virtual void CloseProgram() = 0;
    /// Exports the images as "Img0.JPG", "Img1.JPG", ... These names follow directly after `prefix`, which
    /// ends with a separator when it is a folder.
    virtual void ExportSelectedImages(const QString& prefix) = 0;
    virtual void ImageReceived(const QString& callingTitle) = 0;
};

/// The viewer's mailbox for other programs: command lines of Relay and of second instances, notices of
/// received images, commands of an information system, which in turn is told what the viewer does.
class TOrvHisRisInterface : public QObject, public IRisNotifier {
public:
    explicit TOrvHisRisInterface(QObject* parent = nullptr);

    /// Begins to take messages, which are kept until Start. False, with a line in the log, when that fails.
    bool Open();
    /// Handles the program's own command line, then the kept messages in their order.
    void Start(IRisTarget* target, const QString& ownCommandLine);

    void CallWindowControl(int code) override;
    void CallStudyOpen(const TStudyInfo& study) override;

private:
    qint64 Take(const MailMessage& message);
    /// Carries out a message of another program and returns the answer for it.
    qint64 Handle(const MailMessage& message);
    CallEnd HandleCommandLine(const QString& text);
    void HandleImageReceived(const QString& text);
    void HandleCommand(int code, const QByteArray& data);
    void Notify(int code, const QByteArray& data = {});

    Mailbox FMailbox;
    IRisTarget* FTarget = nullptr;
    QList<MailMessage> FKept;
    QSet<quint32> FHandleList;  ///< mailboxes that registered for notifications
};
