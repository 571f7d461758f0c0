#!/usr/bin/env bash
# Installs the release build, makes the example against that copy in both ways, and lets it read a line.
# Then the same with the sources as a subdirectory.
set -eu
cd "$(dirname "$0")/.."
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT

cmake --install build/release --prefix "$prefix" > /dev/null
cmake -S examples -B "$prefix/example" -G Ninja -DCMAKE_PREFIX_PATH="$prefix" > /dev/null
cmake --build "$prefix/example"

PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name tavorine.pc)")
export PKG_CONFIG_PATH
# Compiles with the host, as a user does.
compile() {
  # shellcheck disable=SC2046
  g++ "$@" $(pkg-config --cflags --libs tavorine)
}
compile examples/read_ink.cpp -o "$prefix/read_ink"

library=$(pkg-config --variable=component tavorine)
models=$(pkg-config --variable=models tavorine)

# reads PROGRAM... LIBRARY
reads() {
  local text status=0
  text=$("$@" "$models/latin_words.res" "$models/english.res" < samples/sentence.txt) || status=$?
  [ "$status $text" = "0 No one will see them." ] || { echo "$1 reads \"$text\" and ends with $status"; exit 1; }
}
reads "$prefix/example/read_ink" "$library"
reads "$prefix/read_ink" "$library"
cmake --build "$prefix/example" --target read < samples/sentence.txt | grep -x "No one will see them."

# What the installed documents link to is installed, too.
grep -rPo --include='*.md' '\]\(\K(?!https?:)[^)]+' "$prefix" | while IFS=: read -r page link; do
  [ -e "$(dirname "$page")/$link" ] || { echo "$page links to $link"; exit 1; }
done

# refuses TEXT ARGUMENTS...: the example ends with this reason.
refuses() {
  local reason=$1 text
  shift
  if text=$("$prefix/read_ink" "$@" 2>&1 < samples/sentence.txt) || [[ $text != *"$reason"* ]]; then
    echo "expected \"$reason\", got \"$text\""
    exit 1
  fi
}
refuses "cannot open shared object file" "$prefix/libMissing.so" "$models/latin.res"
refuses "does not export TavorineHWR" libm.so.6 "$models/latin.res"
refuses "missing.res: No such file" "$library" "$models/missing.res"

# An application collects ink and reads it back with the installed headers alone.
cat > "$prefix/collect.cpp" << END
#include <host/ink_archive.h>
int main(int, char** arguments) {
  using namespace tavorine::host;
  Engine engine;
  if (!engine.loadComponent(arguments[1])) return 1;
  const RecordedInk ink = {"hello", {{{1, 2}, {3, 4}}}};
  FileArchive file(arguments[2]);
  if (!InkArchive(engine, file).add(ink)) return 2;
  return InkArchive(engine, file).read(0) == ink ? 0 : 3;
}
END
compile "$prefix/collect.cpp" -o "$prefix/collect"
"$prefix/collect" "$library" "$prefix/letters.ink"

# The parts of an application may have a host each. One opens another, which is the example, lets it read and closes it.
# Then the component still knows the engine of the first, be that the program or itself a plugin.
cat > "$prefix/part.cpp" << END
#include <dlfcn.h>
#include <host/engine.h>
#include <tavorine/api.h>
int main(int count, char** arguments) {
  using namespace tavorine;
  host::Engine engine;
  if (!engine.loadComponent(arguments[2])) return 1;
  const host::Object lexicon = engine.create(TypeId::Lexicon);
  void* other = dlopen(arguments[1], RTLD_NOW);
  if (reinterpret_cast<int (*)(int, char**)>(dlsym(other, "main"))(count - 1, arguments + 1) != 0) return 2;
  dlclose(other);
  const CallerText word = {"hello", 5};
  const auto* words = engine.publicTable<LexiconBuilderApi>();
  return words->lexiconAddWords(engine.handle(), lexicon.handle(), 0, &word) ? 0 : 3;
}
END
cat > "$prefix/open.cpp" << END
#include <dlfcn.h>
int main(int count, char** arguments) {
  void* part = dlopen(arguments[1], RTLD_NOW);
  return reinterpret_cast<int (*)(int, char**)>(dlsym(part, "main"))(count - 1, arguments + 1);
}
END
compile -shared -fPIC examples/read_ink.cpp -o "$prefix/example.so"
compile -shared -fPIC "$prefix/part.cpp" -o "$prefix/part.so"
compile "$prefix/part.cpp" -o "$prefix/part"
g++ "$prefix/open.cpp" -o "$prefix/open"
reads "$prefix/part" "$prefix/example.so" "$library"
reads "$prefix/open" "$prefix/part.so" "$prefix/example.so" "$library"
nm -D "$prefix/example/read_ink" | grep -q TavorineEngines ||
  { echo "a program that CMake links does not export its list of engines"; exit 1; }

# As a subdirectory it leaves the user's names and flags alone. The component is optimised also without a build type.
mkdir "$prefix/user"
cat > "$prefix/user/CMakeLists.txt" << END
cmake_minimum_required(VERSION 3.25)
project(User CXX)
add_subdirectory($PWD tavorine)
add_library(core INTERFACE)
add_executable(host $PWD/examples/read_ink.cpp)
target_link_libraries(host Tavorine::host)
file(WRITE \${CMAKE_BINARY_DIR}/models "\${Tavorine_MODELS}")
END
cmake -S "$prefix/user" -B "$prefix/user/build" -G Ninja > /dev/null
command=$(ninja -C "$prefix/user/build" -t commands host | grep -- '-c .*/read_ink.cpp')
[[ $command != *" -W"* && $command != *" -O"* && $command != *"-I$PWD/src"* ]] ||
  { echo "users get our flags: $command"; exit 1; }
command=$(ninja -C "$prefix/user/build" -t commands tavorine/libTavorineHWR.so | grep -- '-c .*/src/component.cpp')
[[ $command == *" -O2 "* ]] || { echo "a component that is not optimised: $command"; exit 1; }

# Unoptimised code inlines nothing, so it also finds calls into the C++ runtime library that the optimiser hides.
cmake "$prefix/user/build" -DCMAKE_BUILD_TYPE=Debug -DCMAKE_CXX_FLAGS_DEBUG=-O0 > /dev/null
cmake --build "$prefix/user/build" --target host > "$prefix/log" || { tail -n 40 "$prefix/log"; exit 1; }
models=$(cat "$prefix/user/build/models")
reads "$prefix/user/build/host" "$prefix/user/build/tavorine/libTavorineHWR.so"
echo "The installed copy works, and so does the subdirectory."
