#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/oflog/oflog.h>

/// "orv.dicom.scp": the listener, the storage server and all it does with a received object.
OFLogger getScpLogger();
/// "orv.dicom.scu": requesters and auto-routing.
OFLogger getScuLogger();

/// The text of a system error number for log lines.
const char* GetErrnoText(int number);

/// A log file that rolls over, as an appender; its folder is created.
dcmtk::log4cplus::SharedAppenderPtr MakeLogFileAppender(const OFString& file, long maxSize, int backupCount);

/// Writes `expression` with the number or name of its association or process in front. Nothing is built while
/// the level is off.
#define SCP_LOG(level, id, expression) OFLOG_##level(getScpLogger(), "<" << (id) << "> " << expression)
#define SCU_LOG(level, tag, expression) OFLOG_##level(getScuLogger(), "<" << (tag) << "> " << expression)
