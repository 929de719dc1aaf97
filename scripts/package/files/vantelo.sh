#!/bin/sh
# Starts the version of Vantelo that "current" names, from wherever this file or a link to it was called.
folder=$(dirname "$(readlink -f "$0")")
read -r version < "$folder/current"
version="$folder/versions/$version"
export VANTELO_LAUNCHER="$folder/vantelo"
exec "$version/node" "$version/desktop/dist/installed.js" "$@"
