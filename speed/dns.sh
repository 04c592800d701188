#!/bin/bash
# Answers from the cache under dnsperf: the DNS proxy and unbound, on one thread each. Needs root's
# rights, for a network of its own.

source "$(dirname "$0")/common.sh"
need unbound dnsperf bind9-dnsutils

if [[ ${1-} != --inside ]]; then
  unshare --net "$0" --inside
  exit
fi
ip link set lo up

# start_unbound ADDRESS LINES: the further lines of its configuration.
start_unbound() {
  cat >"$scratch/$1.conf" <<END
server:
  interface: $1
  directory: "$scratch"
  chroot: ""
  username: ""
  pidfile: ""
  logfile: "log"
  verbosity: 0
  num-threads: 1
  module-config: "iterator"
  do-not-query-localhost: no
  $2
END
  background unbound -d -c "$scratch/$1.conf"
}

# rate ADDRESS: answers a second, once all of them are in the cache.
rate() {
  await dig "@$1" +time=1 +tries=1 host.speed.example
  dnsperf -s "$1" -d "$scratch/queries" -n 1 -q 10 >/dev/null
  dnsperf -s "$1" -d "$scratch/queries" -l 5 -q 100 >"$scratch/report"
  grep -q 'NOERROR [0-9]* (100.00%)' "$scratch/report" || { cat "$scratch/report" >&2; exit 1; }
  awk '/Queries per second/ { printf "%.0f", $4 }' "$scratch/report"
}

seq -f 'host%g.speed.example A' 1000 >"$scratch/queries"
start_unbound 127.0.0.53 'local-zone: "speed.example." redirect
  local-data: "speed.example. 3600 A 192.0.2.1"'
await dig @127.0.0.53 +time=1 +tries=1 host.speed.example
start_unbound 127.0.0.54 'forward-zone:
  name: "."
  forward-addr: 127.0.0.53'
background "$programs/dns_proxy_serve_speed" 127.0.2.2:53 127.0.0.53 1

ours=$(rate 127.0.2.2)
theirs=$(rate 127.0.0.54)
report "DNS answers from the cache" "$ours" unbound "$theirs" "a second"
