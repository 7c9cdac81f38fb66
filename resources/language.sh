#!/bin/sh
# language.sh FOLDER TARGET: joins the texts of one language, a file for each section, into the language file.
# A section can have several files: Localize.ini, Localize.browser.ini. The sections that every program reads come
# first.
set -e
folder=$1
joined=$2.utf8
present=
: >"$joined"
cd "$folder"
for section in General Localize MessageDialogButtons ExportDialog Steward; do
    ls "$section".ini "$section".*.ini 2>/dev/null || true
done >"$joined.first"
ls | grep '\.ini$' | grep -vxFf "$joined.first" | cat "$joined.first" - | while read -r file; do
    section=${file%%.*}
    if [ "$section" != "$present" ]; then
        printf '[%s]\n' "$section"
        present=$section
    fi
    cat "$file"
done >"$joined"
cd "$OLDPWD"
"$(dirname "$0")/utf16.sh" "$joined" "$2"
rm "$joined" "$joined.first"
