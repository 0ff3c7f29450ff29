#!/usr/bin/env bash
# Builds the programs and starts the workstation with a new job, connected to a simulated scanner that holds a small
# book. Without a display it scans and finalizes that book by itself, and prints where the PDF is.
#
# Each start makes a folder of its own in build/sample, and leaves it there: you may have scanned a book of yours into
# that window. BUILD names another build folder.
set -euo pipefail
cd "$(dirname "$0")"

build=$(realpath -m "${BUILD:-build}")
./packages.sh
cmake -G Ninja -S . -B "$build" >/dev/null
cmake --build "$build" --target programs
bin=$build/bin
pages=12
mkdir -p "$build/sample"
sample=$(mktemp -d "$build/sample/$(date +%F)-XXXX")
echo "All that this start makes lies in $sample"
mkdir "$sample"/{scanner,home}
LC_ALL=C.UTF-8 sample/make_book.sh "$sample/book" # ImageMagick reads no TIFF files in Turkish

started=()
trap 'kill "${started[@]}" 2>/dev/null || true; wait' EXIT

# Runs a command until it succeeds; gives up when the process $1 is gone.
await() {
  local pid=$1
  shift
  until "$@" >/dev/null 2>&1; do
    kill -0 "$pid" 2>/dev/null || { echo "Stopped early: see the logs in $sample" >&2 && exit 1; }
    sleep 0.1
  done
}

# The scanner delivers the files in its folder. It says when a scan begins, and then takes a second, in which the
# page is turned.
turn_pages() {
  local page=0 line
  while IFS= read -r line; do
    [[ $line == *'skvscan entry'* ]] && ln -sfn "../book/$((page++ % pages + 1))" "$sample/scanner/page"
    echo "$line"
  done >"$sample/scanner.log"
}
ln -s ../book/1 "$sample/scanner/page"
ln -s page/{image.jpg,image.tif,preview.jpg} "$sample/scanner"
port=$((20000 + $$ % 10000)) # another start at the same moment looks elsewhere
while (: <"/dev/tcp/127.0.0.1/$port") 2>/dev/null; do ((port++)); done
address=127.0.0.1:$port
(cd "$sample/scanner" && exec "$bin/skv-srv" -port "$address" </dev/null) > >(turn_pages) &
started+=($!)
await $! curl --noproxy "*" -sf "http://$address/cgi/skvinfo"
printf '%s\n' open 'set "pause_after_scan:1"' close >"$sample/scanner.skv"
"$bin/skv" -ip "$address" -skv-script "$sample/scanner.skv" </dev/null >/dev/null

# An account whose own workstation asks for a login needs none here.
export KTL_DATA=$sample/home
# Printing a list makes the home folder, so that the program has no new user to lead through its set-up.
ktl=("$bin/ktl" -home "$sample/home" -cfg "$sample/home")
"${ktl[@]}" -print-err-msg >/dev/null
ktl+=(-no-ask -signal-test-file "$sample/signals")
cat >"$sample/signals" <<EOF
signal-ktl-scanner-select ScannerAddress=$address
signal-ktl-job-create-with-template template=book&debug=1
signal-script-settings-set fileformat:jpeg
signal-ktl-show-ktl
EOF
files=$sample/home/images/book/book

if xdotool getdisplaygeometry &>/dev/null; then
  echo "Scan with the green arrows (F5 one page, F6 a batch), then finalize with the tick (Ctrl+J)."
  echo "The files go to $files"
  "${ktl[@]}" >"$sample/ktl.log"
  exit
fi

for ((page = 1; page <= pages; page++)); do echo signal-ktl-single-scan; done >>"$sample/signals"
printf '%s\n' signal-ktl-finalize signal-exit >>"$sample/signals"
Xvfb -displayfd 3 -screen 0 1366x768x24 -nolisten tcp 3>"$sample/display" 2>/dev/null &
started+=($!)
await $! test -s "$sample/display"
echo "No display: scanning $pages pages and finalizing them unseen."
DISPLAY=:$(<"$sample/display") "${ktl[@]}" >"$sample/ktl.log" &
started=($! "${started[@]}")
wait $!
ls "$files"/*.pdf
