#pragma once

#include <QString>

/// A new UID under the installation's root. kind: 2 study, 3 series, 4 SOP instance. Needs the toolkit
/// module; empty without it.
QString GenerateUID(int kind);
/// Whether GenerateUID has made the UID. Captures, reports, presentation states and corrected studies have
/// such UIDs.
bool IsOwnUID(const QString& uid);
/// Whether the text has only digits and dots, 5 to 64 characters, and no dot at either end.
bool IsValidUID(const QString& text);
QString PadAETitle(const QString& title);  ///< exactly 16 characters
int BitDepthToIndex(int bitDepth);         ///< 12, 16, 24 give 1, 2, 3; others 0
