# The commands of a newcomer: each installs what is missing, builds what changed and runs.
#
#   make demo    what the library is for, in one table
#   make test    all tests
#   make bench   speed against one thread and against the machine's limits
#   make install PREFIX=DIR   the libraries and their headers
#   make build   only builds; `make sanitize` runs the tests under the sanitizers

PRESET = release
BUILD = build/$(PRESET)
JOBS := $(shell nproc)
PREFIX = /usr/local

.PHONY: demo test bench install build sanitize configured packages clean

demo: configured
	@cmake --build $(BUILD) -j $(JOBS) --target examples
	@$(BUILD)/examples/demo

test: build
	@ctest --test-dir $(BUILD) --output-on-failure --no-tests=error -j 2

bench: build
	@for program in $(BUILD)/bench/*_bench; do $$program || exit; done

install: configured
	@cmake --build $(BUILD) -j $(JOBS) --target libraries
	@cmake --install $(BUILD) --prefix $(abspath $(PREFIX))

sanitize:
	@$(MAKE) --no-print-directory test PRESET=sanitize

build: configured
	@cmake --build $(BUILD) -j $(JOBS)

configured: packages
	@test -f $(BUILD)/build.ninja || cmake --preset $(PRESET) -G Ninja

packages:
	@tools/install-packages

clean:
	rm -rf build
