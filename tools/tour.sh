#!/usr/bin/env bash
# What ./run shows first, on the Mac of its sandbox: the client enrols, connects and carries traffic.
# Ends with status 0 only if all of that was so.
set -euo pipefail

fail() {
  echo "The tour ends here: $1" >&2
  exit 1
}

# show EXPECTED COMMAND: types the command, and wants that text in what it prints.
show() {
  local output
  printf '\n$ %s\n' "$2"
  output=$(bash -c "$2" 2>&1) || fail "it failed with: $output"
  echo "$output"
  [[ $output == *"$1"* ]] || fail "that does not say \"$1\""
}

# wait_for EXPECTED COMMAND...
wait_for() {
  local deadline=$((SECONDS + 60))
  until [[ $("${@:2}" 2>&1) == *"$1"* ]]; do
    ((SECONDS < deadline)) || fail "${*:2} still says: $("${@:2}" 2>&1)"
    sleep 0.1
  done
}

# A Mac that has been here before is enrolled already.
if ! vayl-cli registration show &>/dev/null; then
  show Success 'vayl-cli registration token "$(testbed token)"'
  wait_for Organization: vayl-cli registration show
fi
show Success 'vayl-cli connect'
wait_for 'Status update: Connected' vayl-cli status
show Connected 'vayl-cli status'
show 'Your way here: tunnel' 'curl --silent --max-time 30 https://site.example'
show 203.0.113. 'dig +short other.example'
testbed queries | grep -F other.example | tail -n 1 | grep -q '"tunnel"' || fail "the query did not go through the tunnel"
show 'Tunnel Protocol' 'vayl-cli tunnel stats'
