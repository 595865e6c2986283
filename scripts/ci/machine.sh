#!/usr/bin/env bash
# Installs the programs that tests try the project with. Whatever can't be had is left out: its tests are skipped.
set -uo pipefail

PACKAGES=(
  zip unzip p7zip-full libarchive-tools python3 # archives by other makers
  squid nginx-light openssl # what stands between a client and its services
)

missing() { for name in "${PACKAGES[@]}"; do dpkg -s "$name" >/dev/null 2>&1 || echo "$name"; done; }
root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo -n "$@"; fi; }
install() { root env DEBIAN_FRONTEND=noninteractive apt-get -qq -o DPkg::Lock::Timeout=600 install -y --no-install-recommends "$@"; }

wanted=$(missing)
if [ -n "$wanted" ] && command -v apt-get >/dev/null; then
  root apt-get -qq -o Acquire::http::Timeout=20 update
  # One that this system doesn't know would keep all the others away.
  install $wanted || for name in $wanted; do install "$name"; done
fi >/dev/null 2>&1
left=$(missing)
[ -z "$left" ] || echo "Without" $left "(tests that need them are skipped)"
