#pragma once

#include <QThreadPool>

/// The threads of the program's own work; the end of the application waits for them. Qt's common pool is left
/// to Qt, which paints with it: whatever is busy or waits there keeps every window waiting.
QThreadPool& Workers();

/// For the parts of one piece of work, which waits for them all. A part waits for nobody.
QThreadPool& PartWorkers();
