#!/usr/bin/env bash
# Installs Debian packages, as root. An argument name>=version comes from the backports of the
# release, which are taken from the mirror that the machine already uses.
set -euo pipefail
export DEBIAN_FRONTEND=noninteractive
release=$(. /etc/os-release && echo "$VERSION_CODENAME")
apt=(apt-get -o DPkg::Lock::Timeout=600 --yes --no-install-recommends)

mirror_of() {
  apt-get indextargets --format '$(REPO_URI)' "Codename: $1" 'Origin: Debian' 'Component: main' | sed -n 1p
}

add_backports() {
  [ -z "$(apt-get indextargets --format '$(REPO_URI)' "Codename: $release-backports")" ] || return 0
  local mirror keyring=/usr/share/keyrings/debian-archive-keyring.gpg
  mirror=$(mirror_of "$release")
  [ -n "$mirror" ] || { echo "apt knows no mirror of Debian $release" >&2; exit 1; }
  echo "deb [signed-by=$keyring] $mirror $release-backports main" >/etc/apt/sources.list.d/backports.list
  "${apt[@]}" update
}

plain=() backported=()
for wanted; do
  if [[ $wanted == *'>='* ]]; then backported+=("${wanted%>=*}"); else plain+=("$wanted"); fi
done

"${apt[@]}" update
if ((${#backported[@]})); then
  add_backports
  "${apt[@]}" install --target-release "$release-backports" "${backported[@]}"
fi
if ((${#plain[@]})); then
  # Servers are test peers here: the tests start their own, so none is started on installing.
  if [ ! -e /usr/sbin/policy-rc.d ]; then
    printf '#!/bin/sh\nexit 101\n' >/usr/sbin/policy-rc.d
    trap 'rm /usr/sbin/policy-rc.d' EXIT
    chmod +x /usr/sbin/policy-rc.d
  fi
  "${apt[@]}" install "${plain[@]}"
fi
