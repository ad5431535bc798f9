#!/bin/sh
# Installs what is missing, builds and starts the program. Arguments go to it.
set -eu
cd "$(dirname "$0")"
tools/install-packages
tools/build release PELDO
exec build/release/PELDO "$@"
