#pragma once

#include <QWidget>

class QFileSystemModel;
class QLineEdit;
class QMenu;
class QTimer;
class QTreeView;

/// The page Filesystem: a folder is chosen in the tree or typed.
class FolderPage : public QWidget {
    Q_OBJECT
public:
    explicit FolderPage(QWidget* parent = nullptr);

    QString Folder() const;
    /// Shows the folder in the tree as soon as it has been read from the disc. Nothing is scanned.
    void ShowFolder(const QString& path);
    void RefreshTree();
    /// Sets the menu for a right click in the tree.
    void SetMenu(QMenu* menu) { TreePopup = menu; }
    void SetScanRuns(bool runs) { m_scanRuns = runs; }
    /// Begins to read folders. Only the page that is shown does so.
    void Activate();

signals:
    void ScanWanted(const QString& folder);
    void CancelWanted();  ///< Escape while a scan runs

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void Leave();
    void TreeChanged();
    void PathTyped(const QString& text);
    void ApplyTypedPath();
    void ScrollToFolder();

    QLineEdit* edFileSystemPath;
    QTreeView* ShellTree;
    QFileSystemModel* m_folders = nullptr;
    QMenu* TreePopup = nullptr;
    QTimer* m_scroll;
    QString m_wanted;  ///< the folder to show when it has been read from the disc
    QString m_before;  ///< the folder that was shown when typing began
    bool m_scanRuns = false;
    bool m_typing = false;  ///< the user is typing a path, which the tree must not overwrite
};
