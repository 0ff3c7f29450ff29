#!/bin/sh
# update_source.sh LINGO SIGNAL_FILE RESULT
#
# Writes to RESULT the suite's translation source as the tree needs it now: with the texts that are new, without
# those that nothing uses. Prints the calls whose texts could not be found, since they are no literals.
# SIGNAL_FILE is the built list of commands, whose labels and help texts stand unmarked in their tables.
set -eu
lingo=$(realpath "$1")
signal_file=$(realpath "$2")
result=$(realpath "$3")
cd "$(dirname "$0")/../.."

# The log and the backups of the tool stay out of the tree and of the user's home.
HOME=$(mktemp -d)
trap 'rm -r "$HOME"' EXIT
cp share/ktl.lingo-src "$HOME/checked"

# These look up what others have marked or written into a script.
by_variable='base|cfg|common/tesseract|img-name/(builtins/text|index/index_split)|gui/users/user_management'
by_variable="src/($by_variable|gui/(script/parser|signals/hotkey_(file|generate)|editors/programs/signal_file))"
status=0
"$lingo" check "$HOME/checked" src share "$signal_file" >"$HOME/report" || status=$?
grep -E '^(ERROR|WARNING)' "$HOME/report" | grep -vE "$by_variable" || true
[ $status = 0 ] || exit $status

"$lingo" convert -only-used -compact "$HOME/checked" "$HOME/compact"
cmp -s "$HOME/compact" "$result" || cp "$HOME/compact" "$result"
