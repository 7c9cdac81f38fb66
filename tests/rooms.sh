#!/usr/bin/env bash
# Only a few rooms, the folders of src, may use each foreign library. The include paths keep the suite's own
# rooms apart, but every room sees the libraries in /usr/include. So this script compares the include lines
# with the rooms that may have them.
set -u
cd "$(dirname "$(readlink -f "$0")")/../src"

failed=0
# only PATTERN ROOM...: prints every include line outside of these rooms that matches.
only() {
    local pattern=$1
    shift
    local found
    found=$(grep -rnE --include='*.h' --include='*.cpp' "^#include [<\"]($pattern)" . |
        grep -vE "^\./($(IFS='|'; echo "$*"))/")
    if [ -n "$found" ]; then
        printf 'Only %s may include these:\n%s\n' "$*" "$found"
        failed=1
    fi
}

only 'dcmtk/' codec toolkit ServerLib Server serveradmin
only 'SQLiteCpp|sqlite3' database registration
only 'tinyxml' core serveradmin
only 'openjpeg' codec
only 'poppler' pdf
only 'cups/' imageview
only 'libburn' platform/disc
only 'sane/' companions
only 'jpeglib' import
only 'libav' movie
only 'zip\.h|curl/|gmime/' exchange
only 'QApplication|QWidget|QtWidgets|QDialog|QMenu|QAction|QPainter|QImage' \
    ui movie pdf picture imageview viewer browser 'network/forms' printing import exchange edition companions serveradmin/steward

# Qt paints with its common thread pool, so other work there would make windows wait.
found=$(grep -rnE --include='*.h' --include='*.cpp' \
    'QThreadPool::globalInstance|QtConcurrent::[a-zA-Z]+(<.*>)?\((\[|[a-zA-Z.]+, \[|$)' .)
if [ -n "$found" ]; then
    printf 'Name a pool of core/Workers.h here:\n%s\n' "$found"
    failed=1
fi

# Pasting something without text ends the program in a QPlainTextEdit, but not in a TTextEdit.
found=$(grep -rnE --include='*.h' --include='*.cpp' 'QPlainTextEdit' . | grep -v '^./ui/')
if [ -n "$found" ]; then
    printf 'The text field of all windows is TTextEdit:\n%s\n' "$found"
    failed=1
fi
exit $failed
