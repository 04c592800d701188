#!/usr/bin/env bash
# The package's scripts on Macs with a missing file, a wrong clock, a full disk or a slow launchd, which are played here,
# and with a power cut at each of their steps. A CTest test.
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
  program "$app/Contents/Resources/vayl-updater" <<<"touch '$mac/network_of_its_own'"
  echo "$1" >"$app/version"
}

expect_version() {
  [ "$(cat "$app/version")" = "$1" ] || fail "$2: the version $(cat "$app/version") has stayed."
  [ ! -e "$kept" ] || fail "$2: the version before is still kept."
  [ ! -e "$mac/network_of_its_own" ] || fail "$2: the client has been taken away."
}

clock="$mac/clock"
export PATH="$mac/tools:$PATH"
program "$mac/tools/date" <<<"read now <'$clock' && echo \$now"
program "$mac/tools/sleep" <<<"read now <'$clock' && echo \$((now + \$1 + 30)) >'$clock'" # the Mac is slow
program "$mac/bin/launchctl" <<END
case \$1 in
  bootout) mv '$mac/loaded' '$mac/unloading' ;;
  bootstrap) if [ -e '$mac/unloading' ]; then rm '$mac/unloading' && exit 37; else touch '$mac/loaded'; fi ;;
  list) [ \$2 != com.quorvane.mirrowan.macos.vayl.daemon ] || [ ! -e '$mac/process' ] || echo "\"PID\" = \$(sh '$mac/process');" ;;
esac
END
touch "$mac/loaded"
mkdir -p "$jobs" "$mac/var/db/receipts"
echo 1000000000 >"$clock"

# A removal that has stopped halfway has deleted the updater's job, and keeps nobody from installing again.
touch "$jobs/com.quorvane.mirrowan.macos.vayl.daemon.plist" "$mac/var/db/receipts/com.quorvane.mirrowan.macos.plist"
version before <<<"exit 0"
"$scripts/preinstall" new.pkg / "$mac" || fail "A missing job keeps the next version out."

# A program of any user has the name of the script for which an installation waits.
bash -c "exec -a '$kept/settle' $(PATH=${PATH#*:} command -v sleep) 600" &
"$scripts/preinstall" new.pkg / "$mac"
kill $!
[ "$(cat "$clock")" = 1000000000 ] || fail "A user's program holds an installation up."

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
rm "$mac/tools/cp"

# No daemon can make its socket on a full disk. Those that run protect the Mac, and those that hang end themselves.
version before <<<"exit 1"
for daemon in "works 7" "hangs \$((\$(cat '$clock') / 190))"; do
  echo "echo ${daemon#* }" >"$mac/process"
  "$scripts/preinstall" new.pkg / "$mac"
  version next <<<"exit 1"
  timeout 300 "$kept/settle" && fail "A daemon that does not answer counts as installed."
  [ "${daemon%% *}" = hangs ] || expect_version before "A full disk"
done
[ -e "$mac/network_of_its_own" ] || fail "A daemon that hangs keeps the Mac offline."
rm -r "$kept" "$mac/process" "$mac/network_of_its_own"

# The system does not let the script move an app.
version before <<<"exit 0"
"$scripts/preinstall" new.pkg / "$mac"
version broken <<<"exit 1"
program "$mac/tools/mv" <<<"[ \"\$1\" != '$app' ] && PATH=${PATH#*:} exec mv \"\$@\""
"$kept/settle" && fail "A version that does not work counts as installed."
[ -e "$mac/network_of_its_own" ] || fail "An app that cannot be moved keeps the Mac offline."
[ ! -e "$app/previous" ] || fail "One version has been moved into the other."
rm -r "$kept" "$mac/tools/mv" "$mac/network_of_its_own"

# The power has failed when the broken version was gone and the one before had not come back yet.
version before <<<"exit 0"
"$scripts/preinstall" new.pkg / "$mac"
rm -r "$app"
start=$(cat "$clock")
"$kept/settle" && fail "A version that is gone counts as installed."
expect_version before "A power cut between two versions"
[ $(($(cat "$clock") - start)) -lt 100 ] || fail "The Mac waits for a version that is gone."

# Runs a script until the power is cut, before the step to which $steps counts down. Fails from then on.
for tool in cat cp ln mkdir mv rm touch; do
  program "$mac/cut/$tool" <<END
read left <'$mac/steps'
[ \$left -gt 0 ] || kill -9 0
echo \$((left - 1)) >'$mac/steps'
PATH=\${PATH#*:} exec $tool "\$@"
END
done
until_power_cut() {
  [ "$(cat "$mac/steps")" -gt 0 ] || return
  PATH="$mac/cut:$PATH" setsid --wait "$@" || [ "$(cat "$mac/steps")" -gt 0 ]
}
install_broken_version() {
  "$@" "$scripts/preinstall" new.pkg / "$mac" || return
  version broken <<<"exit 1"
  "$@" "$scripts/postinstall" new.pkg / "$mac"
}
start_mac() {
  [ ! -e "$jobs/com.quorvane.vayl.installation.plist" ] || [ ! -e "$kept/settle" ] || "$kept/settle" || true
}
for ((cut = 0, left = 0; left == 0; ++cut)); do
  story="Cut off at step $cut"
  rm -rf "$app"
  version before <<<"exit 0"
  echo "$cut" >"$mac/steps"
  install_broken_version until_power_cut &>/dev/null || true
  left=$(cat "$mac/steps")
  ((cut % 2)) || start_mac # otherwise only the installer was cut off
  rm -f "${kept%/*}/refused"
  install_broken_version && fail "$story: a version that does not work counts as installed."
  [ -e "${kept%/*}/refused" ] || fail "$story: the next version is kept out."
  expect_version before "$story"
  [ -z "$(ls -d "$kept"* "$jobs"/*installation* 2>/dev/null)" ] || fail "$story: something is left over."
done
