#pragma once

#include <QStringList>
#include <memory>

#include "network/DCMNetClass.h"

/// The viewer's network client for the DICOM node AET@HOST:PORT, the first of a command's arguments. "--from
/// AET" anywhere behind it gives the client's own title. Removes both from `args`. Throws UsageError.
std::unique_ptr<TDCMNetClass> takeNode(QStringList& args);

/// The value behind an option, both taken out of args; empty without it.
QString takeOption(QStringList& args, const QString& name);

/// Throws why the client's last request has failed, with the node in front.
[[noreturn]] void failRequest(const TDCMNetClass& client);
