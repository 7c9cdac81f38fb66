#pragma once

#include <QHash>
#include <QObject>
#include <functional>

class QMenu;
class QWidget;
class TStudyBrowserForm;

/// The browser's commands: one table for the menu bar, the tool bar, the context menus and the keys.
///
/// A command whose window belongs to another room, or to a dialog, is hidden until that room hands it over:
///
///     actions->Provide("btnImport", [this] { ShowImport(); });
class StudyActions : public QObject {
    Q_OBJECT
public:
    explicit StudyActions(TStudyBrowserForm* form);

    void Provide(const QString& command, std::function<void()> run);
    bool IsProvided(const QString& command) const { return m_provided.contains(command); }

    /// Buttons of the tool bar; an empty name is a line.
    static QStringList ToolButtons();
    /// Hides the lines of a bar between which nothing is shown.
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
