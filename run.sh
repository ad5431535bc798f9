#!/bin/sh
# Installs what is missing, builds and starts the program, with its SCPI server on. Arguments go to the program.
set -eu
cd "$(dirname "$0")"
tools/install-packages
tools/build release PELDO
case "$*" in
  *EnableSocket* | *DisableSocket*) ;;
  *) set -- EnableSocket:5025 "$@" ;;
esac
exec build/release/PELDO "$@"
