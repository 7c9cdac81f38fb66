#!/usr/bin/env bash
# Installs what has been built for all users of this computer: the programs in /opt/Tessaro, images and settings in
# /var/lib/Tessaro, the storage server as a service of its own account. Run as root; once more after each new build.
# Arguments: the users who may work with the images.
set -euo pipefail
cd "$(dirname "$(readlink -f "$0")")/../build/release/bin"

if [ "$(id -u)" -ne 0 ]; then
    echo "Only an administrator can do this." >&2
    exit 1
fi
unset TESSARO_ROOT
programs=/opt/Tessaro data=/var/lib/Tessaro

getent group tessaro >/dev/null || groupadd --system tessaro
getent passwd tessaro >/dev/null ||
    useradd --system --gid tessaro --home-dir "$data" --no-create-home --shell /usr/sbin/nologin tessaro
for user in "$@"; do usermod --append --groups tessaro "$user"; done

# Before anything runs: whoever finds this folder uses it.
install --directory --mode=2770 --owner=tessaro --group=tessaro "$data"
"$programs/Quorin" --stop >/dev/null 2>&1 || true
mkdir --parents "$programs"
find . -maxdepth 1 -name '[A-Z]*' ! -name '*_tests' -exec cp --recursive --remove-destination {} "$programs" \;
chmod --recursive a+rX "$programs"

[ -e "$data/Run/Quorin.service" ] || [ -e /etc/systemd/system/Quorin.service ] || "$programs/Quorin" --install
if [ -d /run/systemd/system ]; then
    systemctl restart Quorin
else
    echo "No systemd runs here: the storage server has to be started after each start of the computer."
fi
echo "What a user received before stays in ~/.local/share/Tessaro and is not shown any more."
echo "Users of the group tessaro start $programs/Tessaro. Who was added just now has to log in again."
