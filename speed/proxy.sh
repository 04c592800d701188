#!/bin/bash
# curl fetches from nginx through SOCKS5: the local proxy and microsocks. Needs root's rights, for a
# network of its own.

source "$(dirname "$0")/common.sh"
need microsocks nginx-light curl

if [[ ${1-} != --inside ]]; then
  unshare --net "$0" --inside
  exit
fi
ip link set lo up

truncate -s 1G "$scratch/large"
echo hello >"$scratch/small"
cat >"$scratch/nginx.conf" <<END
daemon off;
master_process off;
pid $scratch/nginx.pid;
events {}
http {
  access_log off;
  server { listen 127.0.0.1:80; root $scratch; sendfile on; keepalive_timeout 0; }
}
END
background nginx -e stderr -c "$scratch/nginx.conf"
background "$programs/forward_proxy_serve_speed" 127.0.0.1:1080
background microsocks -i 127.0.0.1 -p 1081 >/dev/null 2>&1

# fetch PORT ARGUMENT...
fetch() { curl -sSf -x "socks5://127.0.0.1:$1" "${@:2}"; }

# throughput PORT: megabytes a second, the best of three.
throughput() {
  await fetch "$1" http://127.0.0.1/small
  for _ in 1 2 3; do
    fetch "$1" -o /dev/null -w '%{speed_download}\n' http://127.0.0.1/large
  done | sort -n | awk 'END { printf "%.0f", $1 / 1e6 }'
}

# connection_rate PORT: connections a second, sixteen at a time.
connection_rate() {
  local count=3000 start=$EPOCHREALTIME
  fetch "$1" --no-progress-meter -Z --parallel-immediate --parallel-max 16 \
    "http://127.0.0.1/small?[1-$count]" >"$scratch/pages"
  local end=$EPOCHREALTIME
  (($(grep -c hello "$scratch/pages") == count)) || { echo "pages are missing" >&2; exit 1; }
  awk "BEGIN { printf \"%.0f\", $count / ($end - $start) }"
}

ours=$(throughput 1080)
theirs=$(throughput 1081)
report "One SOCKS5 relay" "$ours" microsocks "$theirs" MB/s
ours=$(connection_rate 1080)
theirs=$(connection_rate 1081)
report "SOCKS5 connections" "$ours" microsocks "$theirs" "a second"
