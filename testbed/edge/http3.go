package edge

import (
	"context"
	"crypto/rand"
	"crypto/tls"
	"errors"
	"io"
	"net"
	"net/http"
	"sync"
	"time"

	"github.com/quic-go/quic-go"
	"github.com/quic-go/quic-go/http3"
	"github.com/quic-go/quic-go/quicvarint"

	"testbed/journal"
	"testbed/plan"
)

func (s *server) startHTTP3() error {
	sockets, err := s.listen(plan.EdgeAddresses, plan.MasquePorts)
	if err != nil {
		return err
	}
	for _, socket := range sockets {
		transport := &quic.Transport{
			Conn:                  plainSocket{socket},
			ConnectionIDGenerator: connectionIDs{s.metal},
			StatelessResetKey:     &s.resetKey,
			ConnContext:           withStatistics,
		}
		listener, err := transport.Listen(http3.ConfigureTLSConfig(&tls.Config{GetConfigForClient: s.TLS}), &quic.Config{
			EnableDatagrams:    true,
			InitialPacketSize:  1350, // room for a packet of the tunnel's MTU
			MaxIdleTimeout:     10 * time.Minute,
			MaxIncomingStreams: 10_000,
			Tracer:             traceStatistics,
		})
		if err != nil {
			return err
		}
		s.sockets = append(s.sockets, transport)
		go s.accept(listener)
	}
	return nil
}

// This hides the descriptor from QUIC, which would forbid fragments: the edge's packets then cross a
// narrow link too.
type plainSocket struct{ net.PacketConn }

func (plainSocket) SetReadBuffer(int) error  { return nil }
func (plainSocket) SetWriteBuffer(int) error { return nil }

// An id has 20 bytes: a 1, then colo and metal, masked by bytes 9 to 12; the others are random.
type connectionIDs struct{ metal uint16 }

func (connectionIDs) ConnectionIDLen() int { return 20 }

func (c connectionIDs) GenerateConnectionID() (quic.ConnectionID, error) {
	id := make([]byte, c.ConnectionIDLen())
	_, err := rand.Read(id)
	id[0] = 1
	for i, b := range place(c.metal) {
		id[1+i] = b ^ id[9+i]
	}
	return quic.ConnectionIDFromBytes(id), err
}

// Colo and metal, as connection ids and WireGuard's affinity tags have them.
func place(metal uint16) [4]byte {
	return [4]byte{coloID >> 8, coloID & 0xff, byte(metal >> 8), byte(metal)}
}

func (s *server) accept(listener *quic.Listener) {
	for {
		accepted, err := listener.Accept(context.Background())
		if err != nil {
			return
		}
		if s.admit() {
			go (&connection{Connection: accepted, server: s}).serve()
		}
	}
}

// A connection is one client's. It stands between QUIC and HTTP/3 to take the datagrams itself: the
// library would queue only 32, and stop at the first for a stream that has ended.
type connection struct {
	quic.Connection
	server   *server
	sessions sync.Map // by quarter stream id
}

func (c *connection) serve() {
	defer c.server.connections.Done()
	go (&http3.Server{EnableDatagrams: true, Handler: c}).ServeQUICConn(c)
	select {
	case <-c.Context().Done():
	case <-c.server.life.Done():
		if context.Cause(c.server.life) == errStopped {
			c.CloseWithError(quic.ApplicationErrorCode(http3.ErrCodeNoError), errStopped.Error())
		}
	}
}

// ReceiveDatagram returns only when the connection has ended. HTTP/3 calls it once the client's
// settings have allowed datagrams.
func (c *connection) ReceiveDatagram(ctx context.Context) ([]byte, error) {
	for {
		datagram, err := c.Connection.ReceiveDatagram(ctx)
		if err != nil {
			return nil, err
		}
		stream, size, err := quicvarint.Parse(datagram)
		found, open := c.sessions.Load(stream)
		if err != nil || !open {
			continue
		}
		var packet []byte // under another context id: none, which counts as refused
		if id, length, err := quicvarint.Parse(datagram[size:]); err == nil && id == 0 {
			packet = datagram[size+length:]
		}
		c.server.hub.deliver(found.(*session), packet)
	}
}

func (c *connection) ServeHTTP(w http.ResponseWriter, r *http.Request) {
	handler := journal.Handler{Kind: "unknown", Answer: http.NotFound}
	switch {
	case r.Method == http.MethodConnect && r.Proto == connectIP && r.URL.Scheme == "http" && r.URL.Path == "/":
		handler = journal.Handler{Kind: "tunnel", Answer: c.tunnel}
	case r.Method == http.MethodConnect && r.URL.Path == "":
		handler = journal.Handler{Kind: "connect_tcp", Answer: c.server.relay}
	case r.Method == http.MethodPost && r.Host == plan.AccessDomain && r.URL.Path == "/h3-stats":
		handler = journal.Handler{Kind: "tunnel_stats", Answer: exchangeStatistics}
	}
	c.server.Journal.Serve(w, r, handler)
}

func (c *connection) tunnel(w http.ResponseWriter, r *http.Request) {
	session := c.server.openTunnel(w, r, "h3")
	if session == nil {
		return
	}
	// Before the answer, upon which the client sends.
	quarter := uint64(r.Body.(interface{ StreamID() quic.StreamID }).StreamID() / 4)
	c.sessions.Store(quarter, session)
	defer c.sessions.Delete(quarter)
	stream := takeStream(w)
	defer stream.Close()
	go func() {
		// The client may end its half of the stream and still send datagrams.
		if _, err := io.Copy(io.Discard, stream); err != nil {
			session.end()
		}
	}()
	session.pump(func(packet []byte) error {
		err := stream.SendDatagram(append([]byte{0}, packet...))
		if errors.Is(err, &quic.DatagramTooLargeError{}) {
			return nil
		}
		return err
	})
}

// Answers with 200 and gives the request's stream, which the caller closes.
func takeStream(w http.ResponseWriter) http3.Stream {
	own := journal.TakeOver(w, http.StatusOK)
	sendHead(own)
	return own.(http3.HTTPStreamer).HTTPStream()
}
