#!/usr/bin/env bash
# A download through the tunnel of the packet-tunnel extension, and through the daemon's own. The
# first shall carry 0.95 of the second at least. Needs root's rights. The test bed's edge is slower
# than either, so the processor time says more of them than the rate.
source "$(dirname "$0")/common.sh"
need curl procps

size=200000000

# On the Mac: measure PROVIDER prints MB/s, the best of five, and the processor seconds for a GB.
measure() {
  local processes before rate
  vayl-cli connect >/dev/null
  until vayl-cli status | grep -qw Connected; do sleep 0.1; done
  curl -sSf https://site.example | grep -q 'here: tunnel'
  processes=$(pgrep --full "^$PLATFORM_ROOT/.*PacketTunnel$" || [ "$1" = daemon ])
  processes+=" $(pgrep --ns $$ --nslist net --exact QuorvaneVayl)"
  before=$(ticks_of $processes)
  rate=$(for _ in 1 2 3 4 5; do
    curl -sSf -o /dev/null -w '%{speed_download}\n' "http://site.example/bytes/$size"
  done | sort -n | tail -1)
  awk -v rate="$rate" -v ticks=$(($(ticks_of $processes) - before)) -v second="$(getconf CLK_TCK)" \
    -v bytes=$((5 * size)) 'BEGIN { printf "%.1f %.2f\n", rate / 1e6, ticks / second / (bytes / 1e9) }'
}

ticks_of() {
  for process; do cat "/proc/$process/stat"; done | awk '{ ticks += $14 + $15 } END { print ticks }'
}

if [[ ${1-} == --on-mac ]]; then
  testbed extension approve
  vayl-cli registration token "$(testbed token)" >/dev/null
  measure "$2"
  exit
fi

# figures_of PROVIDER
figures_of() {
  local data="$scratch/$1/Library/Application Support/Quorvane"
  mkdir -p "$data"
  echo "<dict><key>tunnel_provider</key><string>$1</string></dict>" >"$data/mdm.xml"
  timeout 600 tools/sandbox.sh "$programs" "$scratch/$1" "$PWD/speed/extension.sh" --on-mac "$1"
}

daemon=($(figures_of daemon))
extension=($(figures_of network_extension))
report "the extension's tunnel, throughput" "${extension[0]}" "the daemon's" "${daemon[0]}" MB/s
report "the extension's tunnel, processor time" "${extension[1]}" "the daemon's" "${daemon[1]}" s/GB
