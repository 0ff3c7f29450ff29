#!/usr/bin/env bash
# Builds everything and runs every test.
#
#   ./test.sh                               in build/
#   ./test.sh FOLDER [CMAKE-OPTION...]      elsewhere, with other options
set -euo pipefail
cd "$(dirname "$0")"

folder=${1:-build}
./packages.sh
cmake -G Ninja -S . -B "$folder" "${@:2}" >/dev/null
cmake --build "$folder"
ctest --test-dir "$folder" --output-on-failure --parallel "$(nproc)"
