#!/usr/bin/env bash
# Installs what has been built for all users of this computer: the programs in /opt/Tessaro, images and settings in
# /var/lib/Tessaro, what an administrator sets in /etc/Tessaro, the storage server as a service of its own account. Run
# as root; once more after each new build.
# Arguments: the users who may work with the images.
set -euo pipefail
cd "$(dirname "$(readlink -f "$0")")/../build/release/bin"

if [ "$(id -u)" -ne 0 ]; then
    echo "Only an administrator can do this." >&2
    exit 1
fi
unset TESSARO_ROOT
programs=/opt/Tessaro data=/var/lib/Tessaro administration=/etc/Tessaro

getent group tessaro >/dev/null || groupadd --system tessaro
getent passwd tessaro >/dev/null ||
    useradd --system --gid tessaro --home-dir "$data" --no-create-home --shell /usr/sbin/nologin tessaro
for user in "$@"; do usermod --append --groups tessaro "$user"; done

# Before anything runs: whoever finds this folder uses it.
install --directory --mode=2770 --owner=tessaro --group=tessaro "$data"
# What somebody makes there belongs to all of them, whatever his own umask says.
setfacl --recursive --physical --default --modify u::rwx,g::rwx,o::- "$data"
install --directory --mode=755 "$administration" "$administration/Pellam"
for given in MachineSettings.ini Config/ExternalTools.xml Pellam; do
    [ -z "$(find "$data/$given" -type f -print -quit 2>/dev/null)" ] ||
        echo "$data/$given does not count any more, since every user can write it: what is right belongs in $administration."
done
if [ -d /run/systemd/system ]; then
    systemctl stop Quorin 2>/dev/null || true
else
    runuser --user tessaro -- "$programs/Quorin" --stop >/dev/null 2>&1 || true
fi
mkdir --parents "$programs"
find . -maxdepth 1 -name '[A-Z]*' ! -name '*_tests' -exec cp --recursive --remove-destination {} "$programs" \;
chmod --recursive a+rX "$programs"

# The viewer's place in the menu of the desktop.
install --mode=644 ../../../resources/vendor/icon.png "$programs/Tessaro.png"
install --directory /usr/share/applications
cat >/usr/share/applications/tessaro.desktop <<END
[Desktop Entry]
Type=Application
Name=Tessaro
GenericName=DICOM Viewer
GenericName[de]=DICOM-Betrachter
Exec=$programs/Tessaro
Icon=$programs/Tessaro.png
Categories=Graphics;MedicalSoftware;
END

# The unit of an earlier version is renewed; then it says that the service is there already.
"$programs/Quorin" --install >/dev/null || [ -e "$data/Run/Quorin.service" ] || [ -e /etc/systemd/system/Quorin.service ]
if [ -d /run/systemd/system ]; then
    systemctl restart Quorin
else
    start=(setpriv --reuid=tessaro --regid=tessaro --init-groups --inh-caps=+net_bind_service
        --ambient-caps=+net_bind_service -- "$programs/Quorin" --console)
    setsid "${start[@]}" </dev/null >/dev/null 2>&1 &
    echo "No systemd runs here. After each start of the computer root has to start the storage server:"
    echo "${start[*]}"
fi
echo "What a user received before stays in ~/.local/share/Tessaro and is not shown any more."
echo "Users of the group tessaro start $programs/Tessaro. Who was added just now has to log in again."
