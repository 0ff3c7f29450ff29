#!/usr/bin/env bash
# Builds everything and runs every test.
#
#   ./test.sh                               in build/
#   ./test.sh FOLDER [CMAKE-OPTION...]      elsewhere, with other options
#   KTL_DELAYS=7 ./test.sh                  with random delays (tests/support/delays.cpp)
set -euo pipefail
cd "$(dirname "$0")"

folder=${1:-build}
./packages.sh
cmake -G Ninja -S . -B "$folder" "${@:2}" >/dev/null
cmake --build "$folder"
if [[ ${KTL_DELAYS:-} ]]; then
  LD_PRELOAD=$(realpath "$folder/tests/support/libtest-delays.so")
  export LD_PRELOAD ASAN_OPTIONS=verify_asan_link_order=0
fi
umask 022 # some tests look at what others may read
# ImageMagick reads no TIFF files in Turkish.
LC_ALL=C.UTF-8 ctest --test-dir "$folder" --output-on-failure --parallel "$(nproc)"
# Why some could not run here.
sed -n '/: Skipped$/{n;s/^/skipped: /p}' "$folder/Testing/Temporary/LastTest.log" | sort | uniq -c
