#pragma once

#include <QString>

/// The reason why a network request has failed (TDCMNetClass::LastError) in the user's language.
QString LocalizedReason(const QString& reason);
/// Translates the reason of a job's failure and keeps the node in front of it: "Night archive (NIGHTSTORE,
/// 10.20.4.12:104): ...".
QString LocalizedNodeReason(const QString& nodeAndReason);
