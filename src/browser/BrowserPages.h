#pragma once

#include <QTabWidget>

#include "browser/studies/StudyColumns.h"

class FolderPage;
class QListWidget;
class TCustomSettings;

/// PControl: the pages on which the user chooses where studies are looked for. The browser itself searches
/// and scans.
class BrowserPages : public QTabWidget {
    Q_OBJECT
public:
    explicit BrowserPages(QWidget* parent = nullptr);

    BrowserPage Page() const { return BrowserPage(currentIndex()); }
    /// Shows a page that the program needs, without a search. The study list stays.
    void ShowPage(BrowserPage page);
    /// Shows the page that the user has chosen last.
    void ShowChosenPage() { ShowPage(m_chosen); }
    FolderPage* Folders() const { return m_folders; }
    /// Disables the page Database, whose tool tip shows the reason. An empty text enables it again.
    void SetDatabaseProblem(const QString& reason);
    /// Shows the tab Email. It has no page: a click on it emits MailChosen, and the page before stays.
    void AllowMail();

    /// Lists the archives of the settings. Ticked ones stay ticked.
    void FillArchives();
    bool HasArchives() const;
    QStringList TickedArchives() const;
    void TickOnlyArchive(const QString& name);
    void RestoreSettings(const TCustomSettings& settings);
    void KeepSettings(TCustomSettings& settings) const;

signals:
    void PageChosen(BrowserPage page);  ///< the user has chosen this page
    void MailChosen();

private:
    QWidget* MakeListPage(const char* pageName, const char* listName, const QString& onlyEntry);

    QListWidget* CheckListBox1;  ///< the archives, with ticks on those to search
    FolderPage* m_folders;
    BrowserPage m_chosen = BrowserPage::Database;  ///< chosen last by the user; the next start shows it
    bool m_byCode = false;
    BrowserPage m_shown = BrowserPage::Network;
};
