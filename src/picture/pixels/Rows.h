#pragma once

#include <functional>

/// Calls work(begin, end) until all rows from `first` to before `last` are done, several bands of them at a
/// time on as many processors as are free. Returns when all is done.
void ForRows(int first, int last, const std::function<void(int begin, int end)>& work);
