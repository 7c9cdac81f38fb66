#pragma once

#include <QString>

/// The reason why a network request has failed (TDCMNetClass::LastError) in the user's language.
QString LocalizedReason(const QString& reason);
/// The same behind the node that a job's failure names: "Night archive (NIGHTSTORE, 10.20.4.12:104): ...".
QString LocalizedNodeReason(const QString& nodeAndReason);
