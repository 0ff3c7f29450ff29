#!/usr/bin/env bash
# Installs those of the packages in packages.txt that are missing.
set -euo pipefail
cd "$(dirname "$0")"

as_root=()
[ "$(id -u)" -eq 0 ] || as_root=(sudo)

# Some tests mount a share, and are skipped where that does not work. Where udev does not run, as in a container, only
# root may.
[ ! -e /dev/fuse ] || [ "$(stat -c %a /dev/fuse)" = 666 ] || "${as_root[@]}" chmod 666 /dev/fuse || true
# fusermount3 looks there for what it may release; a minimal system has none.
[ -e /etc/mtab ] || "${as_root[@]}" ln -s /proc/self/mounts /etc/mtab

missing=()
while read -r package; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done < <(grep -v '^#' packages.txt)
[ ${#missing[@]} -eq 0 ] && exit 0

# sudo drops the variables of its caller. Another installation may be at work, such as the system's own updates.
install=("${as_root[@]}" env LC_ALL=C.UTF-8 DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=600)
echo "Installing: ${missing[*]}"
# That option does not make an update wait. One source may be away: when it is needed, the last line fails.
while [[ $("${install[@]}" update -qq |& tee >(cat >&2)) == *'Could not get lock'* ]]; do sleep 5; done
"${install[@]}" install -y -qq --no-install-recommends "${missing[@]}"
