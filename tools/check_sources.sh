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

[ -n "${SKIP_FORMAT:-}" ] || refuse "Not formatted; run clang-format-19 -i on them:" "$(
  sources 'src/*.cc' 'src/*.h' 'cmake/*.cc' |
    xargs -r -P "$(nproc)" -n 64 clang-format-19 --dry-run --Werror 2>&1 |
    sed -n 's/: error:.*//p' | cut -d: -f1 | sort -u)"

refuse "Only src/platform may ask which operating system it is built for:" "$(
  sources 'src/*.cc' 'src/*.h' | grep -v '^src/platform/' |
    xargs -r grep -nE '__APPLE__|__linux__|_WIN32|TARGET_OS_')"

refuse "Only src/platform has source files for one operating system:" "$(
  sources 'src/*_linux.cc' 'src/*_macos.cc' | grep -v '^src/platform/')"

refuse "Only src/platform may ask the desktop or the kernel of one system:" "$(
  sources 'src/*.cc' 'src/*.h' |
    grep -vE '^src/(platform|testing|stand_ins)/|_(test|bench|speed)\.cc$|/test_[^/]*$' |
    xargs -r grep -nE 'QDBus|org\.freedesktop|"/proc/|autostart|XDG_')"

# What is not declared escapes the check of the layers.
refuse "Includes of modules that the folder's CMakeLists.txt does not name:" "$(
  awk -F '[ ()"/]+' '
    { split(FILENAME, path, "/"); module = path[path[2] == "libs" || path[2] == "gui" ? 4 : 3] }
    FILENAME ~ /CMakeLists/ { for (i = 1; i <= NF; ++i) named[module, $i]; next }
    /^#include "/ && $2 != module && !((module, $2) in named) { print FILENAME ": " $0 }
  ' $(sources 'src/*/CMakeLists.txt') $(sources 'src/*.cc' 'src/*.h'))"

refuse "Helpers for tests in the product's own code:" "$(
  sources 'src/*.cc' 'src/*.h' |
    grep -vE '^src/testing/|_(test|bench|fuzz|speed)\.cc$|/(test_[^/]*|testing|fake_[^/]*)\.(cc|h)$' |
    xargs -r grep -nE '#include ".*/(test_[^/]*|testing|fake_[^/]*)\.h"')"

refuse "A new value would have no row; use text::EnumTable, or assert the size of a variant's array:" "$(
  sources 'src/*.cc' 'src/*.h' |
    grep -vE '^src/(platform|testing|stand_ins)/|_(test|bench|fuzz|speed)\.cc$|/test_[^/]*$' |
    xargs -r grep -nE '[a-z](\[|\.at\()std::to_underlying\(|(const char\*|std::string_view) (names|texts|kinds)\[\] = |variant_size_v<.*>> \w+ = '
)"

refuse "Too slow to compile for a header; include it in a source file:" "$(
  sources 'src/*.h' | xargs -r grep -nE '#include <(boost/asio|filesystem|toml)')"

refuse "Messages of the app that nothing shows, in english.pot and the translations:" "$(
  comm -23 <(sed -n 's/^msgctxt "\(.*\)"$/\1/p' src/gui/look/texts/english.pot | sort -u) \
    <(sources 'src/gui/*.cc' | grep -v '_test\.cc$' | xargs -r grep -ohE '\w+' | sort -u))"

refuse "Headers without #pragma once:" "$(
  sources 'src/*.h' | xargs -r grep -L '#pragma once')"

exit $broken
