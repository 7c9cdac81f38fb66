#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/oflog/oflog.h>

/// The logger "orv.dicom.scp" of the listener, the storage server and all it does with a received object.
OFLogger getScpLogger();
/// The logger "orv.dicom.scu" of requesters and auto-routing.
OFLogger getScuLogger();

/// The text of a system error number for log lines.
const char* GetErrnoText(int number);

/// Makes an appender for a log file that rolls over, and the file's folder.
dcmtk::log4cplus::SharedAppenderPtr MakeLogFileAppender(const OFString& file, long maxSize, int backupCount);

/// Writes `expression` with the number or name of its association or process in front. The text is built only
/// while the level is on.
#define SCP_LOG(level, id, expression) OFLOG_##level(getScpLogger(), "<" << (id) << "> " << expression)
#define SCU_LOG(level, tag, expression) OFLOG_##level(getScuLogger(), "<" << (tag) << "> " << expression)
