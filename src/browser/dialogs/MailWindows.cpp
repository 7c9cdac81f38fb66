#include "browser/dialogs/MailWindows.h"

#include "browser/BrowserPages.h"
#include "browser/LocalStudies.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/files/UnpackedFolders.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "exchange/hosts.h"
#include "exchange/mail/AddrManagerForm.h"
#include "exchange/mail/EMailInterface.h"
#include "exchange/mail/MailSettingsForm.h"
#include "exchange/mail/SendMailForm.h"

namespace {

/// The windows for mail. They are made on first use and deleted with the browser.
class MailWindows : public QObject, public IReceivedFiles {
public:
    explicit MailWindows(TStudyBrowserForm& browser) : QObject(&browser), m_browser(browser) {}

    // Opens the window that sends the ticked studies. Studies that are only in archives are fetched when the
    // mail is sent. Files of folders and discs are taken over into the database before.
    void Send() {
        const TArrStudyInfo ticked = m_browser.Parts().list->TickedStudies();
        LocalStudies& local = *m_browser.Parts().local;
        const bool isHere =
            std::all_of(ticked.begin(), ticked.end(), [](const TStudyInfo& study) { return study.Local; });
        if (m_browser.Parts().pages->Page() == BrowserPage::Network && !isHere)
            return local.MayFetch(ticked, LocalStudies::For::Leaving, [this, ticked] { Show(ticked); });
        local.HandOn(ticked, [this](const TArrStudyInfo& studies) { Show(studies); });
    }
    void OpenMailbox() {
        if (!m_mailbox) {
            m_mailbox = new TEMailInterface(&m_browser);
            m_mailbox->SetHost(this);
        }
        ShowInside(*m_mailbox);
    }
    void OpenAddressBook() { ShowInside(*SendForm()->AddrManagerForm()); }

    QString NewFolder() override { return m_received.Add("E-mail"); }

    void ScanReceivedFiles(const QString& folder, std::function<void(bool)> then) override {
        m_browser.ScanReceivedFiles(folder, [this, folder, then = std::move(then)](bool found) {
            if (found) {
                m_received.Remember(Listed());
                m_received.RemoveUnused(folder);
            }
            then(found);
        });
    }

    void KeepReceivedStudies(std::function<void(bool)> then) override {
        TArrStudyInfo received = Listed();
        for (TStudyInfo& study : received) {
            study.Checked = TriStateCheck::Checked;
            study.CheckSeriesLevel();
        }
        if (received.isEmpty() || !Archive::Instance().IsOpen()) return then(false);
        // MakeLocal does not call back when it is cancelled or cannot begin. Then `then` gets false as soon
        // as the last copy of `answer` is deleted.
        const std::shared_ptr<std::function<void(bool)>> answer(new std::function(std::move(then)),
                                                                [](std::function<void(bool)>* waiting) {
                                                                    if (*waiting) (*waiting)(false);
                                                                    delete waiting;
                                                                });
        m_browser.Parts().local->MakeLocal(
            received, [answer, count = received.size()](const TArrStudyInfo& kept) {
                const bool isWhole = std::none_of(kept.begin(), kept.end(),
                                                  [](const TStudyInfo& study) { return study.Partial; });
                std::exchange(*answer, nullptr)(isWhole && kept.size() == count);
            });
    }

private:
    // All studies in the list, also those that a filter hides.
    TArrStudyInfo Listed() const { return OwnStudies(m_browser.Parts().list->AllStudies()); }
    TSendMailForm* SendForm() {
        if (!m_send) m_send = new TSendMailForm(&m_browser);
        return m_send;
    }
    void Show(const TArrStudyInfo& studies) {
        if (studies.isEmpty()) return;
        SendForm()->SetStudies(studies);
        if (ShowInside(*SendForm()) == QDialog::Accepted) m_browser.UntickAndUpdateFlags(studies);
    }

    // Places the window anew each time, since window managers shift a window by its frame when it is shown
    // again.
    int ShowInside(TNyCustomForm& form) {
        form.CenterInRect(m_browser.GetAbsoluteClientRect());
        return form.ShowModal();
    }

    TStudyBrowserForm& m_browser;
    UnpackedFolders m_received{TConfig::GetInstance()->GetInfo()->AttachDir()};
    TSendMailForm* m_send = nullptr;
    TEMailInterface* m_mailbox = nullptr;
};

}  // namespace

void ProvideMail(TStudyBrowserForm& browser) {
    auto* windows = new MailWindows(browser);
    StudyActions& actions = *browser.Actions();
    actions.Provide("btnMail", [windows] { windows->Send(); });
    actions.Provide("miMailSettings", [&browser] { TMailSettingsForm(&browser).ShowModal(); });
    actions.Provide("miAddressBook", [windows] { windows->OpenAddressBook(); });
    BrowserPages* pages = browser.Parts().pages;
    pages->AllowMail();
    // The call is queued, so that the former page is shown again before the mailbox opens.
    QObject::connect(
        pages, &BrowserPages::MailChosen, windows, [windows] { windows->OpenMailbox(); },
        Qt::QueuedConnection);
}
