#!/usr/bin/env bash
# A status request to the daemon against a bare echo over a Unix socket. It shall cost three at most.
source "$(dirname "$0")/common.sh"

export PLATFORM_ROOT=$scratch
background unshare --net --mount sh -c 'ip link set lo up alias "platform-root:$PLATFORM_ROOT" && exec "$0"' \
  "$programs/vayl-svc" >/dev/null
await grep -q "Service started" "$scratch/Library/Application Support/Quorvane/qzvayl_service_log.txt"

speed=$programs/vayl_ipc_status_speed
report "status request" "$("$speed" status)" "bare echo" "$("$speed" echo)" µs
