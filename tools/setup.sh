#!/usr/bin/env bash
# Installs what the build needs and the machine lacks, and the packages named as arguments, whose commands have the same
# names.
set -eu
cd "$(dirname "$0")/.."
mkdir -p build

packages=""
need() { # need PACKAGE TEST...
  local package=$1
  shift
  "$@" > /dev/null 2>&1 || packages="$packages $package"
}
need g++ command -v g++
need cmake command -v cmake
need ninja-build command -v ninja
need ccache command -v ccache
need g++-arm-linux-gnueabihf command -v arm-linux-gnueabihf-g++
need qemu-user command -v qemu-arm
need googletest test -f /usr/src/googletest/CMakeLists.txt
need libbenchmark-dev test -f /usr/include/benchmark/benchmark.h
for package in "$@"; do need "$package" command -v "$package"; done
[ -z "$packages" ] && exit 0

sudo=""
[ "$(id -u)" = 0 ] || sudo="sudo"
echo "Installing:$packages"
$sudo apt-get update -qq
# shellcheck disable=SC2086
$sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $packages > build/setup.log 2>&1 ||
  { cat build/setup.log; exit 1; }
