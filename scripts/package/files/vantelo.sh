#!/bin/sh
# Starts the version of Vantelo that "current" names, from wherever this file or a link to it was called.
program=$0
# Each program that is called here delays the first window.
if [ -L "$0" ] || [ "${0#/}" = "$0" ]; then program=$(readlink -f "$0"); fi
folder=${program%/*}
read -r version < "$folder/current"
version="$folder/versions/$version"
export VANTELO_LAUNCHER="$folder/vantelo"
exec "$version/node" "$version/desktop/dist/installed.js" "$@"
