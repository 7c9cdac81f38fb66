#pragma once

/// Writes into the log what somebody who reads it later needs to know: program, system, versions of what was
/// installed, monitors.
void LogSessionHeader();
