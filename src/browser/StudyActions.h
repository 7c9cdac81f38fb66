#pragma once

#include <QHash>
#include <QObject>
#include <functional>

class QMenu;
class QWidget;
class TStudyBrowserForm;

/// The browser's commands: one table for the menu bar, the tool bar, the context menus and the keys.
///
/// A command that opens a window of another part of the program is hidden until that part provides it:
///
///     actions->Provide("btnImport", [this] { ShowImport(); });
class StudyActions : public QObject {
    Q_OBJECT
public:
    explicit StudyActions(TStudyBrowserForm* form);

    void Provide(const QString& command, std::function<void()> run);
    bool IsProvided(const QString& command) const { return m_provided.contains(command); }

    /// The names of the tool bar's buttons. An empty name stands for a separator.
    static QStringList ToolButtons();
    /// Hides the separators of a bar that have no visible button before or after them.
    void ArrangeLines(QWidget* bar) const;
    QMenu* StudyPopup() const { return m_studyPopup; }
    QMenu* TreePopup() const { return m_treePopup; }

private:
    struct Entry;
    void AddMenus();
    void AddStudyCommands();
    void AddOtherCommands();
    void AddTreeCommands();
    void Add(const Entry& entry);
    QMenu* MakePopup(const char* name, const QStringList& commands);

    TStudyBrowserForm* m_form;
    QHash<QString, std::function<void()>> m_provided;
    QMenu *m_studyPopup = nullptr, *m_treePopup = nullptr;
};
