#!/usr/bin/env bash
# Our tunnels beside wireguard-go: TCP between two namespaces, each end run by the same program. Then
# both without the offloads of devices and UDP sockets, which a Mac lacks: the wireguard-go of Debian 12
# itself, of 2022, knows none.
source "$(dirname "$0")/common.sh"
need iperf3 iputils-ping jq openssl 'wireguard-go>=0.0.20231211' socat

a=speed-a-$$ b=speed-b-$$
our_network=172.16.0 peer_network=172.16.1
trap 'clean_up; ip netns delete $a; ip netns delete $b' EXIT
ip netns add $a
ip netns add $b
ip -n $a link add wire type veth peer name wire netns $b
ip -n $a address add 192.0.2.1/24 dev wire
ip -n $b address add 192.0.2.2/24 dev wire
for host in $a $b; do
  ip -n $host link set lo up
  ip -n $host link set wire up
done
background ip netns exec $b iperf3 --server >/dev/null

# start_end HOST COMMAND...
ends=()
start_end() {
  background ip netns exec "$@"
  ends+=($!)
}

ticks_of_ends() {
  for end in "${ends[@]}"; do cat "/proc/$end/stat"; done | awk '{ ticks += $14 + $15 } END { print ticks }'
}

# bring_up DEVICE_A DEVICE_B NETWORK
bring_up() {
  await ip -n $a address add "$3.1/24" dev "$1"
  await ip -n $b address add "$3.2/24" dev "$2"
  ip -n $a link set "$1" mtu 1280 up
  ip -n $b link set "$2" mtu 1280 up
  await ip netns exec $a ping -c 1 -W 0.2 "$3.2"
}

# carry NETWORK: prints Gbit/s, and the processor seconds of both ends for a GB.
carry() {
  local before
  before=$(ticks_of_ends)
  ip netns exec $a iperf3 --client "$1.2" --time 5 --json >"$scratch/run.json"
  jq -r '.end.sum_received | "\(.bits_per_second) \(.bytes)"' "$scratch/run.json" |
    awk -v ticks=$(($(ticks_of_ends) - before)) -v second="$(getconf CLK_TCK)" \
      '{ printf "%.2f %.2f\n", $1 / 1e9, ticks / second / ($2 / 1e9) }'
}

# Prints the mean in ms, ours and the peer's. Most of it is the waking of idle cores, whose cost
# changes from second to second on a virtual machine: so the two take turns.
round_trips() {
  for _ in $(seq 20); do
    for network in $our_network $peer_network; do
      ip netns exec $a ping -q -c 25 -i 0.01 "$network.2"
    done
  done | awk -F / '/^rtt/ { sum[n++ % 2] += $5 } END { printf "%.3f %.3f\n", 2 * sum[0] / n, 2 * sum[1] / n }'
}

stop() {
  kill "$@"
  wait "$@" 2>/dev/null || true
}

# compare NAME: our ends with the peer. Stops ours.
compare() {
  local trips ours
  bring_up utun0 utun0 $our_network
  read -ra trips < <(round_trips)
  read -ra ours < <(carry $our_network)
  stop "${ends[@]}"
  ends=()
  report "$1, throughput" "${ours[0]}" wireguard-go "${peer[0]}" Gbit/s
  report "$1, processor time" "${ours[1]}" wireguard-go "${peer[1]}" s/GB
  report "$1, round trip" "${trips[0]}" wireguard-go "${trips[1]}" ms
}

# start_peer WIREGUARD_GO: measures it, and leaves it running for the round trips.
start_peer() {
  start_end $a "$1" --foreground wga$$ >/dev/null 2>&1
  start_end $b "$1" --foreground wgb$$ >/dev/null 2>&1
  configure_wireguard wga$$ a 192.0.2.2:2409
  configure_wireguard wgb$$ b 192.0.2.1:2409
  bring_up wga$$ wgb$$ $peer_network
  read -ra peer < <(carry $peer_network)
  peers=("${ends[@]}")
  ends=()
}

openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 |
  openssl pkcs8 -topk8 -nocrypt -outform DER -out "$scratch/key"

release=$(. /etc/os-release && echo "$VERSION_CODENAME")
(cd "$scratch" && apt-get -qq -o APT::Sandbox::User=root download "wireguard-go/$release")
dpkg-deb --extract "$scratch"/wireguard-go_*.deb "$scratch/older"

for offloads in on off; do
  note=$([ $offloads = on ] || echo " without offloads")
  start_peer "$([ $offloads = on ] || echo "$scratch/older")/usr/bin/wireguard-go"

  start_end $a "$programs/wireguard_tun_end_speed" 192.0.2.1:2408 192.0.2.2:2408 $offloads
  start_end $b "$programs/wireguard_tun_end_speed" 192.0.2.2:2408 192.0.2.1:2408 $offloads
  compare "WireGuard$note"

  for version in 3 2; do
    start_end $b "$programs/masque_testing_end_speed" edge h$version 192.0.2.2:443 "$scratch/key" $offloads
    await ip -n $b link show utun0 >/dev/null
    start_end $a "$programs/masque_testing_end_speed" device h$version 192.0.2.2:443 "$scratch/key" $offloads
    compare "MASQUE over HTTP/$version$note"
  done
  stop "${peers[@]}"
done
