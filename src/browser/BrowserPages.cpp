/*
 * Keeps the page on screen apart from the page that the user picked last. Switches run through one
 * handler of currentChanged, and a flag raised around switches made by code keeps these from being
 * announced or remembered as a choice. The archive list is rebuilt from the configuration, while
 * its ticks and the last choice are read from and written to the stored settings.
 */
#include "browser/BrowserPages.h"

#include <QListWidget>
#include <QVBoxLayout>

#include "browser/files/FolderPage.h"
#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/controls/TabControl.h"

BrowserPages::BrowserPages(QWidget* parent) : QTabWidget(parent) {
    setObjectName("PControl");
    setTabBar(new TCEOTabControl);  // its tabs never scroll out of sight
    // The tabs must be added in the order of the BrowserPage values, because pages are cast to tab
    // indexes and back.
    addTab(MakeListPage("tsNetwork", "CheckListBox1", {}), "Network");
    CheckListBox1 = findChild<QListWidget*>("CheckListBox1");
    addTab(MakeListPage("tsDatabase", "CheckListBox2", "Imagebox"), "Database");
    m_folders = new FolderPage;
    m_folders->setObjectName("tsFilesystem");
    addTab(m_folders, "Filesystem");
    addTab(MakePage("tsEmail", new QVBoxLayout), "Email");
    setTabVisible(int(BrowserPage::Email), false);
    // Connected after the tabs are added: the first addTab already changes the current page, which
    // would otherwise count as a choice of the user.
    connect(this, &QTabWidget::currentChanged, this, [this](int page) {
        if (BrowserPage(page) == BrowserPage::Email) {
            // This enters the handler a second time with m_byCode set, so that call ends before
            // PageChosen.
            ShowPage(m_shown);
            if (m_shown == BrowserPage::Filesystem) m_folders->Activate();
            emit MailChosen();
            return;
        }
        m_shown = BrowserPage(page);
        if (m_byCode) return;
        m_chosen = m_shown;
        emit PageChosen(m_chosen);
    });
}

void BrowserPages::AllowMail() {
    setTabVisible(int(BrowserPage::Email), true);
}

QWidget* BrowserPages::MakeListPage(const char* pageName, const char* listName, const QString& onlyEntry) {
    auto* list = new QListWidget;
    list->setObjectName(listName);
    list->setAccessibleName(onlyEntry.isEmpty() ? "Archives" : "Imagebox");
    list->setProperty("framed", true);
    list->setProperty("translated", false);
    if (!onlyEntry.isEmpty()) {
        auto* entry = new QListWidgetItem(onlyEntry, list);
        entry->setCheckState(Qt::Checked);
        list->setEnabled(false);
    }
    auto* content = new QVBoxLayout;
    content->addWidget(list);
    QWidget* page = MakePage(pageName, content);
    page->layout()->setContentsMargins(10, 6, 10, 10);
    return page;
}

void BrowserPages::ShowPage(BrowserPage page) {
    m_byCode = true;
    setCurrentIndex(int(page));
    m_byCode = false;
}

void BrowserPages::SetDatabaseProblem(const QString& reason) {
    m_byCode = true;  // Qt, and not the user, leaves the shown page when it is disabled
    // If the handler runs here, it updates m_shown but not m_chosen, so ShowChosenPage can still
    // return to Database later.
    setTabEnabled(int(BrowserPage::Database), reason.isEmpty());
    m_byCode = false;
    setTabToolTip(int(BrowserPage::Database), reason);
}

void BrowserPages::FillArchives() {
    // Read before clear(), since the ticks exist only in the items. They are carried over by name,
    // not by row.
    const QStringList ticked = TickedArchives();
    CheckListBox1->clear();
    const TDicomSettings* settings = TConfig::GetInstance()->GetInfo()->GetDicomSettings();
    if (!settings) return;
    for (const QString& name : settings->GetArchiveNames()) {
        auto* entry = new QListWidgetItem(name, CheckListBox1);
        entry->setCheckState(ticked.contains(name) ? Qt::Checked : Qt::Unchecked);
    }
}

bool BrowserPages::HasArchives() const {
    return CheckListBox1->count() > 0;
}

QStringList BrowserPages::TickedArchives() const {
    QStringList names;
    for (int row = 0; row < CheckListBox1->count(); ++row)
        if (CheckListBox1->item(row)->checkState() == Qt::Checked) names << CheckListBox1->item(row)->text();
    return names;
}

void BrowserPages::TickOnlyArchive(const QString& name) {
    for (int row = 0; row < CheckListBox1->count(); ++row) {
        QListWidgetItem* entry = CheckListBox1->item(row);
        entry->setCheckState(entry->text() == name ? Qt::Checked : Qt::Unchecked);
    }
}

void BrowserPages::RestoreSettings(const TCustomSettings& settings) {
    FillArchives();
    // Row numbers with a backslash after each: "0\2\" ticks the rows 0 and 2. For a row that the
    // list no longer has, item() gives null and the number is skipped.
    for (const QString& index : settings.ArchiveIndexes.split('\\', Qt::SkipEmptyParts))
        if (QListWidgetItem* entry = CheckListBox1->item(index.toInt())) entry->setCheckState(Qt::Checked);
    const int last = settings.LastQueryTab;
    // Any other number leaves the choice as it was.
    if (last >= 0 && last < int(BrowserPage::Email)) m_chosen = BrowserPage(last);
    ShowPage(m_chosen);
}

void BrowserPages::KeepSettings(TCustomSettings& settings) const {
    settings.ArchiveIndexes.clear();
    for (int row = 0; row < CheckListBox1->count(); ++row)
        if (CheckListBox1->item(row)->checkState() == Qt::Checked)
            settings.ArchiveIndexes += QString::number(row) + '\\';
    // Saves the user's choice, not the current page, which the program may have switched.
    settings.LastQueryTab = int(m_chosen);
}
