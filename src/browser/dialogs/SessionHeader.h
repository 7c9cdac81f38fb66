#pragma once

/// Writes program, system, installed versions and monitors into the log, for its later readers.
void LogSessionHeader();
