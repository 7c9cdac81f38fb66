/*
 * Keeps two copies of the settings, the working one in m_config and the one known to be in the
 * file in m_saved, and decides by comparing them whether there is anything to write. The
 * constructor loads, asks for the password and makes the pages in this order, since each step uses
 * the result of the one before. OK lets the current page check its entries, has the pages write
 * theirs into m_config, and then compares, asks, stops the server, saves and restarts it. The
 * Request methods give the pages the same stop, save and restart steps.
 */
#include "serveradmin/steward/AdminSheet.h"

#include <QDir>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTreeWidget>

#include "core/Files.h"
#include "platform/Folders.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "serveradmin/steward/Consequences.h"
#include "serveradmin/steward/GeneralPages.h"
#include "serveradmin/steward/PasswordDlg.h"
#include "serveradmin/steward/RoutingRulesPage.h"
#include "serveradmin/steward/ServerPages.h"
#include "ui/DialogParts.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"

namespace {

constexpr int treeWidth = 180;
// Stands in PageRole of a category's heading. The numbers of the stack's pages begin at 0, so -1
// never meets one.
constexpr int noPage = -1;

/// The data of an entry of the tree: the numbers of its caption and of its page.
enum Role { CaptionRole = Qt::UserRole, PageRole };

/// Scrolls a page. The area is as large as the page where the screen allows it.
class PageArea : public QScrollArea {
public:
    explicit PageArea(QWidget* page) {
        setWidget(page);
        setWidgetResizable(true);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    }
    // The width of the vertical bar is added beforehand. Without it the bar would take its room
    // from the page, and there is no horizontal bar to reach what is cut off.
    QSize sizeHint() const override { return WithBar(widget()->sizeHint()); }
    // The width stops at the page's own minimum, since nothing scrolls sideways. The height may
    // shrink to 200, because the vertical bar reaches the rest.
    QSize minimumSizeHint() const override {
        constexpr int lowest = 200;
        return WithBar({widget()->minimumSizeHint().width(), lowest});
    }

private:
    QSize WithBar(QSize size) const { return size + QSize(verticalScrollBar()->sizeHint().width(), 0); }
};

}  // namespace

CAdminSheet::CAdminSheet(QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Window | Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint),
      m_tree(new QTreeWidget),
      m_pages(new QStackedWidget) {
    setObjectName("AdminSheet");
    LoadConfiguration();
    AskPassword();

    SetUpTree(m_tree);
    m_tree->setAlternatingRowColors(false);
    m_tree->setHeaderHidden(true);
    m_tree->setItemsExpandable(false);
    m_tree->setRootIsDecorated(false);
    m_tree->setIndentation(12);
    m_tree->setAllColumnsShowFocus(true);
    auto* content = new QHBoxLayout;
    content->setSpacing(0);
    content->addWidget(m_tree);
    content->addWidget(MakeLine(Qt::Vertical));
    content->addWidget(m_pages, 1);
    auto* buttons = new TButtonRow;
    m_cancel = buttons->AddButton("btnCancel", {});
    m_ok = buttons->AddMainButton("btnOK", {});
    // The button takes no focus when it is clicked. Otherwise a number field would lose it, and correct a
    // wrong entry before anybody has seen it.
    m_ok->setFocusPolicy(Qt::TabFocus);
    connect(m_cancel, &QPushButton::clicked, this, &CAdminSheet::reject);
    connect(m_ok, &QPushButton::clicked, this, &CAdminSheet::OnOK);
    LayOutDialog(this, content, buttons);
    content->setContentsMargins(0, 0, 0, 0);

    MakePages();
    // Walks through the tree and m_allPages, so it must follow MakePages. SizeToPages must come
    // later still, as it measures the texts that are set here.
    UpdateLanguage();
    for (CAdminPage* page : m_allPages) page->UpdateControls(true);
    // The connection is queued, since a page may refuse to be left, and the tree cannot go back while it
    // still reports the change.
    connect(m_tree, &QTreeWidget::currentItemChanged, this, &CAdminSheet::ShowChosenPage,
            Qt::QueuedConnection);
    SizeToPages();
    m_tree->setFocus();
}

CAdminSheet::~CAdminSheet() = default;

QString CAdminSheet::GetConfigurationFilePath() {
    const QString folder = QString::fromStdString(GetServerPath());
    QDir().mkpath(folder);
    // The name is appended directly, so this relies on a folder path that ends with a separator.
    return folder + "server.xml";
}

