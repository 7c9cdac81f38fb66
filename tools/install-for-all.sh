#!/usr/bin/env bash
# Installs what has been built for all users of this computer: the programs in /opt/Tessaro, images and settings in
# /var/lib/Tessaro, what an administrator sets in /etc/Tessaro, the storage server as a service of its own account. Run
# as root; once more after each new build.
# Arguments: the users who may work with the images. The first time it asks whose studies move there.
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

copyPrograms() {
    mkdir --parents "$programs"
    find . -maxdepth 1 -name '[A-Z]*' ! -name '*_tests' -exec cp --recursive --remove-destination {} "$programs" \;
    chmod --recursive a+rX "$programs"
}
ownData() { echo "$(getent passwd "$1" | cut --delimiter=: --fields=6)/.local/share/Tessaro"; }
# USER COMMAND...: with nothing of root's environment. Without a UTF-8 locale Qt 6.8
# puts a warning before each answer.
as() {
    local user=$1 id
    id=$(id --user "$user")
    shift
    runuser --user "$user" -- env --ignore-environment LANG=C.UTF-8 PATH="$PATH" USER="$user" \
        XDG_RUNTIME_DIR="/run/user/$id" HOME="$(getent passwd "$user" | cut --delimiter=: --fields=6)" "$@"
}

# Runs when the script ends before anything has moved: the users' own servers go on as before.
running=() installed=() copy=
resumeOwnServers() {
    local user
    [ -z "$copy" ] || rm --recursive --force "$copy"
    for user in "${installed[@]}"; do as "$user" "$programs/Quorin" --install >/dev/null || true; done
    for user in "${running[@]}"; do
        as "$user" systemctl --user start Quorin 2>/dev/null ||
            as "$user" setsid --fork "$programs/Quorin" --console </dev/null >/dev/null 2>&1 || true
    done
}
# Stops the users' own servers. Otherwise they would go on receiving images, which no program would show.
endOwnServers() {
    local user
    for user in "$@"; do
        if pgrep --uid "$user" --exact 'Tessaro|Steward' >/dev/null; then
            echo "Please close Tessaro and Steward of $user first. Nothing has changed." >&2
            exit 1
        fi
    done
    trap resumeOwnServers EXIT
    for user in "$@"; do
        [ -e "$(ownData "$user")/Server/server.xml" ] || continue
        if pgrep --uid "$user" --exact Quorin >/dev/null; then running+=("$user"); fi
        if [[ $(as "$user" "$programs/Quorin" --uninstall 2>&1) == "Service uninstalled."* ]]; then
            installed+=("$user")
        fi
        as "$user" "$programs/Quorin" --stop >/dev/null || {
            echo "The storage server of $user could not be stopped. Nothing has moved." >&2
            exit 1
        }
    done
}

# Gives all that is in the working folder to the users of Tessaro. Root only changes the owner, and follows no link; the
# new owner does the rest. Links keep their owner, since the programs follow those of root.
giveToAll() {
    find . ! -type l -execdir chown --no-dereference tessaro:tessaro {} +
    runuser --user tessaro -- chmod --recursive u=rwX,g=rwX,o= .
    runuser --user tessaro -- find . -type d -exec chmod g+s {} +
    runuser --user tessaro -- setfacl --recursive --physical --default --modify u::rwx,g::rwx,o::- .
}

# Images or database can be in another folder, perhaps on another disc. They stay there and are given to all users on
# request. The name of the folder could lead elsewhere meanwhile, so all is done in the folder that was entered.
giveOtherFolder() ( # OWNER FOLDER
    answer=
    if ! cd -P "$2" 2>/dev/null; then
        echo "$2 is not there. The storage server waits for it."
        exit
    fi
    folder=$(readlink /proc/self/cwd)
    if [ -z "$(find . ! -user "$1" -print -quit)" ]; then
        read -r -p "$folder is needed, too. Shall all that is in there belong to the users of Tessaro? (y/n) " answer
    fi
    if [[ $answer == [yYjJ]* ]]; then giveToAll; fi
    if runuser --user tessaro -- test -w "$folder"; then exit; fi
    echo "The storage server cannot start before the account tessaro can write in $folder. As root:"
    parent=$folder
    printf -v quoted %q "$folder"
    while parent=$(dirname "$parent") && [ "$parent" != / ]; do
        setpriv --reuid=tessaro --regid=tessaro --clear-groups -- test -x "$parent" ||
            printf '  setfacl --modify g:tessaro:x %q\n' "$parent"
    done
    [[ $answer == [yYjJ]* ]] ||
        printf '  %s\n' "chown --recursive --no-dereference tessaro:tessaro $quoted" \
            "chmod --recursive u=rwX,g=rwX,o= $quoted" "find $quoted -type d -exec chmod g+s {} +" \
            "setfacl --recursive --physical --default --modify u::rwx,g::rwx,o::- $quoted"
)

