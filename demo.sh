#!/usr/bin/env bash
# Installs what is missing, builds the mesher, meshes a pipe flange and writes it to flange.mesh.
# With a CAD file it meshes that, options following: ./demo.sh part.step global_physical_size=2
# Else its arguments go to the flange: ./demo.sh flange.mesh 0.5 quad_dominant
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)
example=flange packages=()
if [[ ${1:-} =~ \.(step|stp|iges|igs|brep|STEP|STP|IGES|IGS|BREP)$ ]]; then
  example=part packages=(libocct-data-exchange-dev)
fi
"$here/tools/install-packages" "${packages[@]}"
cmake -S "$here" -B "$here/build/demo" -G Ninja -DCMAKE_BUILD_TYPE=Release -DORVEL_TESTS=OFF >/dev/null
cmake --build "$here/build/demo" --target example_$example
"$here/build/demo/examples/example_$example" "$@"
