#!/usr/bin/env bash
# The package's scripts on Macs with a missing file, a wrong clock, a full disk or a slow launchd, which are played here.
# A CTest test.
set -euo pipefail
scripts=$(dirname "$(realpath "$0")")
mac=$(mktemp -d)
trap 'rm -rf "$mac"' EXIT
app="$mac/Applications/Quorvane Vayl.app"
jobs="$mac/Library/LaunchDaemons"
kept="$mac/Library/Application Support/Quorvane/installation"

fail() {
  echo "$1" >&2
  tail -n +1 "${kept%/*}"/*.log >&2
  exit 1
}

# Makes an executable script of standard input.
program() {
  mkdir -p "$(dirname "$1")"
  { echo "#!/bin/sh" && cat; } >"$1"
  chmod +x "$1"
}

# What the client says when the scripts ask whether it works.
version() {
  program "$app/Contents/Resources/vayl-cli"
  echo "$1" >"$app/version"
}

expect_version() {
  [ "$(cat "$app/version")" = "$1" ] || fail "$2: the version $(cat "$app/version") has stayed."
  [ ! -e "$kept" ] || fail "$2: the version before is still kept."
}

clock="$mac/clock"
export PATH="$mac/tools:$PATH"
program "$mac/tools/date" <<<"cat '$clock'"
program "$mac/tools/sleep" <<<"echo \$((\$(cat '$clock') + \$1)) >'$clock'"
program "$mac/bin/launchctl" <<END
case \$1 in
  bootout) mv '$mac/loaded' '$mac/unloading' ;;
  bootstrap) if [ -e '$mac/unloading' ]; then rm '$mac/unloading' && exit 37; else touch '$mac/loaded'; fi ;;
esac
END
touch "$mac/loaded"
mkdir -p "$jobs" "$mac/var/db/receipts"
echo 1000000000 >"$clock"

# A removal that has stopped halfway has deleted the updater's job, and keeps nobody from installing again.
touch "$jobs/com.quorvane.mirrowan.macos.vayl.daemon.plist" "$mac/var/db/receipts/com.quorvane.mirrowan.macos.plist"
version before <<<"exit 0"
"$scripts/preinstall" new.pkg / "$mac" || fail "A missing job keeps the next version out."

# The network sets the clock right, years ahead, while the new daemon starts.
version next <<<"[ -e '$mac/loaded' ] || exit; [ -e '$mac/set' ] || { touch '$mac/set' && echo 2000000000 >'$clock' && exit 1; }"
timeout 300 "$kept/settle" || fail "A clock that is set forward ends the installation."
expect_version next "A clock that is set forward"

# The clock goes back while the broken version is asked, and launchd still unloads that one when the version before is
# to start.
echo next >"$jobs/com.quorvane.mirrowan.macos.vayl.daemon.plist"
"$scripts/preinstall" new.pkg / "$mac"
echo broken >"$jobs/com.quorvane.mirrowan.macos.vayl.daemon.plist"
program "$mac/tools/cp" <<<"exit 1" # the disk is full
version broken <<<"[ ! -e '$mac/set' ] || { rm '$mac/set' && echo 1000000000 >'$clock'; }; exit 1"
timeout 300 "$kept/settle" && fail "A version that does not work counts as installed."
expect_version next "A clock that is set back"
grep -q next "$jobs/com.quorvane.mirrowan.macos.vayl.daemon.plist" || fail "A full disk costs the version before its job."