void CAdminSheet::LoadConfiguration() {
    // Asked before loading, so that a failed load can tell an unreadable file, which Save has to
    // keep, from one that was not there at all.
    const bool existed = QFileInfo::exists(GetConfigurationFilePath());
    const bool isLoaded = m_config.LoadOwn();
    if (isLoaded && m_config.GetError().empty()) {
        // Filled only after a load without any error. A partly read file must not pass for the
        // settings that are known to be on the disc.
        m_saved = m_config;
    } else {
        m_fileIsUnreadable = existed;
        ShowMessage(nullptr, {.text = m_captions.GetCaption(101),
                              .details = QString::fromStdString(m_config.GetError()),
                              .type = QMessageBox::Critical});
    }
    int mode = 0;
    // The mode that the server reports goes first, and the installed one is the fallback. Either
    // way the mode that was read from the file is overwritten.
    SetMode(GetServerMode(mode) ? mode : ServerControl::InstalledMode());
}

// The mode takes effect at once, so it never counts as a change that is not saved.
void CAdminSheet::SetMode(int mode) {
    m_config.server.control.mode = mode;
    if (m_saved) m_saved->server.control.mode = mode;
}

void CAdminSheet::AskPassword() {
    if (!m_config.HasPassword()) return;
    CPasswordDlg dialog(m_captions, m_config.GetPassword());
    // Anything but Accepted locks. A cancelled dialog therefore still opens the window, but
    // MakePages then makes the status page alone, and OnOK closes without saving.
    m_locked = dialog.ShowModal() != Accepted;
}

void CAdminSheet::MakePages() {
    auto* status = new CAdminPageGeneralStatus(this);
    // Must be known before the constructor calls UpdateControls(true), which enables the page's
    // buttons by it.
    status->SetLocked(m_locked);
    AddPage(10, status, "status");
    if (!m_locked) {
        AddPage(10, new CAdminPageGeneralPassword(this), "password");
        AddPage(20, new CAdminPageServerGeneral(this), "server");
        AddPage(20, new CAdminPageServerLogging(this), "serverLogging");
        AddPage(20, new CAdminPageServerControl(this), "serverControl");
        AddPage(20, new CAdminPageServerAssocControl(this), "associations");
        AddPage(20, new CAdminPageServerAdvanced(this), "advanced");
        AddPage(30, new CAdminPageOverflowGeneral(this), "overflow");
        AddPage(40, new CAdminPageRoutingGeneral(this), "routing");
        AddPage(40, new CAdminPageRoutingLogging(this), "routingLogging");
        AddPage(40, new CAdminPageRoutingRules(this), "routingRules");
    }
    m_tree->expandAll();
    // The stack shows its first page by itself, so only the tree has to follow. The signal for a
    // change of entry is not connected yet, and ShowChosenPage does not run.
    m_tree->setCurrentItem(m_tree->topLevelItem(0)->child(0));
}

/// Adds a page to the tree. The pages of a category must be added one after the other.
void CAdminSheet::AddPage(int category, CAdminPage* page, const char* name) {
    // Only the last heading is compared. "status" and "password" (both 10) share one, and "server"
    // (20) opens the next; the order 10, 20, 10 would make a second heading for 10. In an empty
    // tree the index is -1 and the result null, so the first page makes a heading too.
    QTreeWidgetItem* parent = m_tree->topLevelItem(m_tree->topLevelItemCount() - 1);
    if (!parent || parent->data(0, CaptionRole) != category) {
        parent = new QTreeWidgetItem(m_tree);
        parent->setData(0, CaptionRole, category);
        parent->setData(0, PageRole, noPage);
        // Leaves out Qt::ItemIsSelectable, so that a heading is not marked like a page. Should one
        // become the current entry all the same, ShowChosenPage ignores it.
        parent->setFlags(Qt::ItemIsEnabled);
        QFont heading;
        heading.setBold(true);
        parent->setFont(0, heading);
    }
    page->setObjectName(name);
    auto* entry = new QTreeWidgetItem(parent);
    entry->setData(0, CaptionRole, page->TitleCaption());
    // The entry remembers the index that the stack gives to the page. m_allPages grows by one in
    // the same call, so the index fits both, and CurrentPage relies on that.
    entry->setData(0, PageRole, m_pages->addWidget(new PageArea(page)));
    m_allPages.push_back(page);
}

