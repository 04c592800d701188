# What the comparisons share; each sources it first. README.md says how they are written.

set -euo pipefail
source "$(dirname "${BASH_SOURCE[0]}")/../tools/setup.sh"

programs=$(realpath -m "${PROGRAMS:-build/release}")
scratch=$(mktemp -d)
started=()
patience=10

clean_up() {
  ((${#started[@]} == 0)) || kill "${started[@]}" 2>/dev/null || true
  wait
  rm -rf "$scratch"
}
trap clean_up EXIT

# background COMMAND...: runs until the comparison ends.
background() {
  "$@" &
  started+=($!)
}

# await COMMAND...: until it succeeds, for $patience seconds at most.
await() {
  local deadline=$((SECONDS + patience))
  until "$@" >/dev/null 2>&1; do
    ((SECONDS < deadline)) || { echo "gave up waiting for: $*" >&2; exit 1; }
    sleep 0.02
  done
}

# report NAME OURS PEER THEIRS UNIT
report() {
  awk -v name="$1" -v ours="$2" -v peer="$3" -v theirs="$4" -v unit="$5" 'BEGIN {
    printf "%s: ours %s %s, %s %s %s, ratio %.2f\n", name, ours, unit, peer, theirs, unit, ours / theirs
  }'
}
