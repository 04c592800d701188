package edge

import (
	"crypto/tls"
	"encoding/base64"
	"errors"
	"fmt"
	"net/http"
	"slices"
	"strings"

	"testbed/authority"
	"testbed/plan"
	"testbed/registry"
)

// What HTTP/3 and HTTP/2 have in common.

const (
	connectIP             = "qz-connect-ip"
	x25519Kyber768Draft00 = tls.CurveID(0x6399)
)

// TLS gives the configuration for a handshake under one of the edge's names.
func (e *Edge) TLS(hello *tls.ClientHelloInfo) (*tls.Config, error) {
	e.mutex.Lock()
	behaviour, running := e.behaviour, e.server != nil
	e.mutex.Unlock()
	name := hello.ServerName
	switch host, _ := plan.Find(name); {
	case !running:
		return nil, errStopped
	case host.Role != plan.Edge:
		return nil, errors.New("not a name of the edge: " + name)
	case behaviour.PostQuantum == "broken" && slices.Contains(hello.SupportedCurves, x25519Kyber768Draft00):
		return nil, errors.New("post-quantum handshakes are broken")
	}
	config := &tls.Config{
		Certificates:           []tls.Certificate{*e.certificate(name, behaviour)},
		ClientAuth:             tls.RequireAnyClientCert,
		SessionTicketsDisabled: true,
		VerifyConnection: func(state tls.ConnectionState) error {
			_, err := e.deviceOf(&state)
			return err
		},
	}
	if behaviour.PostQuantum == "off" {
		config.CurvePreferences = []tls.CurveID{tls.CurveP256, tls.CurveP384, tls.CurveP521}
	}
	return config, nil
}

func (e *Edge) certificate(name string, behaviour Behaviour) *tls.Certificate {
	switch {
	case behaviour.WrongKey:
		return authority.New("Impostor").Server(name)
	case strings.HasSuffix(name, plan.ChainDomain):
		return e.Authority.Server(name)
	}
	// Only the key may convince a client here.
	return authority.New("Edge").ServerWithKey(name, e.Registry.MasqueKey)
}

func (e *Edge) deviceOf(state *tls.ConnectionState) (registry.Device, error) {
	key := base64.StdEncoding.EncodeToString(state.PeerCertificates[0].RawSubjectPublicKeyInfo)
	device, enrolled := e.Registry.Device(func(d registry.Device) bool { return d.Key == key })
	switch name := state.ServerName; {
	case !enrolled:
		return device, errors.New("the client's key is not enrolled")
	case !strings.HasSuffix(name, plan.ChainDomain) && device.IsConsumer() != strings.HasPrefix(name, "consumer"):
		return device, errors.New(name + " is for the other product")
	}
	return device, nil
}

// Opens a session for a request that asks for one as it should, and answers all others.
func (s *server) openTunnel(w http.ResponseWriter, r *http.Request, protocol string) *session {
	device, err := s.deviceOf(r.TLS)
	organization, _ := s.Registry.Organization(device.Organization)
	postQuantum, network := r.Header.Get("Pq-Enabled"), r.Header.Get("Vnet")
	switch {
	case err != nil:
		w.WriteHeader(http.StatusUnauthorized)
	case r.Host != plan.AccessDomain, postQuantum != "true" && postQuantum != "false", r.Header.Get("Qz-Client-Version") == "":
		w.WriteHeader(http.StatusBadRequest)
	case network != "" && !organization.AllowsVirtualNetwork(network):
		w.Header().Set("Qz-Vayl-Error", "vnet-rejected")
		w.WriteHeader(http.StatusForbidden)
	default:
		session := s.hub.open(r.Context(), device, Tunnel{
			Protocol: protocol, Client: r.RemoteAddr, ServerName: r.TLS.ServerName, VirtualNetwork: network,
			Edge: fmt.Sprint(r.Context().Value(http.LocalAddrContextKey)),
		})
		w.Header().Set("Qz-Vayl-Colo", Colo)
		w.Header().Set("Qz-Vayl-Metal", metalName(s.metal))
		return session
	}
	return nil
}

func sendHead(w http.ResponseWriter) {
	w.WriteHeader(http.StatusOK)
	http.NewResponseController(w).Flush()
}
