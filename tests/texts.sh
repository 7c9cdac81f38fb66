#!/usr/bin/env bash
# texts.sh GALLERY: the English texts of all windows must stand in resources/Lang/English, or other languages read them
# in English: `gallery --texts` writes what is missing.
set -u
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
"$1" --texts "$folder" || exit 1
diff -r "$folder" "$(dirname "$(readlink -f "$0")")/../resources/Lang/English" | grep -v '^Only in .*resources' &&
    echo 'After a change of texts: build/release/bin/gallery --texts resources/Lang/English' && exit 1
exit 0
