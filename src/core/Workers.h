#pragma once

#include <QThreadPool>
#include <functional>

/// The threads of the program's own work; the end of the application waits for them. Qt's common pool is left
/// to Qt, which paints with it: whatever is busy or waits there keeps every window waiting.
QThreadPool& Workers();

/// For the parts of one piece of work, which waits for them all. A part waits for nobody.
QThreadPool& PartWorkers();

/// Waits until all work is done; questions to the user have no answer from now on. UI thread, at the end.
void EndWorkers();
bool WorkersAreEnding();

/// Any thread, while the application lives.
void PostToUiThread(std::function<void()> function);
