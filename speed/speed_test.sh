#!/usr/bin/env bash
# What a speed test says of a path, and what curl gets on it: download and upload outside the tunnel,
# where that carries 200 Mbit/s. They shall not differ by more than 15 %. Needs root's rights.
source "$(dirname "$0")/common.sh"
need curl jq

server=https://speed-outside.quorvane.example

# Prints the rates of download and upload in Mbit/s.
ours() {
  vayl-cli --json debug speed-test -i _default |
    jq -r '.outside_tunnel | [.download, .upload][] | .throughput_bps / 1e6 | round'
}
theirs() {
  local options=(--silent --http1.1 --max-time 8 --output /dev/null)
  { curl "${options[@]}" --write-out '%{speed_download}\n' "$server/download?bytes=1000000000000" || true
    curl "${options[@]}" --write-out '%{speed_upload}\n' --request POST --upload-file - "$server/upload" </dev/zero || true
  } | awk '{ printf "%.0f\n", $1 * 8 / 1e6 }'
}

if [[ ${1-} == --on-mac ]]; then
  testbed rate 200
  testbed policy "$(testbed speed-servers)"
  vayl-cli registration token "$(testbed token)" >/dev/null
  ours
  theirs
  exit
fi

chmod 755 "$scratch"  # "nobody" runs the test
rates=($(timeout 600 tools/sandbox.sh "$programs" "$scratch/mac" "$PWD/speed/speed_test.sh" --on-mac))
report "speed test, download" "${rates[0]}" curl "${rates[2]}" Mbit/s
report "speed test, upload" "${rates[1]}" curl "${rates[3]}" Mbit/s
