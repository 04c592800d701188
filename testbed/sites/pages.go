// Package sites is what there is to visit: pages, the probes' answers, an echo and the time.
package sites

import (
	"crypto/sha256"
	"fmt"
	"io"
	"math/rand/v2"
	"net/http"
	"strconv"
	"strings"

	"testbed/journal"
	"testbed/plan"
)

// Pages answer for any host.
type Pages struct {
	Colo  string
	Metal func() string
}

const successPage = `<!DOCTYPE HTML PUBLIC "-//W3C//DTD HTML 3.2//EN"><HTML><HEAD><TITLE>Success</TITLE></HEAD><BODY>Success</BODY></HTML>`

// Handler gives what answers the request.
func (p Pages) Handler(r *http.Request) journal.Handler {
	visitor := plan.AddressOf(r.RemoteAddr)
	switch r.URL.Path {
	case "/edge-cgi/trace":
		return text("trace", "fl=%s\nh=%s\nip=%s\ncolo=%s\nloc=NL\nhttp=%s\nvia=%s\n",
			p.Metal(), r.Host, visitor, p.Colo, strings.ToLower(r.Proto), plan.Via(visitor))
	case "/edge-cgi/l4-stats":
		return text("trace", "peer=%s\nhttp=%s\n", r.RemoteAddr, strings.ToLower(r.Proto))
	case "/test", "/generate_204":
		return status("probe", http.StatusNoContent)
	case "/library/test/success.html", "/hotspot-detect.html":
		return text("probe", "%s", successPage)
	case "/connecttest.txt":
		return text("probe", "Connect Test")
	case "/":
		return text("page", "Hello from %s. Your way here: %s.\n", plan.Canonical(r.Host), plan.Via(visitor))
	case "/sha256":
		return journal.Handler{Kind: "page", Answer: func(w http.ResponseWriter, r *http.Request) { writeDigest(w, r.Body) }}
	}
	return numberedPage(r.URL.Path)
}

func numberedPage(path string) journal.Handler {
	page, rest, _ := strings.Cut(strings.TrimPrefix(path, "/"), "/")
	number, err := strconv.ParseInt(rest, 10, 64)
	switch {
	case err != nil || number < 0:
	case page == "status" && 200 <= number && number <= 599:
		return status("page", int(number))
	case page == "bytes":
		return journal.Handler{Kind: "page", Answer: func(w http.ResponseWriter, _ *http.Request) {
			w.Header().Set("Content-Length", strconv.FormatInt(number, 10))
			w.WriteHeader(http.StatusOK)
			io.Copy(w, noise(number))
		}}
	case page == "sha256":
		return journal.Handler{Kind: "page", Answer: func(w http.ResponseWriter, _ *http.Request) { writeDigest(w, noise(number)) }}
	}
	return journal.Handler{Kind: "unknown", Answer: http.NotFound}
}

// The same bytes each time, in which no piece is like another.
func noise(size int64) io.Reader { return io.LimitReader(rand.NewChaCha8([32]byte{}), size) }

func writeDigest(w io.Writer, of io.Reader) {
	digest := sha256.New()
	io.Copy(digest, of)
	fmt.Fprintf(w, "%x\n", digest.Sum(nil))
}

func text(kind, format string, values ...any) journal.Handler {
	return journal.Handler{Kind: kind, Answer: func(w http.ResponseWriter, _ *http.Request) { fmt.Fprintf(w, format, values...) }}
}

func status(kind string, code int) journal.Handler {
	return journal.Handler{Kind: kind, Answer: func(w http.ResponseWriter, _ *http.Request) { w.WriteHeader(code) }}
}
