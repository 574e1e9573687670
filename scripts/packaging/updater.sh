#!/bin/sh
# Installs updates. The application passes the configuration as JSON.
directory=$(dirname "$(readlink -f "$0")")
exec "$directory/node" "$directory/dist/updater/index.js" "$@"
