#!/usr/bin/env bash
# Installs those of the packages in packages.txt that are missing.
set -euo pipefail
cd "$(dirname "$0")"

missing=()
while read -r package; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done < <(grep -v '^#' packages.txt)
[ ${#missing[@]} -eq 0 ] && exit 0

install=(env DEBIAN_FRONTEND=noninteractive apt-get)
[ "$(id -u)" -eq 0 ] || install=(sudo "${install[@]}") # which drops the variables of its caller
echo "Installing: ${missing[*]}"
"${install[@]}" update -qq
"${install[@]}" install -y -qq --no-install-recommends "${missing[@]}"
