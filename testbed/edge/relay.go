package edge

import (
	"context"
	"errors"
	"io"
	"net"
	"net/http"
	"net/netip"
	"os"
	"syscall"
	"time"

	"github.com/quic-go/quic-go"
	"github.com/quic-go/quic-go/http3"

	"testbed/plan"
)

var errNoSuchName = errors.New("no such name")

// Answers a CONNECT to a TCP target. Each half of the stream ends by itself.
func (s *server) relay(w http.ResponseWriter, r *http.Request) {
	target, err := s.dial(r.Context(), r.Host)
	if err != nil {
		w.Header().Set("Proxy-Status", "Quorvane-Proxy; error="+proxyError(err))
		w.WriteHeader(http.StatusBadGateway)
		return
	}
	defer target.Close()
	stream := takeStream(w)
	const broken = quic.StreamErrorCode(http3.ErrCodeConnectError)
	uploaded := make(chan struct{})
	go func() {
		defer close(uploaded)
		_, err := io.Copy(target, stream)
		var refusal *net.OpError
		if errors.As(err, &refusal) {
			stream.CancelRead(broken) // the target may still answer
		} else if err != nil {
			target.Close()
		} else {
			target.CloseWrite()
		}
	}()
	if _, err := io.Copy(stream, target); err != nil {
		select {
		case <-uploaded:
			stream.CancelWrite(broken)
		default:
			// A server that closes before it has read everything resets the connection. To reset the
			// stream as well would lose the part of its answer that is still on the way.
		}
		stream.CancelRead(broken)
	}
	stream.Close()
	<-uploaded
}

func (s *server) dial(ctx context.Context, authority string) (*net.TCPConn, error) {
	host, port, err := net.SplitHostPort(authority)
	if err != nil {
		return nil, err
	}
	address, err := netip.ParseAddr(host)
	if err != nil {
		found := s.Lookup(host)
		if len(found) == 0 {
			return nil, errNoSuchName
		}
		address = found[0]
	}
	source := plan.EgressAddresses[0]
	if address.Is6() {
		source = plan.EgressAddresses[1]
	}
	dialer := net.Dialer{Timeout: 5 * time.Second, LocalAddr: &net.TCPAddr{IP: source.AsSlice()}}
	target, err := dialer.DialContext(ctx, "tcp", net.JoinHostPort(address.String(), port))
	if err != nil {
		return nil, err
	}
	return target.(*net.TCPConn), nil
}

// The error types of RFC 9209.
func proxyError(err error) string {
	switch {
	case errors.Is(err, errNoSuchName):
		return "dns_error"
	case errors.Is(err, syscall.ECONNREFUSED):
		return "connection_refused"
	case os.IsTimeout(err):
		return "connection_timeout"
	}
	return "destination_ip_unroutable"
}
