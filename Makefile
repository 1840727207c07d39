# The commands of a newcomer: each installs what is missing, builds what changed and runs.
#
#   make demo    what the library is for, in one table
#   make test    all tests
#   make bench   speed against one thread and against the machine's limits
#   make install PREFIX=DIR   the libraries and their headers
#   make build   only builds; `make sanitize` runs the tests under the sanitizers
#
# With VOK_MPI=OFF, each does without MPI and the cluster solver.

PRESET = release
BUILD = build/$(PRESET)
JOBS := $(shell nproc)
# The shell reads it from the environment, so that quotes and blanks do no harm. A $ must be doubled for make.
export PREFIX = /usr/local
VOK_MPI = ON
MPI_PACKAGES = $(if $(filter ON,$(VOK_MPI)),mpi)
CONFIGURE = cmake --preset $(PRESET) -G Ninja -DVOK_MPI=$(VOK_MPI)

# One after the other, also with -j: they share a build folder. Ninja uses all cores for each.
.NOTPARALLEL:
.PHONY: demo test bench install build sanitize configured configured-with-tests clean

demo: configured
	@cmake --build $(BUILD) -j $(JOBS) --target examples
	@$(BUILD)/examples/demo

test: build
	@ctest --test-dir $(BUILD) --output-on-failure --no-tests=error -j 2

bench: build
	@for program in $(BUILD)/bench/*_bench; do $$program || exit; done

install: configured
	@cmake --build $(BUILD) -j $(JOBS) --target libraries
	@prefix=$$(realpath -ms -- "$$PREFIX") && cmake --install $(BUILD) --prefix "$$prefix"

sanitize:
	@$(MAKE) --no-print-directory test PRESET=sanitize

build: configured-with-tests
	@cmake --build $(BUILD) -j $(JOBS)

# Tests and benchmarks take packages that the library does without, so a new build folder gets them when they are first
# asked for. One that has them keeps them, for whoever calls ctest there.
configured:
	@tools/install-packages library $(MPI_PACKAGES)
	@$(CONFIGURE) $(if $(wildcard $(BUILD)/build.ninja),,-DBUILD_TESTING=OFF -DVOK_BENCHMARKS=OFF) >/dev/null

configured-with-tests:
	@tools/install-packages library $(MPI_PACKAGES) tests
	@$(CONFIGURE) -DBUILD_TESTING=ON -DVOK_BENCHMARKS=ON >/dev/null

clean:
	rm -rf build
