#!/usr/bin/env bash
# Our HTTP/2 client and h2load, each on one connection to nghttpd, without and with TLS: a large
# download, and small requests a hundred at a time. The best of three runs counts.
# h2load has one thread, and so has our side; a further line shows the same with a thread for each
# core, as the daemon has.

source "$(dirname "$0")/common.sh"
need nghttp2-server nghttp2-client

truncate --size=500MB "$scratch/large"
head --bytes=100 /dev/zero >"$scratch/small"
openssl req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=server \
  -keyout "$scratch/key" -out "$scratch/certificate" 2>/dev/null

free_port() { python3 -c 'import socket; print(socket.create_server(("127.0.0.1", 0)).getsockname()[1])'; }
best() { for _ in 1 2 3; do "$@"; done | sort --numeric-sort | tail --lines=1; }

# Both take URL REQUESTS AT_A_TIME, ours the number of threads before that, and print requests a second.
ours() { "$programs/http_client_load_speed" "$@" | cut --delimiter=' ' --fields=1; }
theirs() {
  h2load --requests="$2" --max-concurrent-streams="$3" "$1" |
    awk -v wanted="$2" '/^finished in/ { rate = $4 } /^status codes/ && $3 == wanted { print rate }'
}
megabytes() { "$@" | awk '{ printf "%.0f\n", $1 * 500 }'; }

for scheme in http https; do
  port=$(free_port)
  url=$scheme://127.0.0.1:$port
  security=("$scratch/key" "$scratch/certificate")
  [ $scheme = https ] || security=(--no-tls)
  background /usr/sbin/nghttpd --address=127.0.0.1 --htdocs="$scratch" "$port" "${security[@]}"
  await "$programs/http_client_load_speed" 1 "$url/small" 1 1

  download=$(best megabytes theirs "$url/large" 4 1)
  small=$(best theirs "$url/small" 200000 100)
  for threads in 1 "$(nproc)"; do
    report "http2 download, $scheme, threads $threads" \
      "$(best megabytes ours "$threads" "$url/large" 4 1)" h2load "$download" MB/s
    report "http2 small requests, $scheme, threads $threads" \
      "$(best ours "$threads" "$url/small" 200000 100)" h2load "$small" requests/s
  done
done

"$programs/http_client_load_speed" 1 "$url/small" 1 1 1000 |
  awk '{ print "http2 upload of 1 GB, https: " $2 " MB/s, the process held " $3 " MB" }'
