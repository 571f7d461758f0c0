# Two commands do everything on a fresh Debian 12 machine: `make demo` and `make test`.

PRESETS := release debug arm
JOBS ?= $(shell nproc)
CTEST := ctest --output-on-failure -j$(JOBS)

.PHONY: all demo test test-checked test-arm bench format tidy setup clean $(PRESETS)

all: release

# What is missing on the machine comes from the distribution's packages.
setup:
	@tools/setup.sh

$(PRESETS): setup
	@cmake --preset $@ > build/$@.log 2>&1 || { cat build/$@.log; exit 1; }
	@cmake --build build/$@ -j$(JOBS)

# Reads a sample of handwriting through the built library.
demo: release
	@build/release/tools/demo $(INK)

# The whole suite, once as shipped and once with address and undefined-behaviour checks.
test: release test-checked
	$(CTEST) --test-dir build/release

test-checked: debug
	$(CTEST) --test-dir build/debug

# The same tests on 32-bit ARM, under the user-mode emulator.
test-arm: arm
	$(CTEST) --test-dir build/arm

bench: release
	@for program in build/release/tools/*_bench; do $$program; done

format:
	@tools/setup.sh clang-format
	@git ls-files '*.cpp' '*.h' | grep -v character_tables | xargs clang-format -i

tidy: release
	@tools/setup.sh clang-tidy
	@git ls-files 'src/*.cpp' 'host/*.cpp' | xargs -P$(JOBS) -n4 clang-tidy --quiet -p build/release

clean:
	rm -rf build
