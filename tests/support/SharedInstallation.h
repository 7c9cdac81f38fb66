#pragma once

#include <functional>

/// Runs a part of a test as one of the users who share a computer: in a process of its own, for which
/// /var/lib holds nothing but an empty data folder for all users and this user's home. Its failures are the
/// test's. False where the kernel lets nobody have such a view.
bool RunInSharedInstallation(const std::function<void()>& test);
