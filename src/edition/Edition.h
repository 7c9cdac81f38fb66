#pragma once

#include <QStringList>

class TLogForm;
class TStudyBrowserForm;

/// What tells the viewer's two programs apart. Each of them is built with one of the files beside this.
namespace Edition {

/// First of all in main().
void Begin();

/// What the program opens at its start: what it is given, or what it opens of its own accord.
QStringList Parameters(const QStringList& given);

/// Gives the browser the windows of the rooms beside it.
void Furnish(TStudyBrowserForm& browser, TLogForm& log);

}  // namespace Edition
