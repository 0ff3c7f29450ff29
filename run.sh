#!/usr/bin/env bash
# Builds everything and shows what the project can do: the simulated scanner scans a small book, which becomes a PDF.
#
#   ./run.sh [PAGES]       the number of pages, 3 without a word
set -euo pipefail
cd "$(dirname "$0")"

pages=${1:-3}
./packages.sh
cmake -G Ninja -S . -B build >/dev/null
cmake --build build --target programs
bin=$PWD/build/bin
book=$PWD/build/sample-book
rm -rf "$book"
mkdir -p "$book"/{scanner,capture/images}

# The scanner delivers the files in its folder, and listens on this machine only.
port=127.0.0.1:$((20000 + RANDOM % 10000))
(cd "$book/scanner" && exec "$bin/skv-srv" -port "$port" </dev/null >"$book/scanner.log") &
scanner=$!
trap 'kill $scanner 2>/dev/null || true' EXIT
until curl -s "http://$port/cgi/skvinfo" >/dev/null; do
  kill -0 $scanner # ends the script when the scanner is gone
  sleep 0.1
done

names=()
for ((page = 1; page <= pages; page++)); do
  # A sheet with a frame and as many bars as its number.
  bars=()
  for ((bar = 0; bar < page; bar++)); do
    bars+=(-draw "rectangle $((160 + bar % 10 * 90)),$((160 + bar / 10 * 160)) $((210 + bar % 10 * 90)),$((280 + bar / 10 * 160))")
  done
  convert -size 1240x1754 gradient:ivory-gainsboro -density 150 -units PixelsPerInch \
    -fill none -stroke black -strokewidth 4 -draw 'rectangle 80,80 1160,1674' \
    -fill steelblue -stroke none "${bars[@]}" "$book/scanner/image.jpg"
  name=$(printf '%05d' "$page")
  printf '%s\n' open 'set "fileformat:jpeg"' scan "image \"$book/capture/images/$name\"" close >"$book/scan.skv"
  "$bin/skv" -ip "$port" -skv-script "$book/scan.skv" </dev/null >>"$book/scan.log"
  names+=("$name.jpg")
done

"$bin/folpdf" -capturepath "$book/capture" -images images -title "Sample book" -hasxmp -haspdf \
  -outfile "$book/book.pdf" "${names[@]}" >"$book/folpdf.log"
echo "Scanned ${#names[@]} pages: $book/book.pdf"
