#pragma once

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

/// Calls work(begin, end) until all rows from `first` to before `last` are done, several bands of them at a
/// time on as many processors. Returns when all is done.
template <class Work>
void ForRows(int first, int last, const Work& work) {
    constexpr int band = 64;
    std::atomic<int> next{first};
    const auto run = [&] {
        for (int top = next.fetch_add(band); top < last; top = next.fetch_add(band))
            work(top, std::min(top + band, last));
    };
    const int helpers = std::min((last - first - 1) / band, int(std::thread::hardware_concurrency()) - 1);
    std::vector<std::jthread> threads;
    for (int i = 0; i < helpers; ++i) threads.emplace_back(run);
    run();
}
