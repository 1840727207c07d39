# The commands of a newcomer: each installs what is missing, builds what changed and runs.
#
#   make demo    what the library is for, in one table
#   make test    all tests
#   make bench   speed against one thread and against the machine's limits
#   make build   only builds; `make sanitize` runs the tests under the sanitizers

PRESET = release
BUILD = build/$(PRESET)
JOBS := $(shell nproc)

.PHONY: demo test bench build sanitize configured packages clean

demo: configured
	@cmake --build $(BUILD) -j $(JOBS) --target demo
	@$(BUILD)/examples/demo

test: build
	@ctest --test-dir $(BUILD) --output-on-failure --no-tests=error -j 2

bench: build
	@for program in $(BUILD)/bench/*_bench; do $$program || exit; done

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
