#pragma once

#include <QObject>
#include <functional>

/// For programs with windows: when the system or a user's `kill` asks the program to end (logout, Ctrl+C),
/// calls the handler in the thread that made this object, out of its event loop. Programs that are started
/// meanwhile are not affected. One object at a time.
class QuitSignals : public QObject {
public:
    explicit QuitSignals(std::function<void()> handler, QObject* parent = nullptr);
    ~QuitSignals() override;
};
