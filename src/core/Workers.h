#pragma once

#include <QThreadPool>
#include <functional>

/// The threads of the program's own work; the end of the application waits for them. Qt's common pool is left
/// to Qt, which paints with it: whatever is busy or waits there keeps every window waiting.
QThreadPool& Workers();

/// The threads for the parts of a larger piece of work, which waits for all of them. A part
/// must not wait for other work itself.
QThreadPool& PartWorkers();

/// Waits until all work is done. AskFromBackground gets no more answers meanwhile. UI thread, at the end.
void EndWorkers();
bool WorkersAreEnding();

/// Calls `function` in the UI thread, later. Any thread may ask for it while the application object exists.
void PostToUiThread(std::function<void()> function);
