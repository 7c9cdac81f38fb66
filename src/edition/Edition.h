#pragma once

#include <QStringList>

class TLogForm;
class TStudyBrowserForm;

/// The differences between Tessaro and Pellam. Each program is built with its own file of these functions.
namespace Edition {

/// Call in main() before any folder is used.
void Begin();

/// The parameters that a second start hands to the running program.
QStringList Parameters(const QStringList& given);

/// Gives the study browser the windows that this program has.
void Furnish(TStudyBrowserForm& browser, TLogForm& log);

/// Called when the program was started with nothing to open: Pellam then lists the studies of its disc.
void ShowOwnStudies(TStudyBrowserForm& browser);

}  // namespace Edition
