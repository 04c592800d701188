#!/usr/bin/env bash
# ./run without a terminal, with the programs of this build folder; twice, since the Mac is kept. A
# CTest test.
set -euo pipefail
if [ "$(id -u)" != 0 ]; then
  echo "Skipped: tour: the sandbox needs root's rights"
  exit 77
fi
mac=$(mktemp -d)
trap 'rm -rf "$mac"' EXIT
for _ in 1 2; do "$(dirname "$0")/sandbox.sh" "$1" "$mac" </dev/null; done
