#!/usr/bin/env bash
# What ./run does as root: sandbox.sh BUILD_FOLDER ROOT [COMMAND...]
#
# It installs the programs, and has the test bed start it a second time, on the Mac.
set -euo pipefail

if [ "$1" != --on-mac ]; then
  build=$1 root=$2
  shift 2
  # Before anything is installed: that would take the authority from the roots of a running daemon.
  if "$build/bin/testbed" --root "$root" namespace mac &>/dev/null; then
    echo "A sandbox runs in $root already; for another, give ./run another --root." >&2
    exit 1
  fi
  cmake --install "$build" --prefix "$root" >/dev/null
  rm -f "$build/install_manifest.txt" # root's, in a folder of the user's
  install -D "$build/bin/testbed" "$root/usr/local/bin/testbed"
  install -d -m 1777 "$root/tmp"
  exec "$root/usr/local/bin/testbed" --root "$root" run "$0" --on-mac "$@"
fi
shift

programs="$PLATFORM_ROOT/Applications/Quorvane Vayl.app/Contents/Resources"
data="$PLATFORM_ROOT/Library/Application Support/Quorvane"
export PATH="$programs:$PLATFORM_ROOT/usr/local/bin:$PATH"

# Whoever owns the console sits at the screen. Root never does.
console_user=${APP_USER:-0}
console_user=${console_user%:*}
[ "$console_user" != 0 ] || console_user=nobody
install -D -m 600 -o "$console_user" /dev/null "$PLATFORM_ROOT/dev/console"

# Out of the terminal's reach. It starts the daemon, and again whenever that ends. The test bed ends it,
# with all else that runs on the Mac.
mkdir -p "$PLATFORM_ROOT/var/log"
setsid --fork "$PLATFORM_ROOT/sbin/launchd" </dev/null &>"$PLATFORM_ROOT/var/log/launchd.out"

deadline=$((SECONDS + 60))
until vayl-cli status &>/dev/null; do
  if ((SECONDS > deadline)); then
    echo "The daemon does not answer. It has said:" >&2
    tail "$PLATFORM_ROOT/var/log/launchd.out" >&2
    exit 1
  fi
  sleep 0.05
done

[ $# = 0 ] || exec "$@"

if [ -n "${APP_USER:-}" ] && [ -n "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
  # As the user who has called ./run, not as root, with a home of this Mac.
  home=$PLATFORM_ROOT$(getent passwd "${APP_USER%:*}" | cut -d: -f6)
  install -d -m 700 -o "${APP_USER%:*}" -g "${APP_USER#*:}" "$home"
  app=(setpriv --reuid "${APP_USER%:*}" --regid "${APP_USER#*:}" --clear-groups
    env HOME="$home" "$PLATFORM_ROOT/Applications/Quorvane Vayl.app/Contents/MacOS/Quorvane Vayl")
  [ -t 0 ] || exec "${app[@]}"
  setsid --fork "${app[@]}" </dev/null &>"$PLATFORM_ROOT/var/log/app.out"
  echo "The app opens on your desktop. Enrol there and connect."
else
  [ -t 0 ] || exec "$(dirname "$0")/tour.sh"
  "$(dirname "$0")/tour.sh" || true
fi

cat <<TEXT

This shell is on a Mac in a world of its own, and vayl-svc runs on it. Things to try:

  vayl-cli disconnect             then fetch the page again; "vayl-cli --help" tells more
  vayl-cli --listen status &      follow what happens next:
  testbed block udp               the tunnel falls back to HTTP/2; "testbed unblock"
  testbed uplink cafe             another network; "testbed help" tells more
  tail -f "$data"/qzvayl_*.txt

Leaving the shell takes everything down.
TEXT
PS1='mac:\w\$ ' exec bash --norc
