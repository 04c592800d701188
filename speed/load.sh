#!/usr/bin/env bash
# What it costs to see how busy the computer is and which programs are to blame, with 1,000 processes,
# against top. Processor time of whole runs, so both pay for their start.
source "$(dirname "$0")/common.sh"

need procps
for _ in {1..1000}; do background sleep infinity; done

# cost COMMAND...: milliseconds of processor time, of 20 runs on average.
cost() {
  local TIMEFORMAT='%U %S'
  { time for _ in {1..20}; do "$@" >/dev/null; done; } 2>&1 | awk '{ printf "%.1f", ($1 + $2) * 1000 / 20 }'
}

report "load of 1,000 processes" "$(cost "$programs/load_meter_sample_speed")" "top" "$(cost top -bn1)" ms
