package bed

import (
	"cmp"
	"crypto/tls"
	"errors"
	"log"
	"net"
	"net/http"
	"net/netip"
	"slices"

	"github.com/quic-go/quic-go/http3"

	"testbed/authority"
	"testbed/journal"
	"testbed/plan"
)

// One server answers at all addresses of the internet, and tells the hosts apart by their names.
func (b *Bed) startWeb() error {
	plain, err := net.Listen("tcp", ":80")
	secure, errSecure := net.Listen("tcp", ":443")
	if err := cmp.Or(err, errSecure); err != nil {
		return err
	}
	server := &http.Server{Handler: b}
	handshaken := handedOver{secure, make(chan net.Conn)}
	go server.Serve(plain)
	go server.Serve(handshaken)
	go b.acceptTLS(secure, handshaken.connections)

	for _, address := range plan.HTTP3Addresses {
		socket, err := net.ListenUDP("udp", net.UDPAddrFromAddrPort(netip.AddrPortFrom(address, 443)))
		if err != nil {
			return err
		}
		go (&http3.Server{Handler: b, TLSConfig: &tls.Config{GetCertificate: b.certificate}}).Serve(socket)
	}
	return nil
}

// The edge shares port 443 with the web, and speaks HTTP/2 without having said so in the handshake.
func (b *Bed) acceptTLS(listener net.Listener, web chan<- net.Conn) {
	config := &tls.Config{GetConfigForClient: b.configureTLS}
	for {
		accepted, err := listener.Accept()
		if err != nil {
			return
		}
		go func() {
			connection := tls.Server(accepted, config)
			if err := connection.Handshake(); err != nil {
				log.Printf("TLS from %s: %v", accepted.RemoteAddr(), err)
				connection.Close()
			} else if host, _ := plan.Find(connection.ConnectionState().ServerName); host.Role == plan.Edge {
				b.edge.ServeHTTP2(connection)
			} else {
				web <- connection
			}
		}()
	}
}

// A listener of connections that another has accepted.
type handedOver struct {
	net.Listener
	connections chan net.Conn
}

func (h handedOver) Accept() (net.Conn, error) { return <-h.connections, nil }

func (b *Bed) configureTLS(hello *tls.ClientHelloInfo) (*tls.Config, error) {
	config := &tls.Config{GetCertificate: b.certificate, NextProtos: []string{"h2", "http/1.1"}}
	switch host, _ := plan.Find(hello.ServerName); host.Role {
	case plan.Edge:
		if !slices.Contains(plan.EdgeAddresses, plan.AddressOf(hello.Conn.LocalAddr().String())) {
			return nil, errors.New("the edge is not at this address")
		}
		return b.edge.TLS(hello)
	case plan.ConsumerAPI, plan.OrganizationAPI, plan.EitherAPI:
		config.ClientAuth = tls.RequestClientCert
	}
	return config, nil
}

func (b *Bed) certificate(hello *tls.ClientHelloInfo) (*tls.Certificate, error) {
	b.mutex.Lock()
	defer b.mutex.Unlock()
	signer := cmp.Or(b.impostor, b.authority)
	if host, _ := plan.Find(hello.ServerName); b.onlyResolvers && host.Role != plan.Resolver {
		signer = b.authority
	}
	return signer.Server(cmp.Or(hello.ServerName, "site.example")), nil
}

func (b *Bed) ServeHTTP(w http.ResponseWriter, r *http.Request) { b.journal.Serve(w, r, b.handler(r)) }

func (b *Bed) handler(r *http.Request) journal.Handler {
	host, _ := plan.Find(r.Host)
	switch {
	case r.TLS == nil, r.URL.Path == "/edge-cgi/trace":
	case host.Role == plan.ConsumerAPI, host.Role == plan.OrganizationAPI, host.Role == plan.EitherAPI:
		return b.api.Handler(r, host.Role)
	case host.Role == plan.Access:
		return b.api.AccessHandler(r)
	case host.Role == plan.HelpDesk:
		return b.helpDesk.Handler(r)
	case host.Role == plan.Resolver && r.URL.Path == "/dns-query":
		return journal.Handler{Kind: "doh", Answer: b.resolveOverHTTPS}
	}
	return b.pages.Handler(r)
}

// A query needs no token, but one that it has must be good.
func (b *Bed) resolveOverHTTPS(w http.ResponseWriter, r *http.Request) {
	if token := r.Header.Get("Qz-Authorization"); token != "" {
		if _, err := b.api.VerifyToken(token, authority.ForResolver); err != nil {
			http.Error(w, err.Error(), http.StatusForbidden)
			return
		}
	}
	b.serviceResolver.ServeHTTP(w, r)
}