# Gives one user's data to all users, with title and port of his server. The data are moved with his rights, in case the
# name of their folder leads elsewhere by now. The new folder belongs to root afterwards.
moveData() {
    local owner=$1 from new pattern folder folders
    from=$(ownData "$owner")
    usermod --append --groups tessaro "$owner" # also when he was not named: these studies were his
    # His mail account, with its password, stays his own.
    as "$owner" sh -c 'mkdir -p "$HOME/.config/Tessaro" && cp -p "$1/Settings.ini" "$HOME/.config/Tessaro/"' x "$from" \
        2>/dev/null || true
    new=$(mktemp --directory "$data.XXXXXX")
    chown "$owner" "$new"
    if [ "$(stat --format=%d "$from")" = "$(stat --format=%d "$new")" ]; then
        as "$owner" mv --no-target-directory "$from" "$new/data" || true
    else
        echo "Copying $from ..."
        copy=$new
        if ! as "$owner" cp --archive --no-target-directory "$from" "$new/data" ||
            ! as "$owner" diff --recursive --no-dereference --exclude=Run "$from" "$new/data" >/dev/null; then
            echo "$from could not be copied to $data. It is as it was." >&2
            exit 1
        fi
        echo "The original stays in $from."
    fi
    chown root:root "$new"
    if [ -z "$(find "$new/data" -maxdepth 0 -type d -user "$owner" 2>/dev/null)" ]; then
        echo "$from is not a folder of $owner that can move." >&2
        [ -n "$copy" ] || rmdir "$new" 2>/dev/null || echo "What was there lies in $new." >&2
        exit 1
    fi
    trap - EXIT
    mv --no-target-directory "$new/data" "$data"
    rmdir "$new"
    rm --recursive --force "$data/Run"
    (cd "$data" && giveToAll)
    # Not as root, since a link in this folder could lead root to any file.
    pattern=$(printf '%s' "$from" | sed 's/[][\.*^$|]/\\&/g')
    runuser --user tessaro -- sed --in-place \
        -e "s|=\"$pattern/Tessaro_Database/\{0,1\}\"|=\"\"|g" -e "s|=\"$pattern/|=\"$data/|g" \
        -e 's|\(<control [^>]*mode="\)0"|\11"|' "$data/Server/server.xml"
    runuser --user tessaro -- rm --force "$data/Settings.ini" "$data/Server/server.xml.last" "$data/Server/folders"
    mapfile -t folders < <(
        runuser --user tessaro -- grep --only-matching --extended-regexp '(imagebox|database)="/[^"]*"' \
            "$data/Server/server.xml" | cut --delimiter='"' --fields=2 | sort --unique |
            sed "s/&quot;/\"/g; s/&apos;/'/g; s/&lt;/</g; s/&gt;/>/g; s/&amp;/\&/g"
    )
    for folder in "${folders[@]}"; do
        [[ $folder == "$data"/* ]] || giveOtherFolder "$owner" "$folder"
    done
}

# The files of a restored backup can belong to root or to another group.
restored=$(find "$data/" -maxdepth 2 ! -type l \( -user root -o ! -group tessaro \) -print -quit 2>/dev/null || true)
[ -z "$restored" ] || (cd "$data" && giveToAll)

if [ ! -e "$data" ]; then
    copyPrograms
    # Not only the named users run servers of their own. The administrator's own one often runs, too.
    for id in $(ps -C Quorin -o uid=); do
        user=$(id --name --user "$id" 2>/dev/null) || continue # a container's user
        [[ " $* " == *" $user "* ]] || set -- "$@" "$user"
    done
    endOwnServers "$@"
    owners=()
    for user in "$@"; do
        if [ -d "$(ownData "$user")/Tessaro_Database" ] && [ ! -L "$(ownData "$user")" ]; then owners+=("$user"); fi
    done
    chosen=
    if [ ${#owners[@]} -gt 0 ] && [ -t 0 ]; then
        echo "These users have studies of their own: ${owners[*]}"
        read -r -p "Whose shall be there for all? (a name; Enter: nobody's) " chosen
        while [ -n "$chosen" ] && [[ " ${owners[*]} " != *" $chosen "* ]]; do
            read -r -p "One of: ${owners[*]} (Enter: nobody's) " chosen
        done
    fi
    [ -z "$chosen" ] || moveData "$chosen"
    for user in "${owners[@]}"; do
        [ "$user" = "$chosen" ] || echo "The studies of $user stay in $(ownData "$user") and are not shown any more."
    done
fi

trap - EXIT
# Made before any program starts, since a program that finds this folder uses it.
install --directory --mode=2770 --owner=tessaro --group=tessaro "$data"
# All users can write what one of them makes there, whatever his umask is.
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
copyPrograms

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

# For an existing service "--install" reports a failure, although it updates the service. So it is enough that the file
# of the service exists.
"$programs/Quorin" --install >/dev/null || [ -e "$data/Run/Quorin.service" ] || [ -e /etc/systemd/system/Quorin.service ]
if [ -d /run/systemd/system ]; then
    systemctl restart Quorin
else
    start=(setpriv --reuid=tessaro --regid=tessaro --init-groups --inh-caps=+net_bind_service
        --ambient-caps=+net_bind_service -- "$programs/Quorin" --console)
    setsid --fork "${start[@]}" </dev/null >/dev/null 2>&1
    sleep 1 # lets it start before the terminal can be closed
    echo "No systemd runs here. After each start of the computer root has to start the storage server:"
    echo "${start[*]}"
fi
echo "Users of the group tessaro start $programs/Tessaro. Who was added just now has to log in again."
