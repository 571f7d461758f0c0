# Two commands do everything on a fresh Debian 12 machine: `make demo` and `make test`. Each target installs the
# packages that it needs and builds no more than it runs.

JOBS ?= $(shell nproc)
FUZZ_SECONDS ?= 900
PREFIX ?= /usr/local
CTEST := ctest --output-on-failure --no-tests=error -j$(JOBS)

.PHONY: all demo release debug arm install test test-checked test-arm fuzz bench format tidy clean

# $(call build,PRESET,PACKAGES,TARGETS): no targets means all of them.
define build
	@tools/setup.sh $(2)
	@cmake --preset $(1) > build/$(1).log 2>&1 || { cat build/$(1).log; exit 1; }
	@cmake --build build/$(1) -j$(JOBS) $(if $(3),--target $(3))
endef

all: release

release:
	$(call build,release,googletest libbenchmark-dev libeigen3-dev)

debug:
	$(call build,debug,googletest)

arm:
	$(call build,arm,googletest g++-arm-linux-gnueabihf qemu-user)

# Reads samples of handwriting through the built library.
demo:
	$(call build,release,,demo)
	@build/release/tools/demo $(INK)

# The path may have blanks. A ~ that the caller's shell has left there would stay in quotes.
install:
	$(call build,release,,TavorineHWR TavorineHost)
	cmake --install build/release --prefix "$(PREFIX:~/%=$(HOME)/%)"

# The whole suite, once as shipped and once with address and undefined-behaviour checks; then an installed copy.
test: release test-checked
	$(CTEST) --test-dir build/release
	@tools/setup.sh pkgconf
	tests/installed_copy.sh

test-checked: debug
	$(CTEST) --test-dir build/debug

# The same tests on 32-bit ARM, under the user-mode emulator.
test-arm: arm
	$(CTEST) --test-dir build/arm

# Looks for inputs that break the library, on all cores, and stops at the first (tests/fuzz/target.cpp). The tests leave
# it their stored forms to start from; what it has learnt stays in build/fuzz/corpus for the next time. The widest
# beam rightly asks for some hundred megabytes.
fuzz: release
	$(call build,fuzz,clang-16 libclang-rt-16-dev llvm-16,fuzzer)
	@mkdir -p build/fuzz/corpus
	TAVORINE_SEEDS=$(CURDIR)/build/fuzz/corpus $(CTEST) --test-dir build/release
	ASAN_OPTIONS=handle_sigill=1 build/fuzz/tests/fuzzer build/fuzz/corpus -artifact_prefix=build/fuzz/ -fork=$(JOBS) \
	  -max_total_time=$(FUZZ_SECONDS) -max_len=32768 -entropic=0 -timeout=25 -ignore_timeouts=0 -malloc_limit_mb=1024 \
	  -ignore_ooms=0

bench:
	$(call build,release,libbenchmark-dev,benchmarks)
	@for program in build/release/tools/*_bench; do $$program || exit; done

format:
	@tools/setup.sh clang-format
	@git ls-files '*.cpp' '*.h' | grep -v character_tables | xargs clang-format -i

tidy: release
	@tools/setup.sh clang-tidy
	@git ls-files 'src/*.cpp' 'host/*.cpp' | xargs -P$(JOBS) -n4 clang-tidy --quiet -p build/release

clean:
	rm -rf build
