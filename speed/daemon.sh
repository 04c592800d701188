#!/usr/bin/env bash
# The whole daemon on the test bed: what it carries beside the bare tunnel to the same edge (at least
# 0.9 of that), what it takes while connected and idle (under 0.5 % of a core and 40 MB), and how long
# a packet has to wait after "connect" and after a change of the uplink.
#
# The bed's edge is slower than either, so the processor time says more than the throughput.
source "$(dirname "$0")/common.sh"
need curl iputils-ping jq openssl

export PLATFORM_ROOT=$scratch/mac
contents="$PLATFORM_ROOT/Applications/Quorvane Vayl.app/Contents/Resources"
data="$PLATFORM_ROOT/Library/Application Support/Quorvane"
site=203.0.113.10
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

# carry PROCESS: prints Mbit/s of a download, and that process's seconds for a GB.
carry() {
  await is_tunnelled
  local before bytes seconds
  before=$(seconds_of "$1")
  read -r bytes seconds < <(bed mac curl --silent --max-time 5 --output /dev/null \
    --write-out '%{size_download} %{time_total}\n' http://$site/bytes/100000000000)
  echo "$(calculate 0 "$bytes * 8 / $seconds / 1e6") $(calculate 2 "($(seconds_of "$1") - $before) / ($bytes / 1e9)")"
}

# A second device, for the bare tunnel.
enrol_by_hand() {
  openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 |
    openssl pkcs8 -topk8 -nocrypt -outform DER -out "$scratch/key"
  jq -n --arg key "$(openssl pkey -inform DER -in "$scratch/key" -pubout -outform DER | base64 -w0)" \
    '{type: "macos", tos: "2026-01-01T00:00:00Z", key: $key, key_type: "secp256r1", tunnel_type: "masque"}' |
    bed mac curl --silent --fail --json @- --user-agent "Vayl for macOS" --header "Api-Version: 2026-11-05" \
      --header "Qz-Client-Version: m-test" https://api.quorvane.example/v0/reg >"$scratch/enrolment"
}
enrolled() { jq -r ".result.config.$1" "$scratch/enrolment"; }

# carry_bare h3|h2
carry_bare() {
  background "$programs/bin/testbed" mac "$programs/masque_testing_end_speed" device "$1" 192.0.2.40:443 \
    "$scratch/key" on "$(enrolled 'peers[0].public_key')"$'\n' >&2
  local end=$!
  await bed mac ip address add "$(enrolled interface.addresses.v4)" dev utun0
  bed mac ip link set utun0 mtu 1280 up
  bed mac ip route add $site dev utun0
  carry $end
  kill $end
  wait $end || true
}

of() { cut -d ' ' -f "$2" "$scratch/$1" | median; }

# compare h3|h2: in turns, so that both meet the same machine.
compare() {
  echo "<dict><key>masque_http_version</key><string>$1_only</string></dict>" >"$data/mdm.xml"
  await eval "[[ \$(cli settings) == *'MASQUE (HTTP/${1#h})'* ]]"
  for _ in 1 2 3; do
    carry_bare "$1" >>"$scratch/$1.bare"
    connect
    carry "$daemon" >>"$scratch/$1.daemon"
    disconnect
  done
  report "The daemon over HTTP/${1#h}, throughput" "$(of "$1.daemon" 1)" "bare tunnel" "$(of "$1.bare" 1)" Mbit/s
  report "The daemon over HTTP/${1#h}, processor time" "$(of "$1.daemon" 2)" "bare tunnel" "$(of "$1.bare" 2)" s/GB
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
  calculate 3 "$(logged_after "$(calculate 4 "$from - 0.0005")" "$3") - $from"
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
  handshake=$(span "$began" "Attempting to connect socket" "Start racer")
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

enrol_by_hand
compare h3
compare h2
