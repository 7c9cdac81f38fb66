#pragma once

#include <QStringList>
#include <memory>

#include "network/DCMNetClass.h"

/// The viewer's network client for the DICOM node AET@HOST:PORT, the first of a command's arguments. "--from
/// AET" anywhere behind it gives the client's own title. Removes both from `args`. Throws UsageError.
std::unique_ptr<TDCMNetClass> takeNode(QStringList& args);

/// Returns the value after an option, and removes both from `args`. Empty without the option.
QString takeOption(QStringList& args, const QString& name);

/// Throws Error with the node's name and the reason why the client's last request has failed.
[[noreturn]] void failRequest(const TDCMNetClass& client);
