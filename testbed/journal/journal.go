package journal

import (
	"bytes"
	"io"
	"net/http"
	"strings"
	"sync"
	"time"
	"unicode/utf8"

	"testbed/plan"
)

// A Request is one that came, with the status that it got.
type Request struct {
	Time time.Time `json:"time"`
	// For the API the kind of the request, as the client calls it; else "doh", "tunnel", "page" ...
	Kind     string            `json:"kind"`
	Method   string            `json:"method"`
	Host     string            `json:"host"`
	Path     string            `json:"path"`
	Query    string            `json:"query"`
	Headers  map[string]string `json:"headers"` // names in lower case
	Body     string            `json:"body"`    // empty unless it is text
	BodySize int               `json:"body_size"`
	Via      string            `json:"via"` // see plan.Via
	// The name in the client's certificate.
	Certificate string `json:"certificate"`
	Status      int    `json:"status"`
}

// A Journal is safe for concurrent use; its zero value is empty.
type Journal struct {
	Requests Log[Request]

	mutex   sync.Mutex
	scripts []*Script
}

// A Handler answers a request of a kind.
type Handler struct {
	Kind   string
	Answer http.HandlerFunc
}

// Serve lets a script or else the handler answer. The request is in the journal before its client can
// know the status; one that a script delays is there at once, with the status 0.
func (j *Journal) Serve(w http.ResponseWriter, r *http.Request, handler Handler) {
	entry := describe(r, handler.Kind)
	recorder := &recorder{ResponseWriter: w, record: func(status int) {
		entry.Status = status
		j.Requests.Add(entry)
	}}
	defer recorder.note(0) // nothing was answered
	if script := j.takeScript(entry); script != nil {
		if script.Delay > 0 {
			recorder.note(0)
		}
		script.play(recorder, r, handler.Answer)
	} else {
		handler.Answer(recorder, r)
	}
}

func describe(r *http.Request, kind string) Request {
	entry := Request{
		Time: time.Now(), Kind: kind, Method: r.Method, Host: plan.Canonical(r.Host), Path: r.URL.Path,
		Query: r.URL.RawQuery, Headers: map[string]string{}, Via: plan.Via(plan.AddressOf(r.RemoteAddr)),
	}
	for name, values := range r.Header {
		entry.Headers[strings.ToLower(name)] = strings.Join(values, ", ")
	}
	if r.TLS != nil && len(r.TLS.PeerCertificates) > 0 {
		entry.Certificate = r.TLS.PeerCertificates[0].Subject.CommonName
	}
	if r.Method != http.MethodConnect {
		body, _ := io.ReadAll(r.Body)
		r.Body, entry.BodySize = io.NopCloser(bytes.NewReader(body)), len(body)
		if len(body) <= 1<<20 && utf8.Valid(body) {
			entry.Body = string(body)
		}
	}
	return entry
}

// A recorder tells once which status is sent.
type recorder struct {
	http.ResponseWriter
	record func(status int)
}

func (r *recorder) note(status int) {
	if r.record != nil {
		r.record(status)
		r.record = nil
	}
}

func (r *recorder) WriteHeader(status int) {
	r.note(status)
	r.ResponseWriter.WriteHeader(status)
}

func (r *recorder) Write(bytes []byte) (int, error) {
	r.note(http.StatusOK)
	return r.ResponseWriter.Write(bytes)
}

// Unwrap is for http.ResponseController.
func (r *recorder) Unwrap() http.ResponseWriter { return r.ResponseWriter }

// TakeOver is for handlers that go on with the connection or stream itself: it notes the status that
// they send and gives the server's own writer.
func TakeOver(w http.ResponseWriter, status int) http.ResponseWriter {
	r := w.(*recorder)
	r.note(status)
	return r.ResponseWriter
}
