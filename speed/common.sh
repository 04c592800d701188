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

# configure_wireguard DEVICE a|b [ENDPOINT]: makes the device of a wireguard-go that end of a pair.
# The keys are those of RFC 7748 section 6.1.
configure_wireguard() {
  local private=(77076d0a7318a57d3c16c17251b26645df4c2f87ebc0992ab177fba51db92c2a
    5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb)
  local public=(8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a
    de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f)
  local own=$([ "$2" = a ] || echo 1)
  await test -S "/var/run/wireguard/$1.sock"
  printf 'set=1\nprivate_key=%s\nlisten_port=2409\npublic_key=%s\n%sallowed_ip=0.0.0.0/0\n\n' \
    "${private[own]}" "${public[1 - own]}" "${3:+endpoint=$3$'\n'}" |
    socat - "UNIX-CONNECT:/var/run/wireguard/$1.sock" | grep -q errno=0
}
