#!/usr/bin/env bash
# Fails for code that is not formatted as .clang-format says. `clang-format -i FILE...` formats it.
cd "$(dirname "$(readlink -f "$0")")/.." || exit 1
# Other versions format differently.
clang-format --version | grep -q 'version 14\.' || exit 77
find src tests tools bench \( -name '*.h' -o -name '*.cpp' \) -print0 |
    xargs -0 -P "$(nproc)" -n 50 clang-format --dry-run -Werror
