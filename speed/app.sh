#!/usr/bin/env bash
# The app's first window against an empty one of Qt: it shall take three times as long at most. Then the
# processor time that it takes while nothing happens, which shall stay below 0.2 % of a core.
source "$(dirname "$0")/common.sh"
need xvfb openbox xdotool dbus-daemon

export PLATFORM_ROOT=$scratch/mac HOME=$scratch
export DBUS_SESSION_BUS_ADDRESS=unix:path=$scratch/bus
cmake --install "$programs" --prefix "$PLATFORM_ROOT" >/dev/null
rm -f "$programs/install_manifest.txt"
installed="$PLATFORM_ROOT/Applications/Quorvane Vayl.app/Contents"
background unshare --net --mount sh -c 'ip link set lo up alias "platform-root:$PLATFORM_ROOT" && exec "$0"' \
  "$programs/vayl-svc" >/dev/null
await "$programs/vayl-cli" status

background Xvfb -displayfd 3 -screen 0 1100x800x24 3>"$scratch/display" 2>/dev/null
await test -s "$scratch/display"
DISPLAY=:$(<"$scratch/display")
export DISPLAY
background dbus-daemon --session --nofork "--address=$DBUS_SESSION_BUS_ADDRESS" 2>/dev/null
background openbox 2>/dev/null
await xdotool getmouselocation

# show TITLE PROGRAM: starts it, and sets $process and the $milliseconds until its window is there.
show() {
  local start=${EPOCHREALTIME/./}
  "$2" &>/dev/null &
  process=$!
  until xdotool search --onlyvisible --name "$1" &>/dev/null; do :; done
  milliseconds=$(((${EPOCHREALTIME/./} - start) / 1000))
}

# The median of nine, the first of which warms up the files.
first_window() {
  for _ in {1..9}; do
    show "$@"
    kill "$process"
    wait "$process" || true
    echo "$milliseconds"
  done | sort -n | sed -n 5p
}

app="$installed/MacOS/Quorvane Vayl"
report "first window" "$(first_window "Quorvane Ovira" "$app")" \
  "an empty window" "$(first_window Empty "$programs/gui_testing_empty_window_speed")" ms

# In hundredths of a second, which is what the system counts in.
processor_time() { awk '{ print $14 + $15 }' <(sed 's/.*) /0 0 /' "/proc/$process/stat"); }

rest() {
  local before
  sleep 5
  before=$(processor_time)
  sleep 20
  awk -v ticks=$(($(processor_time) - before)) 'BEGIN { print ticks / 20 }'
}

show "Quorvane Ovira" "$app"
started+=("$process")
report "resting with its window" "$(rest)" "the limit" 0.2 "% of a core"
xdotool key alt+F4
report "resting in the bar" "$(rest)" "the limit" 0.2 "% of a core"