void CAdminSheet::SizeToPages() {
    // The cast is needed because QTreeView makes sizeHintForColumn protected, while it is public
    // in QAbstractItemView. Captions of 150 and a bar of 14 make 164, so the tree keeps its 180;
    // captions of 190 make it 204 wide.
    const int captions = static_cast<QAbstractItemView*>(m_tree)->sizeHintForColumn(0) +
                         m_tree->verticalScrollBar()->sizeHint().width();
    m_tree->setFixedWidth(std::max(treeWidth, captions));
    // A page that has not been shown yet does not report that its texts have made it larger.
    for (const CAdminPage* page : m_allPages) page->layout()->activate();
    // Reports the new sizes of the pages upwards. The window's layout is activated after it, so
    // that sizeHint() below already counts them.
    m_pages->updateGeometry();
    layout()->activate();
    constexpr QSize frame(40, 80);  // room for the window's frame and for the bars of the desktop
    // On a screen with 1920 x 1040 available the window gets at most 1880 x 960. PageArea scrolls
    // what does not fit.
    resize(sizeHint().boundedTo(screen()->availableSize() - frame));
    CenterOnMonitorFromMousePosition();
}

void CAdminSheet::UpdateLanguage() {
    setWindowTitle(m_captions.GetCaption(0));
    m_tree->setAccessibleName(windowTitle());
    m_ok->setText(m_captions.GetCaption(1));
    m_cancel->setText(m_captions.GetCaption(2));
    for (QTreeWidgetItemIterator entry(m_tree); *entry; ++entry)
        (*entry)->setText(0, m_captions.GetCaption((*entry)->data(0, CaptionRole).toInt()));
    for (CAdminPage* page : m_allPages) page->SetCaptions();
}

CAdminPage* CAdminSheet::CurrentPage() const {
    // Needs at least one page, since an empty stack has the index -1. MakePages adds the status
    // page in a locked window too.
    return m_allPages[size_t(m_pages->currentIndex())];
}

// Changes the page only when the present one agrees to be left. If it refuses, the tree goes back
// to the entry of the page still shown. That is a change of the entry again and calls this method
// once more, but then the chosen page is already the current one, and it returns at the second
// line.
void CAdminSheet::ShowChosenPage() {
    const QTreeWidgetItem* entry = m_tree->currentItem();
    const int chosen = entry ? entry->data(0, PageRole).toInt() : noPage;
    if (chosen == noPage || chosen == m_pages->currentIndex()) return;
    if (CurrentPage()->OnKillActive()) {
        m_pages->setCurrentIndex(chosen);
        CurrentPage()->OnSetActive();
        return;
    }
    for (QTreeWidgetItemIterator former(m_tree); *former; ++former)
        if ((*former)->data(0, PageRole) == m_pages->currentIndex()) m_tree->setCurrentItem(*former);
}

bool CAdminSheet::IsModified() const {
    // Without m_saved there is nothing to compare with, so the configuration counts as changed: OK
    // tries to write it, and Cancel asks first.
    return !m_saved || !(*m_saved == m_config);
}

// The settings that are in the file now, whoever has changed it since this window opened. Nothing when it
// cannot be read.
std::optional<DcmConfiguration> CAdminSheet::PresentFile() {
    DcmConfiguration file;
    const QString path = GetConfigurationFilePath();
    if (!QFileInfo::exists(path) || !file.Load(path.toStdString())) return {};
    // The mode in effect replaces the one in the file. Otherwise an older mode could come back
    // through Save, or be written again by RequestModeSwitch.
    file.server.control.mode = m_config.server.control.mode;
    return file;
}

bool CAdminSheet::Save() {
    const QString path = GetConfigurationFilePath();
    // Needs both states. Without m_saved it is not known what has been changed here, and without a
    // readable file there is nothing to follow.
    if (const auto present = PresentFile(); m_saved && present) m_config.FollowUnchanged(*m_saved, *present);
    // The unreadable file is put aside before anything is written in its place. An empty result
    // means that this failed; then Save is not tried, and the error set here appears in the
    // message below.
    if (m_fileIsUnreadable && QFileInfo::exists(path) && KeepUnreadableFile(path).isEmpty())
        m_config.SetError("the unreadable file could not be kept");
    else if (m_config.Save(path.toStdString())) {
        m_fileIsUnreadable = false;
        m_saved = m_config;
        return true;
    }
    ShowMessage(this, {.text = QStringLiteral("%1 '%2' (%3)")
                                   .arg(m_captions.GetCaption(102), path,
                                        QString::fromStdString(m_config.GetError())),
                       .type = QMessageBox::Critical});
    return false;
}

