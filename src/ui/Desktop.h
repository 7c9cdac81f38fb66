#pragma once

#include <QString>

struct TMailSettings;

/// Small questions to the desktop.

bool IsCtrlDown();
bool IsAltDown();
bool IsShiftDown();

/// Opens the file with the program that belongs to its kind, without waiting. False when there is none.
bool ShellOpenFile(const QString& FileName);

/// How attached pictures are compressed, in the user's language; empty when they are not.
QString GetCompressionString(const TMailSettings& settings);
