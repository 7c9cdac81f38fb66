#pragma once

#include <QStringList>

class TLogForm;
class TStudyBrowserForm;

/// What tells the viewer's two programs apart. Each of them is built with one of the files beside this.
namespace Edition {

/// First of all in main().
void Begin();

/// What a start asks of the program that runs already.
QStringList Parameters(const QStringList& given);

/// Gives the browser the windows of the rooms beside it.
void Furnish(TStudyBrowserForm& browser, TLogForm& log);

/// What the browser shows when the program was started with nothing to open.
void ShowOwnStudies(TStudyBrowserForm& browser);

}  // namespace Edition
