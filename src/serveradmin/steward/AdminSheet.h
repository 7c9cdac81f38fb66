#pragma once

#include <optional>
#include <vector>

#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/steward/CaptionTable.h"
#include "serveradmin/steward/ServerControlDlg.h"
#include "ui/NyForm.h"

class CAdminPage;
class QPushButton;
class QStackedWidget;
class QTreeWidget;

/// Steward's window: a tree of pages at the left, the chosen one at the right.
///
///     m_tree | m_pages
///     -----------------------
///                 Cancel   OK
///
/// The pages work on one configuration. OK writes it to server.xml and restarts the server, when anything has
/// changed; Cancel changes nothing. When there is a password, the window asks for it first. Without it only
/// the server's status is shown.
class CAdminSheet : public TNyCustomForm {
    Q_OBJECT
public:
    explicit CAdminSheet(QWidget* AOwner = nullptr);
    ~CAdminSheet() override;

    DcmConfiguration& Configuration() { return m_config; }
    const CCaptionTable& Captions() const { return m_captions; }

    /// Whether the configuration differs from the file. Entries in the pages count only after OK.
    bool IsModified() const;
    /// Writes server.xml; false after a message. A file that could not be read is kept under another name.
    bool Save();
    /// The path of server.xml. Makes its folder when it is missing.
    static QString GetConfigurationFilePath();

    /// Saves the configuration as it is now, and starts the server with it, or starts it again.
    void RequestServerStart();
    /// True when the server does not run any more.
    bool RequestServerStop();
    /// Makes the server an application (0) or a service (1), at once, even if the window is then closed with
    /// Cancel. True when that is its mode now.
    bool RequestModeSwitch(int mode);

    void UpdateLanguage() override;
    void reject() override;

private:
    void LoadConfiguration();
    std::optional<DcmConfiguration> PresentFile();
    void SetMode(int mode);
    bool MayTakeEffect();
    void AskPassword();
    void MakePages();
    void AddPage(int category, CAdminPage* page, const char* name);
    void SizeToPages();
    CAdminPage* CurrentPage() const;
    void ShowChosenPage();
    void OnOK();
    bool SaveAndRestart();
    bool RunServerControl(ServerControlRequest::Action action, int newMode = 0);

    DcmConfiguration m_config;
    std::optional<DcmConfiguration> m_saved;  ///< the settings in the file; nothing while they are unknown
    bool m_fileIsUnreadable = false;
    const CCaptionTable m_captions;
    bool m_locked = false;

    QTreeWidget* m_tree;
    QStackedWidget* m_pages;
    std::vector<CAdminPage*> m_allPages;  ///< in the order of m_pages
    QPushButton *m_ok, *m_cancel;
};
