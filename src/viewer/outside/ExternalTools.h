#pragma once

#include <QObject>

#include "exchange/tools/ToolHandOver.h"
#include "viewer/ViewerParts.h"

class QAction;
class QMenu;

/// Hands images to the outside programs that the installation names, and lets the user name them.
class ExternalTools : public QObject {
public:
    explicit ExternalTools(const ViewerParts& parts);

private:
    void BuildExternalToolMenu();
    void UpdateEntries();
    /// Why the program cannot be called now; empty when it can.
    QString Obstacle(const TExtToolConfig& config) const;
    void CallExternalTool(const QString& name);
    QStringList FilesOf(TTransferLevel level) const;
    void ShowExternalToolConfiguration();

    const ViewerParts m_parts;
    TExtToolConfigSetup ExternalConfigSetup;
    QMenu* PostProcPopup;
    QList<QAction*> m_entries;
};
