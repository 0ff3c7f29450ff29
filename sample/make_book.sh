#!/usr/bin/env bash
# Sets a small book of twelve pages, A5 at 300 dpi, as the simulated scanner wants them: FOLDER/1 to FOLDER/12 each
# hold image.jpg, image.tif and preview.jpg.
#
#   make_book.sh FOLDER
set -euo pipefail
folder=$1

sentences=(
  'The mill at Harrow Ford stood idle for most of that summer, because the river had sunk below the sill of the weir.'
  'We walked out to it on a Sunday, carrying a basket and a notebook, and found the miller mending sacks in the shade.'
  'He had kept a record of the water for thirty years, in chalk, on the inside of the granary door.'
  'Below the bridge the valley widens, and the road keeps to the higher ground among the orchards.'
  'Nobody in the village could tell us who had planted the alders, though everybody had an opinion.'
  'By evening the wind had gone round to the west, and the swallows were flying low over the stubble.'
  'The ferryman would take no money, but he asked to be put into the book, and so here he is.'
  'There is a stone by the towpath that marks the great flood, and it stands higher than a tall man can reach.'
  'It rained in the night. We lay awake and listened to the wheel beginning, very slowly, to turn.'
  'The last mile runs through reeds, and the sea is heard a long while before it is seen.'
  'Our map was older than the canal, and led us twice into the same farmyard.'
)
chapters=([2]='The Dry Summer' [6]='Among the Orchards' [10]='Down to the Sea')

# Some paragraphs, different ones for each page.
text() {
  local page=$1 count=$2 i
  for ((i = 0; i < count; i++)); do
    ((i == 0 || i % 4)) || printf '     '
    printf '%s ' "${sentences[(page * 3 + i) % ${#sentences[@]}]}"
    ((i % 4 != 3)) || echo
  done | fold -s -w 56
}

# A valley with a river, whose top is at this height.
picture() {
  local top=$1
  echo "translate 220,$top
    fill #cfe3ef rectangle 0,0 1308,760  fill #f3d27a circle 1040,170 1040,250
    fill #8fae8b path 'M0,430 Q300,170 640,400 T1308,330 V760 H0 Z'
    fill #6c9468 path 'M0,560 Q420,420 760,540 T1308,520 V760 H0 Z'
    fill #7fb0d4 path 'M690,500 Q520,600 700,660 T520,760 H860 Q960,660 780,610 T730,515 Z'
    fill #efe6d2 rectangle 250,470 400,580  fill #a4553f polygon 230,470 325,390 420,470
    fill none stroke #3a342a stroke-width 4 rectangle 0,0 1308,760"
}

set_page() {
  local page=$1 out=$folder/$1 body=(-gravity northwest -pointsize 44 -interline-spacing 22) marks
  if ((page == 1)); then
    marks=(-pointsize 120 -annotate +0+420 'Along the River' -pointsize 52 -annotate +0+620 'Notes from a slow journey'
      -draw "$(picture 1000)")
  elif [[ ${chapters[page]:-} ]]; then
    marks=(-pointsize 40 -annotate +0+380 "CHAPTER $((page / 4 + 1))" -pointsize 88 -annotate +0+480 "${chapters[page]}"
      "${body[@]}" -annotate +220+740 "$(text "$page" 9)")
  elif ((page % 4 == 3)); then
    marks=(-draw "$(picture 260)" "${body[@]}" -annotate +220+1120 "$(text "$page" 7)")
  else
    marks=(-pointsize 34 -annotate +0+150 'ALONG THE RIVER' "${body[@]}" -annotate +220+280 "$(text "$page" 12)")
  fi
  ((page == 1)) || marks+=(-gravity south -pointsize 40 -annotate +0+130 "$page")
  mkdir -p "$out"
  convert -size 1748x2480 xc:'#f8f1e3' -font DejaVu-Serif -fill '#3a342a' -gravity north "${marks[@]}" \
    -depth 8 -type TrueColor -units PixelsPerInch -density 300 -compress lzw -write "$out/image.tif" \
    -quality 88 -write "$out/image.jpg" -resize 25% -density 75 "$out/preview.jpg"
}

pids=()
for page in {1..12}; do
  set_page "$page" &
  pids+=($!)
done
for pid in "${pids[@]}"; do wait "$pid"; done
