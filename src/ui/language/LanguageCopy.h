#pragma once

#include <QString>

/// An installation has a copy of its language's file, "custom.ini", in which texts can be edited. Beside it
/// lies the file as it was shipped then, which tells what was edited.

/// Brings the copy up to the file that is shipped now; edited texts stay. A copy without its original gives
/// way to the shipped file and is kept as "custom.ini.old". False when it is damaged: then it is kept under
/// another name, and the shipped file of the chosen language takes its place.
bool RenewLanguageCopy(const QString& copy, const QString& chosenLanguage);
