# Shared by ./test, ./run and speed/: brings a fresh clone to the point where a flavour can be built.

cd "$(dirname "${BASH_SOURCE[0]}")/.."

as_root() {
  if [ "$(id -u)" = 0 ]; then
    "$@"
  elif command -v sudo >/dev/null; then
    echo "With sudo: $*" >&2
    sudo "$@"
  else
    echo "Run this as root, then try again:" >&2
    echo "  $*" >&2
    exit 1
  fi
}

# Prints those of its arguments that are missing or too old.
missing_packages() {
  local installed wanted version
  installed=$(dpkg-query -W -f='${db:Status-Status} ${Package} ${Version}\n')
  for wanted; do
    version=$(awk -v name="${wanted%>=*}" '$1 == "installed" && $2 == name { print $3; exit }' <<<"$installed")
    if [ -z "$version" ] || { [[ $wanted == *'>='* ]] && dpkg --compare-versions "$version" lt "${wanted#*>=}"; }; then
      echo "$wanted"
    fi
  done
}

# need PACKAGE...: installs what is missing. name>=version comes from the backports of the release.
need() {
  local missing
  missing=$(missing_packages "$@")
  [ -z "$missing" ] || as_root tools/install_packages.sh $missing
}

# build FLAVOUR [TARGET ...]
build() {
  local flavour=$1
  shift
  need $(sed -e '/^#/d' -e 's/ .*//' packages.txt)
  [ "build/$flavour/build.ninja" -nt CMakePresets.json ] || cmake --preset "$flavour"
  cmake --build "build/$flavour" --target "${@:-all}"
}
