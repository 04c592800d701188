#!/usr/bin/env bash
# The rules of the tree that no compiler checks. A CTest test; prints what breaks them.
set -uo pipefail
cd "$(dirname "$0")/.."

sources() { git ls-files --cached --others --exclude-standard -- "$@"; }
broken=0

# refuse MESSAGE FINDINGS: fails when there are any.
refuse() {
  [ -z "$2" ] && return
  printf '%s\n%s\n\n' "$1" "$2"
  broken=1
}

refuse "Not formatted; run clang-format-19 -i on them:" "$(
  sources 'src/*.cc' 'src/*.h' 'cmake/*.cc' |
    xargs -r -P "$(nproc)" -n 64 clang-format-19 --dry-run --Werror 2>&1 |
    sed -n 's/: error:.*//p' | cut -d: -f1 | sort -u)"

refuse "Only src/platform may ask which operating system it is built for:" "$(
  sources 'src/*.cc' 'src/*.h' | grep -v '^src/platform/' |
    xargs -r grep -nE '__APPLE__|__linux__|_WIN32|TARGET_OS_')"

refuse "Too slow to compile for a header; include it in a source file:" "$(
  sources 'src/*.h' | xargs -r grep -nE '#include <(boost/asio|toml)')"

refuse "Headers without #pragma once:" "$(
  sources 'src/*.h' | xargs -r grep -L '#pragma once')"

exit $broken
