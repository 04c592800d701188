package edge

import (
	"bufio"
	"context"
	"crypto/tls"
	"io"
	"net"
	"net/http"

	"github.com/quic-go/quic-go/quicvarint"
	"golang.org/x/net/http2"

	"testbed/journal"
)

// ServeHTTP2 takes a connection whose handshake had the configuration of TLS, until it ends.
func (e *Edge) ServeHTTP2(connection *tls.Conn) {
	defer connection.Close()
	e.mutex.Lock()
	s := e.server
	e.mutex.Unlock()
	if s == nil || !s.admit() {
		return
	}
	defer s.connections.Done()
	defer context.AfterFunc(s.life, func() {
		if socket, ok := connection.NetConn().(*net.TCPConn); ok && context.Cause(s.life) == errCrashed {
			socket.SetLinger(0)
			socket.Close()
		}
		connection.Close()
	})()

	state := connection.ConnectionState()
	server := http2.Server{MaxUploadBufferPerConnection: 4 << 20, MaxUploadBufferPerStream: 4 << 20}
	server.ServeConn(connection, &http2.ServeConnOpts{
		Context: s.life,
		Handler: http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) {
			r.TLS = &state // the library gives it only to requests with a scheme
			handler := journal.Handler{Kind: "unknown", Answer: http.NotFound}
			if r.Method == http.MethodConnect && r.Header.Get("Qz-Connect-Proto") == connectIP {
				handler = journal.Handler{Kind: "tunnel", Answer: s.tunnelOverHTTP2}
			}
			s.Journal.Serve(w, r, handler)
		}),
	})
}

// A packet is one capsule of this type (RFC 9297), without a context id.
const datagramCapsule = 0

func (s *server) tunnelOverHTTP2(w http.ResponseWriter, r *http.Request) {
	session := s.openTunnel(w, r, "h2")
	if session == nil {
		return
	}
	sendHead(w)
	go s.readCapsules(session, bufio.NewReader(r.Body))
	stream := http.NewResponseController(w)
	session.pump(func(packet []byte) error {
		head := quicvarint.Append([]byte{datagramCapsule}, uint64(len(packet)))
		if _, err := w.Write(append(head, packet...)); err != nil || len(session.queue) > 0 {
			return err
		}
		return stream.Flush()
	})
}

func (s *server) readCapsules(session *session, stream *bufio.Reader) {
	defer session.end()
	buffer := make([]byte, 1<<16)
	for {
		kind, err := quicvarint.Read(stream)
		if err != nil {
			return
		}
		length, err := quicvarint.Read(stream)
		if err != nil || length > uint64(len(buffer)) {
			return
		}
		if _, err := io.ReadFull(stream, buffer[:length]); err != nil {
			return
		}
		if kind == datagramCapsule {
			s.hub.deliver(session, buffer[:length])
		}
	}
}
