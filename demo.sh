#!/usr/bin/env bash
# Installs what is missing, builds the mesher, meshes a pipe flange into flange.mesh and draws it to flange.png.
# With a CAD file it meshes that, options following: ./demo.sh part.step global_physical_size=2
# Else its arguments go to the flange, first a factor on its sizes: ./demo.sh 0.5 element_generation=quad_dominant
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)
example=flange name=flange packages=(libpng-dev)
file=${1:-}
if [[ ${file,,} =~ \.(step|stp|iges|igs|brep)$ ]]; then
  example=part name=$(basename "${file%.*}")
  packages+=(libocct-data-exchange-dev)
fi
"$here/tools/install-packages" "${packages[@]}"
cmake -S "$here" -B "$here/build/demo" -G Ninja -DCMAKE_BUILD_TYPE=Release -DORVEL_TESTS=OFF >/dev/null
cmake --build "$here/build/demo" --target "example_$example" draw_mesh
"$here/build/demo/examples/example_$example" "$@"
"$here/build/demo/draw_mesh" "$name.mesh" "$name.png"
echo "$name.png shows it; red are the open sides"
