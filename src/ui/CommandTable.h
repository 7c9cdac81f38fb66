#pragma once

#include <QAction>
#include <QHash>
#include <QKeySequence>
#include <QList>
#include <QObject>
#include <QStringList>
#include <functional>

class QActionGroup;
class QMenu;
class QMenuBar;

/// One command of a window. Everything that shows or starts it (menu entry, tool button, context menu, key,
/// shortcut overview, language file) is a view of this entry.
struct Command {
    /// Component names: that of the menu entry, then that of its tool button: "Stack1", "ScrollBtn".
    /// The first becomes the action's objectName; all of them find it.
    QStringList names{};
    QString caption{};  ///< English text of the menu entry, "&" before the access key
    QString hint{};     ///< English tool tip; empty: the caption
    QString icon{};     ///< file name in resources/icons without ending; empty: none
    QString menu{};     ///< name of the menu that has the command; empty: none
    QString group{};    ///< exclusive group, of which one command at most is checked; empty: none
    QKeySequence key{};
    std::function<void()> run{};
    std::function<bool()> enabled{};  ///< empty: always
    std::function<bool()> checked{};  ///< empty: not checkable, unless it has a group
    QString shortCaption{};  ///< below the icon of a tool button, 9 letters at most; empty: the caption
};

/// The commands of one window, each a QAction, and the menus that hold them.
///
/// A click on a checkable command runs it; then `checked` is asked, so that the check mark always tells the
/// truth. A command whose `enabled` says no does not run, whoever triggers it. Both are asked when a menu
/// opens, after each command, and by Refresh.
class CommandTable : public QObject {
    Q_OBJECT
public:
    enum class Keys {
        Shortcuts,  ///< Qt triggers the default keys while the window is active
        Shown       ///< the window handles keys itself; menus only show them
    };

    /// The actions are added to `window`, which owns the table.
    explicit CommandTable(QWidget* window, Keys keys = Keys::Shortcuts);
    void SetKeys(Keys keys) { m_keys = keys; }  ///< before the first command

    /// Adds a command; its names must be new. The action belongs to the table.
    QAction* Add(const Command& command);
    /// The command that has this name, in any capitals; null when there is none.
    QAction* Find(const QString& name) const;
    /// All names of a command, the first being the objectName.
    QStringList Names(const QAction* action) const;
    /// All commands in order of addition, for the shortcut overview, the language file and the test that
    /// triggers each.
    QList<QAction*> All() const { return m_actions; }

    /// Makes a menu, or changes the caption of the menu that has this name. It is in the menu `parent`, else
    /// in the menu bar, unless `popup`.
    QMenu* AddMenu(const QString& name, const QString& caption, const QString& parent = {},
                   bool popup = false);
    /// The menu with this name, which is made when it is missing. Its entries are in order of addition.
    QMenu* Menu(const QString& name);
    /// All menus by name, for the language file.
    QList<QMenu*> Menus() const { return m_menus; }
    /// Adds a line to a menu, and below it a heading when one is given. `name` is that of the heading.
    QAction* AddSeparator(const QString& menu, const QString& heading = {}, const QString& name = {});
    /// Puts the top menus into a menu bar, in order of addition.
    void FillMenuBar(QMenuBar* bar) const;

    /// The captions of the menus that lead to a command, from the menu bar on; empty when it is in none.
    QStringList MenuPath(const QAction* action) const;

    /// Asks `enabled` and `checked` of every command.
    void Refresh();

    /// The texts shown for a command. The language file replaces the English ones that Add was given.
    static QString Caption(const QAction* action);  ///< without the key that menus show beside it
    void SetCaption(QAction* action, const QString& caption);
    QString Hint(const QAction* action) const;
    void SetHint(QAction* action, const QString& hint);
    QString ShortCaption(const QAction* action) const;
    void SetShortCaption(QAction* action, const QString& shortCaption);
    /// The command that shows this key; null when there is none. When there are several, the enabled one.
    QAction* WithKey(const QKeySequence& key) const;
    /// What the window itself does with a key: the caption of a command, else the answer of OtherKeys; empty
    /// when it does not use the key.
    QString UseOf(const QKeySequence& key) const;
    /// Set by a window that handles keys without a command: says what such a key does.
    std::function<QString(const QKeySequence& key)> OtherKeys;

private:
    struct Entry {
        QStringList names;
        std::function<bool()> enabled, checked;
        QString caption, hint, shortCaption;
        QKeySequence key;
    };
    bool IsBlocked() const;
    void Run(QAction* action, const std::function<void()>& run);
    void RefreshAction(QAction* action);
    void ShowTexts(QAction* action);
    QActionGroup* Group(const QString& name);

    QWidget* m_window;
    Keys m_keys;
    QList<QAction*> m_actions;
    QList<QMenu*> m_menus, m_topMenus;
    QHash<const QAction*, Entry> m_entries;
    QHash<QString, QAction*> m_byName;
    QHash<QString, QMenu*> m_menuByName;
    QHash<QString, QActionGroup*> m_groups;
};
