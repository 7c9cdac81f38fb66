#!/usr/bin/env bash
# Installs the Debian packages of packages.txt that are missing and configures the build folder. What cannot work is said
# in one sentence before the work begins.
set -euo pipefail
cd "$(dirname "$(readlink -f "$0")")/.."

log=build/prepare.log
free_for_packages=1500 # MB, downloads included
free_for_build=3000

fail() {
    printf '%s\n' "$@" >&2
    exit 1
}

free_megabytes() { df --output=avail --block-size=1M "$1" | tail -n 1; }

missing_packages() {
    while read -r package _; do
        case "$package" in '' | '#'*) continue ;; esac
        dpkg-query --show --showformat='${db:Status-Status}' "$package" 2>/dev/null | grep -qx installed ||
            echo "$package"
    done <packages.txt
}

install_packages() {
    local as_root=()
    if [ "$(id -u)" -ne 0 ]; then
        command -v sudo >/dev/null && sudo --validate ||
            fail "Packages are missing. An administrator installs them with this command, then start again:" \
                "apt-get install --no-install-recommends $*"
        as_root=(sudo)
    fi
    [ "$(free_megabytes /var)" -ge "$free_for_packages" ] ||
        fail "The packages need $free_for_packages MB below /var; it has $(free_megabytes /var) MB."

    echo "Installing $# packages (the log is $log)"
    "${as_root[@]}" apt-get update --quiet=2 -o APT::Update::Error-Mode=any >>"$log" 2>&1 ||
        fail "The list of packages cannot be read from Debian's server. Is the network there? $log tells more."
    "${as_root[@]}" apt-get install --yes --no-install-recommends --download-only "$@" ||
        fail "The packages could not be downloaded."
    echo "Unpacking them"
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive \
        apt-get install --quiet=2 --yes --no-install-recommends "$@" >>"$log" 2>&1 ||
        fail "The packages could not be installed: $(grep '^E: ' "$log" | tail -n 1) ($log)"
}

[ -z "${SUDO_USER:-}" ] || [ "$SUDO_USER" = root ] ||
    fail "Start it without sudo: it asks for the password where it needs it, and what it builds is to be yours."
mkdir -p build 2>/dev/null && [ -w build ] || fail "$PWD/build cannot be written by $(id -un)."

mapfile -t missing < <(missing_packages)
if [ ${#missing[@]} -gt 0 ]; then
    (. /etc/os-release && [ "$ID-${VERSION_ID:-}" = debian-12 ]) 2>/dev/null ||
        fail "This needs Debian 12, and here is $(. /etc/os-release && echo "$PRETTY_NAME")."
    install_packages "${missing[@]}"
fi

if [ ! -f build/release/build.ninja ]; then
    [ "$(free_megabytes build)" -ge "$free_for_build" ] ||
        fail "The build needs $free_for_build MB; $PWD has $(free_megabytes build) MB."
    cmake --preset release >>"$log" 2>&1 || fail "$(tail -n 20 "$log")" "The build could not be configured."
fi
