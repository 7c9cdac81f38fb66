#!/usr/bin/env bash
# Installs missing Debian packages of packages.txt, configures the build folder, and builds. Arguments go to the build.
# When something cannot work, it says so in one sentence before the work begins.
set -euo pipefail
cd "$(dirname "$(readlink -f "$0")")/.."

log=build/prepare.log
free_for_packages=2000 # MB, downloads included
free_for_build=3000
unfit="],[()&;'\"\`\$#|<>*?" # in a path; CMake's commands, the shell or the linker stumble over them

fail() {
    printf '%s\n' "$@" >&2
    exit 1
}

free_megabytes() { df --output=avail --block-size=1M "$1" | tail -n 1; }

# The name of this system, such as "debian-13".
system() { (. /etc/os-release && echo "$ID-${VERSION_ID:-}") 2>/dev/null; }

missing_packages() {
    while read -r package _; do
        case "$package" in
            '' | '#'*) continue ;;
            '+'*) [ "$(system)" != debian-12 ] || continue ;;
        esac
        dpkg-query --show --showformat='${db:Status-Status}' "${package#+}" 2>/dev/null | grep -qx installed ||
            echo "${package#+}"
    done <packages.txt
}

install_packages() {
    local as_root=() install=(apt-get install --yes --no-install-recommends -o DPkg::Lock::Timeout=600)
    if [ "$(id -u)" -ne 0 ]; then
        as_root=(sudo --prompt="Packages have to be installed ($#). Password of %p: ")
        command -v sudo >/dev/null && "${as_root[@]}" --validate ||
            fail "Packages are missing. An administrator installs them with this command, then start again:" \
                "apt-get install --no-install-recommends $*"
    fi
    [ "$(free_megabytes /var)" -ge "$free_for_packages" ] ||
        fail "The packages need $free_for_packages MB below /var; it has $(free_megabytes /var) MB."

    echo "Installing $# packages (the log is $log)"
    # The update fails without one of the sources, or while another one runs. The packages may be found all the same.
    "${as_root[@]}" apt-get update --quiet=2 >>"$log" 2>&1 || true
    "${as_root[@]}" "${install[@]}" --download-only "$@" ||
        fail "The packages could not be downloaded. Is the network there? $log tells more."
    echo "Unpacking them"
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive "${install[@]}" --quiet=2 "$@" >>"$log" 2>&1 ||
        fail "The packages could not be installed: $(grep '^E: ' "$log" | tail -n 1) ($log)"
}

[ -z "${SUDO_USER:-}" ] || [ "$SUDO_USER" = root ] ||
    fail "Start it without sudo: it asks for the password where it needs it, and what it builds is to be yours."
[[ $PWD != *[$unfit]* ]] || fail "It cannot be built in $PWD. Rename the folder, without any of these: $unfit"
mkdir -p build 2>/dev/null && [ -w build ] || fail "$PWD/build cannot be written by $(id -un)."
exec {lock}<build
flock --nonblock "$lock" || { echo "Waiting for the end of another build" && flock "$lock"; }

mapfile -t missing < <(missing_packages)
if [ ${#missing[@]} -gt 0 ]; then
    [[ $(system) == debian-1[23] ]] ||
        fail "This needs Debian 12 or 13, and here is $(. /etc/os-release && echo "$PRETTY_NAME")."
    install_packages "${missing[@]}"
fi

# The build folder of a copy or of a moved folder still names the former place.
if [ ! -f build/release/build.ninja ] || ! grep -sqxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" build/release/CMakeCache.txt; then
    [ "$(free_megabytes build)" -ge "$free_for_build" ] ||
        fail "The build needs $free_for_build MB; $PWD has $(free_megabytes build) MB."
    rm -f build/release/build.ninja # it is written last, so an interrupted start begins here again
    cmake --fresh --preset release >>"$log" 2>&1 || fail "$(tail -n 20 "$log")" "The build could not be configured."
fi
cmake --build build/release "$@"
