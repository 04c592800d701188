#!/usr/bin/env bash
# The app's first window against an empty one of Qt: it shall take three times as long at most. Then the
# processor time that it takes while nothing happens, which shall stay below 0.2 % of a core. Last the
# memory of an enrolled device's app once all pages have been shown, which shall stay below 100 MB, and what
# 200 rounds of connecting and changing pages add to that: less than 5 MB.
source "$(dirname "$0")/common.sh"
need xvfb openbox xdotool dbus-daemon imagemagick

export PLATFORM_ROOT=$scratch/mac HOME=$scratch
export DBUS_SESSION_BUS_ADDRESS=unix:path=$scratch/bus
cmake --install "$programs" --prefix "$PLATFORM_ROOT" >/dev/null
rm -f "$programs/install_manifest.txt"
installed="$PLATFORM_ROOT/Applications/Quorvane Vayl.app/Contents"

bed() { "$programs/bin/testbed" "$@"; }
cli() { bed mac "$installed/Resources/vayl-cli" "$@"; }
mkfifo "$scratch/lifeline"
background sh -c 'exec "$0" serve <>"$1"' "$programs/bin/testbed" "$scratch/lifeline" >/dev/null
await bed namespace mac
background "$programs/bin/testbed" mac "$installed/Resources/QuorvaneVayl" >/dev/null
await cli status

background Xvfb -displayfd 3 -screen 0 1100x800x24 3>"$scratch/display" 2>/dev/null
await test -s "$scratch/display"
DISPLAY=:$(<"$scratch/display")
export DISPLAY
background dbus-daemon --session --nofork "--address=$DBUS_SESSION_BUS_ADDRESS" 2>/dev/null
background openbox 2>/dev/null
await xdotool getmouselocation

# show TITLE COMMAND...: starts it, and sets $process and the $milliseconds until its window is there.
show() {
  local start=${EPOCHREALTIME/./} deadline=$((SECONDS + 60))
  "${@:2}" &>/dev/null &
  process=$!
  until xdotool search --onlyvisible --name "$1" &>/dev/null; do
    ((SECONDS < deadline)) || { echo "no window of $2" >&2; exit 1; }
  done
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
kill "$process"

# ---- Memory ----

pages=6
rounds=200
patience=60

resident() { awk '/^VmRSS/ { printf "%.1f", $2 / 1000 }' "/proc/$process/status"; }
has_status() { [[ $(cli status) == *"Status update: $1"* ]]; }

# Once the keyboard is in the list of pages, the arrow keys go through it.
go() {
  for ((i = 1; i < pages; ++i)); do
    xdotool key "$1"
    sleep 0.1
  done
}

# All pages while it connects, and again while it disconnects.
round() {
  cli connect >/dev/null
  go Down
  await has_status Connected
  cli disconnect >/dev/null
  go Up
  await has_status Disconnected
}

cli registration token "$(bed token)" >/dev/null
show "Quorvane Ovira Client" "$programs/bin/testbed" mac "$app"
started+=("$process")
sleep 2
window=$(xdotool search --onlyvisible --name "Quorvane Ovira Client")
xdotool mousemove --window "$window" 80 66 click 1 mousemove 0 0
seen=$(for ((i = 0; i < pages; ++i)); do
  sleep 1
  import -window "$window" rgb:- | sha256sum
  xdotool key Down
done | sort -u | wc -l)
((seen == pages)) || { echo "saw $seen pages of $pages" >&2; exit 1; }
go Up
round
before=$(resident)
report "memory after all pages" "$before" "the limit" 100 MB
for ((done = 0; done < rounds; ++done)); do round; done
report "what $rounds more rounds add" "$(awk "BEGIN { print $(resident) - $before }")" "the limit" 5 MB
