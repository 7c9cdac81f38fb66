#include "ui/CommandTable.h"

#include <QActionGroup>
#include <QApplication>
#include <QMenu>
#include <QMenuBar>
#include <QPointer>
#include <QWidgetAction>
#include <algorithm>

#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/language/Texts.h"

CommandTable::CommandTable(QWidget* window, Keys keys) : QObject(window), m_window(window), m_keys(keys) {}

QAction* CommandTable::Add(const Command& command) {
    auto* action = new QAction(this);
    action->setObjectName(command.names.value(0));
    for (const QString& name : command.names) {
        Q_ASSERT_X(!m_byName.contains(name.toLower()), "CommandTable::Add", qPrintable(name));
        m_byName.insert(name.toLower(), action);
    }
    Entry entry{command.names,
                command.enabled,
                command.checked,
                command.caption,
                command.hint,
                command.shortCaption,
                {}};
    entry.key = command.key;
    m_entries.insert(action, entry);
    m_actions << action;

    if (!command.icon.isEmpty()) action->setIcon(NyIcon(command.icon));
    if (m_keys == Keys::Shortcuts) action->setShortcut(command.key);
    action->setCheckable(command.checked || !command.group.isEmpty());
    action->setIconVisibleInMenu(!action->isCheckable());  // the check mark takes the icon's place
    if (!command.group.isEmpty()) Group(command.group)->addAction(action);
    ShowTexts(action);
    RefreshAction(action);

    connect(action, &QAction::triggered, this, [this, action, run = command.run] { Run(action, run); });
    if (!command.menu.isEmpty()) Menu(command.menu)->addAction(action);
    m_window->addAction(action);
    return action;
}

QAction* CommandTable::Find(const QString& name) const {
    return m_byName.value(name.toLower());
}

QStringList CommandTable::Names(const QAction* action) const {
    return m_entries.value(action).names;
}

QMenu* CommandTable::AddMenu(const QString& name, const QString& caption, const QString& parent, bool popup) {
    QMenu* menu = m_menuByName.value(name.toLower());
    if (!menu) {
        menu = new QMenu(m_window);
        menu->setObjectName(name);
        menu->setToolTipsVisible(true);
        connect(menu, &QMenu::aboutToShow, this, &CommandTable::Refresh);
        m_menuByName.insert(name.toLower(), menu);
        m_menus << menu;
        if (!parent.isEmpty())
            Menu(parent)->addMenu(menu);
        else if (!popup)
            m_topMenus << menu;
    }
    menu->setTitle(caption);
    return menu;
}

QMenu* CommandTable::Menu(const QString& name) {
    QMenu* menu = m_menuByName.value(name.toLower());
    return menu ? menu : AddMenu(name, name);
}

QAction* CommandTable::AddSeparator(const QString& menu, const QString& heading, const QString& name) {
    QAction* line = Menu(menu)->addSeparator();
    if (heading.isEmpty()) return line;
    auto* title = new QWidgetAction(Menu(menu));
    title->setDefaultWidget(MakeLabel("menu", heading, name));
    title->setEnabled(false);
    Menu(menu)->addAction(title);
    return title;
}

void CommandTable::FillMenuBar(QMenuBar* bar) const {
    for (QMenu* menu : m_topMenus) bar->addMenu(menu);
}

QStringList CommandTable::MenuPath(const QAction* action) const {
    QStringList path;
    for (const QAction* entry = action; entry;) {
        const auto holds = [entry](const QMenu* menu) { return menu->actions().contains(entry); };
        const auto menu = std::find_if(m_menus.begin(), m_menus.end(), holds);
        if (menu == m_menus.end()) break;
        path.prepend(WithoutAccessKey((*menu)->title()));
        entry = (*menu)->menuAction();
    }
    return path;
}

void CommandTable::Refresh() {
    for (QAction* action : std::as_const(m_actions)) RefreshAction(action);
}

QString CommandTable::Caption(const QAction* action) {
    return action->text().section('\t', 0, 0);
}

void CommandTable::SetCaption(QAction* action, const QString& caption) {
    m_entries[action].caption = caption;
    ShowTexts(action);
}

QString CommandTable::Hint(const QAction* action) const {
    return m_entries.value(action).hint;
}

void CommandTable::SetHint(QAction* action, const QString& hint) {
    m_entries[action].hint = hint;
    ShowTexts(action);
}

QString CommandTable::ShortCaption(const QAction* action) const {
    return m_entries.value(action).shortCaption;
}

void CommandTable::SetShortCaption(QAction* action, const QString& shortCaption) {
    m_entries[action].shortCaption = shortCaption;
    ShowTexts(action);
}

QAction* CommandTable::WithKey(const QKeySequence& key) const {
    QAction* found = nullptr;
    for (QAction* action : m_actions) {
        if (key.isEmpty() || m_entries.constFind(action)->key != key) continue;
        if (action->isEnabled()) return action;
        if (!found) found = action;
    }
    return found;
}

QString CommandTable::UseOf(const QKeySequence& key) const {
    if (const QAction* action = WithKey(key)) return WithoutAccessKey(Caption(action));
    return OtherKeys ? OtherKeys(key) : QString();
}

// Whether a dialog blocks the window. While a menu is open, the window's keys arrive all the same.
bool CommandTable::IsBlocked() const {
    const QWidget* modal = QApplication::activeModalWidget();
    const QWidget* window = m_window;
    while (window && window != modal) window = window->parentWidget();
    return modal && !window;
}

void CommandTable::Run(QAction* action, const std::function<void()>& run) {
    const QPointer<CommandTable> alive(this);
    // `enabled` is asked again, since a key can arrive before the table was refreshed.
    const auto enabled = m_entries[action].enabled;
    if (run && !IsBlocked() && (!enabled || enabled())) run();
    if (alive) Refresh();
}

void CommandTable::RefreshAction(QAction* action) {
    // Copies, since `enabled` and `checked` may add commands.
    const auto enabled = m_entries[action].enabled;
    const auto checked = m_entries[action].checked;
    if (enabled) action->setEnabled(enabled());
    if (checked) action->setChecked(checked());
}

void CommandTable::ShowTexts(QAction* action) {
    const Entry& entry = m_entries[action];
    const QString plain = WithoutAccessKey(entry.caption);
    const QString key = entry.key.toString(QKeySequence::NativeText);
    // Menus show the key of a shortcut by themselves.
    action->setText(key.isEmpty() || m_keys == Keys::Shortcuts ? entry.caption : entry.caption + '\t' + key);
    action->setIconText(entry.shortCaption.isEmpty() ? plain : entry.shortCaption);
    QString hint = entry.hint.isEmpty() ? plain : entry.hint;
    if (!key.isEmpty()) hint += QStringLiteral(" (%1)").arg(key);
    action->setToolTip(ToolTipText(hint));
}

QActionGroup* CommandTable::Group(const QString& name) {
    QActionGroup*& group = m_groups[name.toLower()];
    if (!group) {
        group = new QActionGroup(this);
        group->setObjectName(name);
        group->setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);
    }
    return group;
}
