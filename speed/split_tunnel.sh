#!/usr/bin/env bash
# Applying a split tunnel of 1,000 prefixes, rules and routes, against the system's own tools.
source "$(dirname "$0")/common.sh"

export PLATFORM_ROOT=$scratch
for i in {0..999}; do echo "10.$((i / 100)).$((i % 100 * 2)).0/24"; done >"$scratch/prefixes"
sed 's/.*/route add & dev utun0/' "$scratch/prefixes" >"$scratch/routes"
set=$(paste -sd, "$scratch/prefixes")
cat >"$scratch/rules" <<END
table inet peer {
  chain input { type filter hook input priority filter; ip saddr { $set } drop; }
  chain output { type filter hook output priority filter; ip daddr { $set } drop; }
}
END

ours() { "$programs/split_tunnel_apply_speed" utun0 <"$scratch/prefixes"; }

theirs() {
  local start=${EPOCHREALTIME/[.,]/}
  nft -f "$scratch/rules"
  ip -batch "$scratch/routes"
  awk -v taken=$((${EPOCHREALTIME/[.,]/} - start)) 'BEGIN { print taken / 1000 }'
}

# median SIDE: of 15 runs, each in a network of its own.
median() {
  export -f "$1"
  export programs scratch
  for _ in {1..15}; do
    unshare --user --map-root-user --net bash -ec '
      ip link set lo up alias "platform-root:$PLATFORM_ROOT"
      ip link add utun0 up type veth peer name far
      '"$1"
  done | sort -n | awk 'NR == 8 { printf "%.1f", $1 }'
}

report "1,000 split-tunnel prefixes" "$(median ours)" "nft and ip" "$(median theirs)" ms
