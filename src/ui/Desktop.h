#pragma once

#include <QString>
#include <memory>

class QApplication;
struct TMailSettings;

/// Small functions that need the desktop.

/// Makes the application object of a program with windows. When root has started the program, files are
/// opened as root during this call, since one of root's own files holds the right to the display.
std::unique_ptr<QApplication> OpenDisplay(int& argc, char** argv);

bool IsCtrlDown();
bool IsAltDown();
bool IsShiftDown();

/// Opens the file with the program that belongs to its kind, without waiting. False when there is none.
bool ShellOpenFile(const QString& FileName);

/// How attached pictures are compressed, in the user's language; empty when they are not compressed.
QString GetCompressionString(const TMailSettings& settings);
