#!/usr/bin/env bash
# windows.sh GALLERY: opens every window of the gallery. None may end the program, even when its lists are asked for the
# data of no row. All English texts must be in resources/Lang/English, or other languages show them in English.
set -u
lang=$(dirname "$(readlink -f "$0")")/../resources/Lang/English
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
"$1" --check >"$folder/log" 2>&1
if [ $? -gt 1 ]; then
    tail "$folder/log"
    exit 1
fi
"$1" --texts "$folder" || exit 1
missing=$(for file in "$folder"/*.ini; do comm -23 <(sort "$file") <(sort "$lang/${file##*/}"); done)
if [ -n "$missing" ]; then
    printf '%s\nTo add them: build/release/bin/gallery --texts resources/Lang/English\n' "$missing"
    exit 1
fi
