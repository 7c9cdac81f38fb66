#pragma once

#include <functional>

/// Calls the handler when the screen has gone, right before Qt ends the program for it: in the thread of the
/// windows, which still exist, but nothing waits for an event loop any more. One object at a time.
class ScreenLoss {
public:
    explicit ScreenLoss(std::function<void()> handler);
    ~ScreenLoss();
    ScreenLoss(const ScreenLoss&) = delete;
    ScreenLoss& operator=(const ScreenLoss&) = delete;
};
