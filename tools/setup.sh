# Shared by ./test and ./run: brings a fresh clone to the point where a flavour can be built.

cd "$(dirname "${BASH_SOURCE[0]}")/.."

install_packages() {
  local wanted installed missing
  wanted=$(sed -e '/^#/d' -e 's/ .*//' packages.txt | sort)
  # dpkg-query fails when it knows nothing of a package.
  installed=$({ dpkg-query -W -f='${db:Status-Status} ${Package}\n' $wanted 2>/dev/null || true; } |
    sed -n 's/^installed //p' | sort)
  missing=$(comm -23 <(echo "$wanted") <(echo "$installed") | tr '\n' ' ')
  [ -n "$missing" ] || return 0

  local apt="apt-get install --yes --no-install-recommends $missing"
  if [ "$(id -u)" = 0 ]; then
    apt-get update && DEBIAN_FRONTEND=noninteractive $apt
  elif command -v sudo >/dev/null; then
    echo "Installing with sudo: $missing"
    sudo apt-get update && sudo DEBIAN_FRONTEND=noninteractive $apt
  else
    echo "Packages are missing. Install them as root, then run this again:" >&2
    echo "  apt-get update && $apt" >&2
    exit 1
  fi
}

# build FLAVOUR [TARGET ...]
build() {
  local flavour=$1
  shift
  install_packages
  [ "build/$flavour/build.ninja" -nt CMakePresets.json ] || cmake --preset "$flavour"
  cmake --build "build/$flavour" --target "${@:-all}"
}
