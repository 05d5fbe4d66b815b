#!/usr/bin/env bash
# Installs what is missing, builds the mesher, meshes a pipe flange and writes it to flange.mesh.
# Arguments go to the example: ./demo.sh flange.mesh 0.5 quad_dominant
set -euo pipefail
cd "$(dirname "$0")"
tools/install-packages
cmake -S . -B build/demo -G Ninja -DCMAKE_BUILD_TYPE=Release -DORVEL_TESTS=OFF >/dev/null
cmake --build build/demo --target example_flange
build/demo/examples/example_flange "$@"
