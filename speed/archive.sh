#!/usr/bin/env bash
# 500 MiB of logs into the diagnostics archive, against "zip -6". It shall take a quarter more time at
# most, and less than 64 MB of memory.
source "$(dirname "$0")/common.sh"
need zip time

# Lines as the daemon writes them, in 50 files.
mkdir "$scratch/logs"
awk 'BEGIN {
  srand(7)
  for (size = 0; size < 10485760; size += length(line) + 1) {
    line = sprintf("2026-12-26T23:%02d:%02d.%03dZ DEBUG actor_ipc::session: Ipc response: %08x-%04x; Status %d",
                   rand() * 60, rand() * 60, rand() * 1000, rand() * 2^31, rand() * 65536, rand() * 9)
    print line
  }
}' >"$scratch/logs/1.log"
for i in {2..50}; do tac "$scratch/logs/$((i - 1)).log" >"$scratch/logs/$i.log"; done

# measure COMMAND...: seconds and kilobytes.
measure() { command time --format '%e %M' --output "$scratch/cost" "$@" >/dev/null && cat "$scratch/cost"; }

read -r ours memory < <(measure "$programs/vayl_diag_archive_speed" "$scratch/logs" "$scratch/ours.zip")
read -r theirs _ < <(measure zip -6 -q -r "$scratch/theirs.zip" "$scratch/logs")
report "archive of 500 MiB of logs" "$ours" "zip -6" "$theirs" s
report "memory for it" "$((memory / 1000))" "the limit" 64 MB
