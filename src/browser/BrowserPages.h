#pragma once

#include <QTabWidget>

#include "browser/studies/StudyColumns.h"

class FolderPage;
class QListWidget;
class TCustomSettings;

/// PControl: where studies are looked for. The pages only hold their places; what is searched or scanned is
/// up to the browser.
class BrowserPages : public QTabWidget {
    Q_OBJECT
public:
    explicit BrowserPages(QWidget* parent = nullptr);

    BrowserPage Page() const { return BrowserPage(currentIndex()); }
    /// A change by the program: nothing is searched, the study list stays.
    void ShowPage(BrowserPage page);
    /// The one that the user has chosen last.
    void ShowChosenPage() { ShowPage(m_chosen); }
    FolderPage* Folders() const { return m_folders; }
    /// Disables the page Database, whose tool tip shows the reason. An empty text enables it again.
    void SetDatabaseProblem(const QString& reason);
    /// Shows the tab Email. It has no page: a click on it emits MailChosen, and the page before stays.
    void AllowMail();

    /// The archives of the settings; those that were ticked stay so.
    void FillArchives();
    bool HasArchives() const;
    QStringList TickedArchives() const;
    void TickOnlyArchive(const QString& name);
    void RestoreSettings(const TCustomSettings& settings);
    void KeepSettings(TCustomSettings& settings) const;

signals:
    void PageChosen(BrowserPage page);  ///< by the user
    void MailChosen();

private:
    QWidget* MakeListPage(const char* pageName, const char* listName, const QString& onlyEntry);

    QListWidget* CheckListBox1;  ///< archives
    FolderPage* m_folders;
    BrowserPage m_chosen = BrowserPage::Database;  ///< chosen last by the user; the next start begins there
    bool m_byCode = false;
    BrowserPage m_shown = BrowserPage::Network;
};
