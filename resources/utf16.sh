#!/bin/sh
# utf16.sh SOURCE TARGET: a UTF-8 text as UTF-16 little endian with its mark, lines ended by CR LF.
set -e
{
    printf '\377\376'
    sed 's/$/\r/' "$1" | iconv -f UTF-8 -t UTF-16LE
} >"$2.new"
mv "$2.new" "$2"
