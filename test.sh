#!/bin/sh
# Everything from a fresh Debian machine: installs what is missing, builds, runs the tests.
#   ./test.sh              the program as users get it
#   ./test.sh --sanitize   under the address and undefined-behaviour sanitizers
set -eu
cd "$(dirname "$0")"
preset=release
[ "${1:-}" != --sanitize ] || preset=sanitize
tools/install-packages
tools/check-includes
tools/build "$preset"
exec ctest --test-dir "build/$preset" --output-on-failure --parallel "$(nproc)"
