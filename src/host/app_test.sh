#!/bin/bash
# Compiles an app in a project of its own, as the comment in examples/app.cpp says.
set -euo pipefail
root=$(readlink -f "$(dirname "$0")/../..")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder"
ln -s "$root" talvo
cp "$root/examples/app.cpp" main.cpp
sed -n 's|^//   ||p' main.cpp | sed '/^cmake_minimum/,/^target_link/!d' >CMakeLists.txt
eval "$(sed -n 's|^//   \(CXX=.*\) && cmake --build build$|\1|p' main.cpp)" >printed ||
  { cat printed; exit 1; }
cmake --build build --target CMakeFiles/gallery.dir/main.cpp.o -- --quiet
[ -f build/CMakeFiles/gallery.dir/main.cpp.o ]
