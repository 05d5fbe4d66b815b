#!/usr/bin/env bash
# Installs what is missing, builds and runs every test. `./test.sh debug` and `./test.sh thread` build with the address
# and undefined-behaviour or with the thread sanitizer; what follows the preset goes to ctest: `./test.sh thread -L threads`
# runs what works on threads.
set -euo pipefail
cd "$(dirname "$0")"
preset=${1:-release}
[ $# -eq 0 ] || shift
tools/install-packages libgtest-dev libbenchmark-dev libpng-dev
cmake --preset "$preset" >/dev/null
cmake --build --preset "$preset"
ctest --preset "$preset" "$@"