void CAdminSheet::OnOK() {
    // There is only the status page, which has nothing to save, so neither the file nor the server
    // is touched.
    if (m_locked) return accept();
    // The current page is enough. ShowChosenPage has asked the others when they were left, and
    // those never shown hold no entries of the user.
    if (!CurrentPage()->OnKillActive()) return;
    for (CAdminPage* page : m_allPages) page->OnApply();
    // A refused question, a server that does not stop or a failed save leaves the window open.
    // What the pages have applied stays in m_config, so the next OK finds it again.
    if (!IsModified() || (MayTakeEffect() && SaveAndRestart())) accept();
}

// Saves only when the server could be stopped. A server that goes on would take the settings at some later
// start, when nobody expects it.
bool CAdminSheet::SaveAndRestart() {
    const bool wasThere = AskServer(PipeIsRunning) != PipeCannotOpen;  // true also when it gives no answer
    if (wasThere && !RunServerControl(ServerControlRequest::Stop)) return false;
    const bool isSaved = Save();
    // A server that was there is started again even when the file could not be written, so that a
    // failed save does not leave it stopped. One that was not there starts only after a save. The
    // result tells about the file alone; a failed restart does not change it.
    if (isSaved || wasThere) RunServerControl(ServerControlRequest::Restart);
    return isSaved;
}

bool CAdminSheet::MayTakeEffect() {
    const auto path = [](const std::string& folder) { return QString::fromStdString(folder); };
    // While the settings in the file are unknown, so is the former image box, and no question is
    // asked.
    return !m_saved || Consequences::AcceptOtherImageBox(this, path(m_saved->ImageBoxFolder()),
                                                         path(m_config.ImageBoxFolder()));
}

void CAdminSheet::reject() {
    // Looks at m_config alone, which differs for example after an OK whose save failed. Entries
    // that a page has not applied yet are dropped without a question.
    if (IsModified() &&
        ShowMessage(this, {.text = m_captions.GetCaption(4),
                           .type = QMessageBox::Question,
                           .buttons = QMessageBox::Yes | QMessageBox::No}) != QMessageBox::Yes)
        return;
    TNyCustomForm::reject();
}

void CAdminSheet::RequestServerStart() {
    const QStringList folders{QString::fromStdString(m_config.ImageBoxFolder()),
                              QString::fromStdString(m_config.DatabaseFolder())};
    if (!Consequences::AcceptEmptyFolders(this, folders)) return;
    // With changes the file must be written first, or the server would start with the old
    // settings. Without any, a plain restart is enough.
    if (IsModified())
        SaveAndRestart();
    else
        RunServerControl(ServerControlRequest::Restart);
}

bool CAdminSheet::RequestServerStop() {
    RunServerControl(ServerControlRequest::Stop);
    // Goes by the server's state and not by the dialog's result, so it is also true when the
    // server had stopped before.
    return !IsServerRunning();
}

bool CAdminSheet::RequestModeSwitch(int mode) {
    RunServerControl(ServerControlRequest::SwitchMode, mode);
    // The mode is read back instead of taken from the argument. After a switch that failed or was
    // cancelled, the former mode therefore stays, and the last line returns false.
    SetMode(ServerControl::InstalledMode());
    // Writes the present file, or m_saved when that cannot be read, with the new mode put in.
    // m_config is not used, so changes that nobody has confirmed with OK stay out of the file.
    // While m_saved is empty nothing is written, and an unreadable file is left alone.
    if (m_saved) PresentFile().value_or(*m_saved).Save(GetConfigurationFilePath().toStdString());
    return m_config.server.control.mode == mode;
}

bool CAdminSheet::RunServerControl(ServerControlRequest::Action action, int newMode) {
    // The second value is the mode in effect, which SetMode keeps in m_config. Only
    // RequestModeSwitch passes a new mode; the other actions leave it at 0.
    ServerControlRequest request{action, m_config.server.control.mode, newMode, {}};
    if (Folders::isMachineWide() && IsModified())
        request.otherwise = "sudo " + Folders::program() + "Steward";
    CServerControlDlg dialog(m_captions, request, this);
    dialog.ShowModal();
    return dialog.HasSucceeded();
}
