#pragma once

#include <QString>
#include <memory>

class QApplication;
struct TMailSettings;

/// Small questions to the desktop.

/// The application object of a program with windows. Root's right to the display stands in a file of his own,
/// also when the program has given up being root with files.
std::unique_ptr<QApplication> OpenDisplay(int& argc, char** argv);

bool IsCtrlDown();
bool IsAltDown();
bool IsShiftDown();

/// Opens the file with the program that belongs to its kind, without waiting. False when there is none.
bool ShellOpenFile(const QString& FileName);

/// How attached pictures are compressed, in the user's language; empty when they are not.
QString GetCompressionString(const TMailSettings& settings);
