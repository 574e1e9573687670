#!/bin/sh
# Starts the version that updater.cfg names, with its own local services. It lies outside the version directories, so
# that a restart can change the version.
root=$(dirname "$(readlink -f "$0")")
export NUVIKWORK_LAUNCHER=1
# The application ends first, so that it can save.
trap : INT HUP
exec 4>&1
while :; do
  version=$(sed -n 's/^ *"currentVersion": *"\([^"]*\)".*/\1/p' "$root/updater.cfg")
  if [ ! -f "$root/$version/manifest.json" ]; then
    echo "The installation in $root is damaged: it has no version \"$version\". Install the application again." >&2
    exit 1
  fi
  # The application names the arguments for its restart on descriptor 3, and exits with 75.
  next=$(exec "$root/$version/node" "$root/$version/scripts/run.mjs" "$@" 3>&1 >&4 4>&-)
  code=$?
  [ "$code" = 75 ] || exit "$code"
  eval "set -- $next"
done
