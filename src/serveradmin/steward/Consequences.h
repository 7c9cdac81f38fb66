#pragma once

#include <QStringList>

class QWidget;

/// What a person has to know before a change takes effect. Each asks only when there is something to lose,
/// with "No" preselected; false: he wants to go back.
namespace Consequences {

/// The server ends, and what it has not sent on yet will not be sent.
bool AcceptLostCopies(QWidget* owner);

/// Studies stay behind in the former image box.
bool AcceptOtherImageBox(QWidget* owner, const QString& former, const QString& now);

/// A folder that the server has used is not there. "Yes" lets it begin with an empty one.
bool AcceptEmptyFolders(QWidget* owner, const QStringList& folders);

}  // namespace Consequences
