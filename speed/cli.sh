#!/usr/bin/env bash
# "vayl-cli status" from start to exit against "ip -j link". It shall take three of those at most.
source "$(dirname "$0")/common.sh"
need hyperfine jq

export PLATFORM_ROOT=$scratch
background unshare --net --mount sh -c 'ip link set lo up alias "platform-root:$PLATFORM_ROOT" && exec "$0"' \
  "$programs/vayl-svc" >/dev/null
await "$programs/vayl-cli" status

# The median, in microseconds.
run_time() {
  hyperfine --shell none --warmup 20 --runs 500 --export-json "$scratch/runs.json" "$1" &>/dev/null
  jq '.results[0].median * 1e6 | round' "$scratch/runs.json"
}
report "vayl-cli status" "$(run_time "'$programs/vayl-cli' status")" "ip -j link" "$(run_time "ip -j link")" µs
