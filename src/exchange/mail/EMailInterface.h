#pragma once

#include "exchange/mail/MailboxWork.h"
#include "ui/NyForm.h"

class IReceivedFiles;
class MailList;
class MailText;
class QLabel;
class QProgressBar;
class QPushButton;
class QStackedWidget;
class QTreeView;
class TToolBar;
struct ReceivedArchives;

/// The mailbox: lists its mails, shows them, and brings the studies that they carry into the study list.
///
///   menu bar, tool bar                      server, number of mails
///   lvHeaders
///   ---------------------------------------------------------------
///   from, to, subject, date
///   html
///   pnlAttachments: progress, or the button that imports
///   StatusBarBottom
class TEMailInterface : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TEMailInterface(QWidget* AOwner = nullptr);
    ~TEMailInterface() override;

    /// Sets the host, which lists received studies. Without a host the window lists the mails, but fetches
    /// none.
    void SetHost(IReceivedFiles* host) { m_host = host; }

    void UpdateLanguage() override;
    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    enum class Strip { None, Progress, Import };

    void AddCommands();
    QWidget* MakeTop();
    QWidget* MakeHead();
    QWidget* MakeStrip();
    void Connect(MailboxWork* work);

    void CheckMailExecute();
    void MailChecked(const MailboxState& state);
    void RetrieveExecute();
    void MailsRetrieved(const MailResult& result, const QList<ReceivedMail>& mails);
    void DeleteMessages(bool confirm, bool all = false);
    void MailsDeleted(const MailboxState& state, const QStringList& keys);
    void SetupExecute();
    void ImportButtonClick();
    void Imported(const ReceivedArchives& result);
    void KeepStudies(const QStringList& others);  ///< `others`: attachments that are no studies
    void AskForDeletion(const QStringList& others);
    QString AskZipPassword(bool again);

    void SelectMailParts();
    void HeaderClicked();
    QList<int> SelectedRows() const;
    void ShowMail(const ReceivedMail& mail);
    void ClearMessageDisplay();
    bool IsShown(int row) const;
    void HighlightShownMail();
    void ShowStrip(Strip strip);
    void ShowStatus(const QString& text);
    void ShowFailure(const MailResult& result);
    void ShowCount(int count, qint64 size);
    void SetBusy(bool busy);

    IReceivedFiles* m_host = nullptr;
    MailboxWork* m_work = nullptr;  ///< made anew each time the window is shown
    MailList* m_mails;

    TToolBar* m_bar;
    QLabel *pnlServerName, *StatusBarHeader, *StatusBarBottom;
    QTreeView* lvHeaders;
    QLabel *From, *Recipients, *Cc, *Subject, *Date;
    MailText* html;
    QStackedWidget* m_strip;
    QProgressBar *OverallProgress, *PartialProgress;
    QPushButton* m_showStudies;
    QStringList Messages;

    QList<MailboxEntry> m_retrieving;  ///< mails that are being fetched, or were fetched last
    QString m_folder;                  ///< folder for the files of m_retrieving
    QList<ReceivedMail> m_received;
    bool m_isBusy = false;
    bool m_wasChecked = false;
    bool m_jumpToNewest = true;
    bool m_closesAfterDeletion = false;
};
