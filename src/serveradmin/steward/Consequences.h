#pragma once

#include <QStringList>

class QWidget;

/// Questions to the user before a change takes effect. Each is asked only when there is something to lose,
/// with "No" preselected. They return false when the user does not want the change.
namespace Consequences {

/// Asks when another image box is chosen, and studies or images to be forwarded stay behind in the former
/// one.
bool AcceptOtherImageBox(QWidget* owner, const QString& former, const QString& now);

/// Asks when a folder that the server has used is missing. "Yes" lets the server begin with an empty one.
bool AcceptEmptyFolders(QWidget* owner, const QStringList& folders);

}  // namespace Consequences
