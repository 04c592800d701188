package sites

import (
	"crypto/sha256"
	"crypto/tls"
	"fmt"
	"net"
	"net/http"
	"net/netip"
	"sync/atomic"

	"testbed/authority"
	"testbed/journal"
)

// A Signal is an emergency signal as an organisation hosts it itself: a document at an address, on a
// server that proves who it is by the fingerprint of its certificate alone. It is safe for concurrent
// use.
type Signal struct {
	Journal *journal.Journal

	says        atomic.Value // "disconnect", "normal" or "broken"
	addresses   []netip.Addr
	certificate *tls.Certificate
}

const signalPort = 9443

// Listen answers at the addresses.
func (s *Signal) Listen(addresses []netip.Addr) error {
	s.addresses = addresses
	s.certificate = authority.New("Nobody").Server("signal")
	s.Set("normal")
	for _, address := range addresses {
		listener, err := net.Listen("tcp", netip.AddrPortFrom(address, signalPort).String())
		if err != nil {
			return err
		}
		config := &tls.Config{Certificates: []tls.Certificate{*s.certificate}}
		go http.Serve(tls.NewListener(listener, config), s)
	}
	return nil
}

// Set says what the document says.
func (s *Signal) Set(word string) { s.says.Store(word) }

// Policy gives the keys with which a managed policy names the signal.
func (s *Signal) Policy() string {
	return fmt.Sprintf(`<key>external_emergency_signal_url</key><string>https://%s/signal</string>
<key>external_emergency_signal_fingerprint</key><string>%x</string>
<key>external_emergency_signal_interval</key><integer>30</integer>`,
		netip.AddrPortFrom(s.addresses[0], signalPort), sha256.Sum256(s.certificate.Certificate[0]))
}

func (s *Signal) ServeHTTP(w http.ResponseWriter, r *http.Request) {
	s.Journal.Serve(w, r, journal.Handler{Kind: "emergency_signal", Answer: func(w http.ResponseWriter, _ *http.Request) {
		if s.says.Load() == "broken" {
			w.WriteHeader(http.StatusInternalServerError)
			return
		}
		// In two parts, as a server may send it.
		fmt.Fprint(w, `{"emergency_disconnect": `)
		http.NewResponseController(w).Flush()
		fmt.Fprintf(w, "%t}", s.says.Load() == "disconnect")
	}})
}
