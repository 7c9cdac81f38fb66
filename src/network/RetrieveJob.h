#pragma once

#include "network/DcmNetThreadHandler.h"

/// The title under which this workstation asks archives.
QString GetCallingAETitle();

/// The title to which archives send: that of the local storage server.
QString GetServerAETitle();

/// A job that brings the ticked rows, each from the node it was found on, to the local storage server, as the
/// settings say. The caller sets its handlers and adds it to the queue. UI thread.
TDcmNetThreadHandler::Job MakeRetrieveJob(const TArrStudyInfo& studies);
