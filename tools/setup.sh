#!/usr/bin/env bash
# Installs the Debian packages that a build needs, and those named as arguments, where the machine lacks them.
set -eu
cd "$(dirname "$0")/.."
mkdir -p build

packages=""
for package in g++ cmake ninja-build ccache "$@"; do
  dpkg-query -W -f='${Status}' "$package" 2> /dev/null | grep -q 'ok installed' || packages="$packages $package"
done
[ -z "$packages" ] && exit 0

sudo=""
[ "$(id -u)" = 0 ] || sudo="sudo"
echo "Installing:$packages"
$sudo apt-get update -qq
# shellcheck disable=SC2086
$sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $packages > build/setup.log 2>&1 ||
  { cat build/setup.log; exit 1; }
