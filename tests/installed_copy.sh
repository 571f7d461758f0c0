#!/usr/bin/env bash
# Installs the release build, makes the example against that copy in both ways, and lets it read a line.
set -eu
cd "$(dirname "$0")/.."
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT

cmake --install build/release --prefix "$prefix" > /dev/null
cmake -S examples -B "$prefix/example" -G Ninja -DCMAKE_PREFIX_PATH="$prefix" > /dev/null
cmake --build "$prefix/example"

PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name tavorine.pc)")
export PKG_CONFIG_PATH
# shellcheck disable=SC2046
g++ examples/read_ink.cpp $(pkg-config --cflags --libs tavorine) -o "$prefix/read_ink"

library=$(pkg-config --variable=component tavorine)
models=$(pkg-config --variable=models tavorine)
for program in "$prefix/example/read_ink" "$prefix/read_ink"; do
  text=$("$program" "$library" "$models/latin_words.res" "$models/english.res" < samples/sentence.txt)
  [ "$text" = "No one will see them." ] || { echo "the installed copy reads \"$text\""; exit 1; }
done
echo "The installed copy works."
