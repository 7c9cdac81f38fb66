#!/usr/bin/env bash
# The code has the form that .clang-format describes; `clang-format -i FILE...` gives it.
cd "$(dirname "$(readlink -f "$0")")/.." || exit 1
# Other versions write another form.
clang-format --version | grep -q 'version 14\.' || exit 77
find src tests tools bench \( -name '*.h' -o -name '*.cpp' \) -print0 |
    xargs -0 -P "$(nproc)" -n 50 clang-format --dry-run -Werror
