#!/usr/bin/env bash
# Builds the given targets (all when none is named) into build/, or into the folder that BUILD_DIR names.
set -euo pipefail
cd "$(dirname "$0")/.."
build=${BUILD_DIR:-build}

export CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=1
# The precompiled header is hundreds of megabytes: its hash is kept, and no preprocessor run loads it twice.
export CCACHE_INODECACHE=1 CCACHE_DEPEND=1
# It differs in each checkout though it holds the same: a sum of its source lets them share what is compiled.
export CCACHE_PCH_EXTSUM=1
# Clang keeps instantiated templates in that header, and so builds three times as fast as GCC.
export CXX=${CXX:-clang++-16}
# With a copied checkout came a build folder that would go on building the original.
home=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$build/CMakeCache.txt" 2>/dev/null || true)
[ -z "$home" ] || [ "$home" -ef . ] || { echo "$build/ was made for $home: delete it here." >&2; exit 1; }
[ -f "$build/build.ninja" ] || cmake -S . -B "$build" -G Ninja >"$build.log" 2>&1 || { cat "$build.log"; exit 1; }
sha1sum setup/precompiled.h | cut -d' ' -f1 | tee "$build"/CMakeFiles/precompiled.dir/cmake_pch.hxx.{gch,pch}.sum >/dev/null
if ! cmake --build "$build" --target "${@:-all}" -- -k 10 >"$build.log" 2>&1; then
    grep -E 'error|Error|undefined' -A3 "$build.log" | head -n 80
    echo "The build failed; all of its output is in $build.log" >&2
    exit 1
fi
grep -E 'warning:' "$build.log" || true
