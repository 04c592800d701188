#!/usr/bin/env bash
# The whole daemon on the test bed: what it takes while connected and idle (under 0.5 % of a core and
# 40 MB), how long a packet has to wait after "connect" and after a change of the uplink, and what it
# carries: at least 0.85 of the bare tunnel, and as much as wireguard-go on the same way.
source "$(dirname "$0")/common.sh"
need curl iperf3 iputils-ping jq openssl socat 'wireguard-go>=0.0.20231211'

export PLATFORM_ROOT=$scratch/mac
contents="$PLATFORM_ROOT/Applications/Quorvane Vayl.app/Contents/Resources"
data="$PLATFORM_ROOT/Library/Application Support/Quorvane"
site=203.0.113.10
far_end=192.0.2.40:9443
patience=60

bed() { "$programs/bin/testbed" "$@"; }
cli() { bed mac "$contents/vayl-cli" "$@"; }
has_status() { [[ $(cli status) == *"Status update: $1"* ]]; }
is_tunnelled() { [[ $(bed mac curl --silent --max-time 2 http://$site) == *tunnel* ]]; }
connect() { cli connect >/dev/null && await has_status Connected; }
disconnect() { cli disconnect >/dev/null && await has_status Disconnected; }

# Of all its threads, those that have ended, and the programs that it has run.
seconds_of() { awk -v second="$(getconf CLK_TCK)" '{ print ($14 + $15 + $16 + $17) / second }' "/proc/$1/stat"; }
median() { sort -n | awk '{ all[NR] = $1 } END { print all[int((NR + 1) / 2)] }'; }
calculate() { awk "BEGIN { printf \"%.$1f\\n\", $2 }"; }

# start_far_end h3|h2: an edge that keeps up, unlike the bed's own. It serves one connection.
start_far_end() {
  background "${internet[@]}" "$programs/masque_testing_end_speed" edge "$1" $far_end "$scratch/key" on >/dev/null
  far=$!
  await "${internet[@]}" ip link show utun0
}

# A bare tunnel ends when packets come while its device is still down.
open_far_end() {
  "${internet[@]}" ip link set utun0 mtu 1280 up
  "${internet[@]}" ip route add $device_address dev utun0
}

# stop PROCESS
stop() {
  kill "$1" 2>/dev/null || true
  wait "$1" 2>/dev/null || true
}

# carry PROCESS FILE: adds a line for each direction: its name, Gbit/s, and that process's seconds for
# a GB.
carry() {
  local before direction
  for direction in sending receiving; do
    before=$(seconds_of "$1")
    bed mac iperf3 --client $site --time 5 --json \
      $([ $direction = sending ] || echo --reverse) >"$scratch/run.json"
    jq -r '.end.sum_received | "\(.bits_per_second) \(.bytes)"' "$scratch/run.json" |
      awk -v direction=$direction -v seconds="$(calculate 2 "$(seconds_of "$1") - $before")" \
        '{ printf "%s %.2f %.2f\n", direction, $1 / 1e9, seconds / ($2 / 1e9) }' >>"$scratch/$2"
  done
}

carry_bare() {
  local end
  start_far_end "$1"
  background "$programs/bin/testbed" mac "$programs/masque_testing_end_speed" device "$1" $far_end "$scratch/key" on >/dev/null
  end=$!
  await bed mac ip address add $device_address dev utun0
  bed mac ip link set utun0 mtu 1280 up
  open_far_end
  bed mac ip route add $site dev utun0
  carry $end "$1.bare"
  stop $end
  stop $far
}

# The receive buffer is the one that a Mac gives each UDP socket; here the system's own is a fourth.
carry_daemon() {
  echo "<dict><key>masque_http_version</key><string>$1_only</string>
    <key>override_vayl_endpoint</key><string>$far_end</string>
    <key>tunnel_receive_buffer_bytes</key><integer>786896</integer></dict>" >"$data/mdm.xml"
  await eval "[[ \$(cli settings) == *'MASQUE (HTTP/${1#h})'* ]]"
  start_far_end "$1"
  open_far_end
  connect
  await is_tunnelled
  carry "$daemon" "$1.daemon"
  disconnect
  stop $far
}

carry_peer() {
  bed mac ip route add $site dev wga$$
  carry $peer peer
  bed mac ip route delete $site dev wga$$
}

start_peer() {
  background "$programs/bin/testbed" mac wireguard-go --foreground wga$$ >/dev/null 2>&1
  peer=$!
  background "${internet[@]}" wireguard-go --foreground wgb$$ >/dev/null 2>&1
  configure_wireguard wga$$ a 192.0.2.40:2409
  configure_wireguard wgb$$ b
  bed mac ip address add 172.31.0.1/24 dev wga$$
  "${internet[@]}" ip address add 172.31.0.2/24 dev wgb$$
  bed mac ip link set wga$$ mtu 1280 up
  "${internet[@]}" ip link set wgb$$ mtu 1280 up
}

# of FILE DIRECTION FIELD
of() { awk -v direction="$2" '$1 == direction' "$scratch/$1" | cut -d ' ' -f "$3" | median; }

# compare: in turns, so that all meet the same machine.
compare() {
  local version direction other
  for _ in 1 2 3; do
    for version in h3 h2; do
      carry_bare $version
      carry_daemon $version
    done
    carry_peer
  done
  for version in h3 h2; do
    for direction in sending receiving; do
      for other in "$version.bare bare tunnel" "peer wireguard-go"; do
        report "The daemon over HTTP/${version#h}, $direction, throughput" "$(of $version.daemon $direction 2)" \
          "${other#* }" "$(of "${other%% *}" $direction 2)" Gbit/s
        report "The daemon over HTTP/${version#h}, $direction, processor time" "$(of $version.daemon $direction 3)" \
          "${other#* }" "$(of "${other%% *}" $direction 3)" s/GB
      done
    done
  done
}

# A minute holds each of the daemon's short periods.
idle() {
  connect
  sleep 5
  local before
  before=$(seconds_of "$daemon")
  sleep 60
  report "The idle daemon, processor time" "$(calculate 2 "($(seconds_of "$daemon") - $before) / 60 * 100")" limit 0.5 %
  report "The idle daemon, resident memory" "$(awk '/^VmRSS/ { printf "%.1f", $2 / 1000 }' "/proc/$daemon/status")" limit 40 MB
  disconnect
}

# logged_after TIME PATTERN: when the daemon has next logged that, in seconds. Fails if it has not.
logged_after() {
  grep -hE "$2" "$data"/qzvayl_service_log* | cut -d ' ' -f 1 | date -f - +%s.%N | sort -n | first_after "$1"
}
answered_after() { awk -F '[][]' '/bytes from/ { print $2 }' "$scratch/pings" | first_after "$1"; }
first_after() { awk -v time="$1" '!found && $1 > time { print; found = 1 } END { exit !found }'; }

# span TIME FROM TO: the seconds between the next two such lines of the log, or 0.
span() {
  local from
  from=$(logged_after "$1" "$2") || { echo 0 && return; }
  local to
  to=$(logged_after "$(calculate 4 "$from - 0.0005")" "$3") || { echo "not logged: $3" >&2; exit 1; }
  calculate 3 "$to - $from"
}

# time_packet COMMAND...: prints the milliseconds until a ping has come back through a new tunnel, and
# how many of them were waiting by design. On a network that works there are two such waits: until the
# system has its own resolvers again, and before a handshake from another address than the last.
time_packet() {
  local began device resolvers handshake
  began=$(date +%s.%N)
  "$@" >/dev/null
  await logged_after "$began" "Creating Network Service"
  await has_status Connected
  # The filter lets no ping out before there is the new device.
  device=$(logged_after "$began" "Creating Network Service")
  await answered_after "$device"
  resolvers=$(span "$began" "Delaying connection initiation" "after DNS system settings delay|Installing connection")
  handshake=0
  if logged_after "$began" "Holding back a handshake" >/dev/null; then handshake=0.05; fi
  echo "$(calculate 0 "($(answered_after "$device") - $began) * 1000") $(calculate 0 "($resolvers + $handshake) * 1000")"
}

# tell_time NAME FILE: the middle run.
tell_time() {
  sort -n "$2" | awk -v name="$1" '{ all[NR] = $0 } END {
    split(all[int((NR + 1) / 2)], run)
    printf "%s: ours %d ms, of which waiting by design %d ms\n", name, run[1], run[2]
  }'
}

cmake --install "$programs" --prefix "$PLATFORM_ROOT" >/dev/null
mkfifo "$scratch/lifeline"
background sh -c 'exec "$0" serve <>"$1"' "$programs/bin/testbed" "$scratch/lifeline" >/dev/null
await bed namespace mac
background "$programs/bin/testbed" mac "$contents/QuorvaneVayl" >/dev/null
daemon=$!
await cli status
cli registration token "$(bed token)" >/dev/null

idle

background "$programs/bin/testbed" mac ping -D -n -i 0.005 $site >"$scratch/pings" 2>/dev/null
pings=$!
for uplink in cafe home cafe home cafe; do
  time_packet cli connect >>"$scratch/connect"
  time_packet bed uplink $uplink >>"$scratch/uplink"
  disconnect
done
kill $pings
tell_time "From connect to the first packet" "$scratch/connect"
tell_time "From a changed uplink to the next packet" "$scratch/uplink"


internet=(nsenter "--net=$(bed namespace internet)" env --unset=PLATFORM_ROOT)
device_address=$(bed devices | jq -r '.addresses[0]')
jq -r .MasqueKey "$PLATFORM_ROOT/testbed/registry.json" | base64 --decode |
  openssl pkcs8 -topk8 -nocrypt -inform DER -outform DER -out "$scratch/key"
background "${internet[@]}" iperf3 --server >/dev/null
start_peer
compare
