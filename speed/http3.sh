#!/usr/bin/env bash
# Our HTTP/3 client and ngtcp2's, each fetching 1 GiB from ngtcp2's server; the best of three runs
# counts. Then datagrams through our own server and back, which ngtcp2's programs cannot carry.

source "$(dirname "$0")/common.sh"
need ngtcp2-server ngtcp2-client

size=$((1 << 30))
truncate --size=$size "$scratch/large"
openssl req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=server \
  -keyout "$scratch/key" -out "$scratch/certificate" 2>/dev/null

background /usr/sbin/gtlsserver --quiet --htdocs="$scratch" 127.0.0.1 0 "$scratch/key" "$scratch/certificate"
port_of_server() { ss -Hulnp | grep ",pid=${started[0]}," | grep -oP '127\.0\.0\.1:\K\d+'; }
await port_of_server
port=$(port_of_server)

ours() { [ "$("$programs/http3_transfer_speed" download "$port" /large "$@")" = $size ]; }
theirs() { gtlsclient --quiet --exit-on-all-streams-close 127.0.0.1 "$port" https://localhost/large; }

# Prints the least seconds on the clock, and the least of processor time.
best() {
  local TIMEFORMAT='%R %U %S'
  for _ in 1 2 3; do { time "$@"; } 2>&1 || exit; done |
    awk 'NR == 1 || $1 < wall { wall = $1 } NR == 1 || $2 + $3 < cpu { cpu = $2 + $3 } END { print wall, cpu }'
}

their_times=$(best theirs)
for tracing in "" qlog; do
  our_times=$(best ours $tracing)
  name="http3 download of 1 GiB${tracing:+, ours with qlog}"
  report "$name" "${our_times% *}" gtlsclient "${their_times% *}" s
  report "$name, processor time" "${our_times#* }" gtlsclient "${their_times#* }" s
done

for tracing in "" qlog; do
  "$programs/http3_transfer_speed" datagrams 3 $tracing |
    awk -v with="${tracing:+ with qlog}" '{
      print "http3 datagrams of 1280 bytes" with ": " $1 " Mbit/s each way, " $2 " ns to send and receive one"
    }'
done
