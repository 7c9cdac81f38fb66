#pragma once

#include <QByteArray>
#include <functional>

/// Runs a part of a test as one of the users who share a computer. This happens in another process, for which
/// /var/lib holds only an empty data folder for all users and this user's home. Its failures count for the
/// test. False where the kernel does not let a process have its own /var/lib.
bool RunInSharedInstallation(const std::function<void()>& test);
/// For such a test: makes its process see systemd and an installed service. `systemctl` is what the command
/// does.
void InstallService(const QByteArray& systemctl);
