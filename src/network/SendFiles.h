#pragma once

#include <QStringList>

#include "network/DcmNetThreadHandler.h"

/// A job that sends to a node of the settings, with address, titles and syntax filled in. The caller sets its
/// files or rows and its handlers, and adds it to the queue. Null, and a line in the log, when there is no
/// such node. UI thread.
TDcmNetThreadHandler::Job MakeSendJob(const QString& NodeName);

/// Sends files to a node of the settings, as one job in the queue. "IM1.dcm#FRM7", a frame, stands for its
/// file, and every file is sent once. Null when there is nothing to send or no such node. The job's handlers
/// can still be set until the caller returns to the event loop. UI thread.
TDcmNetThreadHandler::Job SendFiles(const QStringList& Files, const QString& NodeName);
