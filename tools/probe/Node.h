#pragma once

#include <QStringList>
#include <memory>

#include "network/DCMNetClass.h"

/// The viewer's network client, talking to the DICOM node that stands at the front of a command's arguments:
/// AET@HOST:PORT, with --from AET for the own title anywhere behind it. Leaves in args what belongs to the
/// command itself. Throws UsageError.
std::unique_ptr<TDCMNetClass> takeNode(QStringList& args);

/// The value behind an option, both taken out of args; empty without it.
QString takeOption(QStringList& args, const QString& name);

/// Throws why the client's last request has failed, with the node in front.
[[noreturn]] void failRequest(const TDCMNetClass& client);
