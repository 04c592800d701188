// Package edge is the far end of the tunnels: MASQUE over HTTP/3 and HTTP/2, and WireGuard.
//
// All three hand their packets to one tunnel device, behind which the kernel of the internet's
// namespace does the rest.
package edge

import (
	"context"
	"crypto/rand"
	"errors"
	"fmt"
	"io"
	"net"
	"net/netip"
	"sync"

	"github.com/quic-go/quic-go"
	"golang.org/x/sys/unix"

	"testbed/authority"
	"testbed/journal"
	"testbed/registry"
)

// Where the edge says that it stands.
const (
	Colo   = "TST"
	coloID = 77
)

// Options are what the edge needs of the rest of the service.
type Options struct {
	Registry  *registry.Registry
	Authority *authority.Authority
	Journal   *journal.Journal
	Lookup    func(name string) []netip.Addr
}

// Behaviour is what tests can make the edge do otherwise. It holds for new handshakes.
type Behaviour struct {
	WrongKey bool // not the pinned one, and no chain that anybody trusts
	// "on"; "off": the edge does not know the hybrid group; "broken": it fails those who offer it.
	PostQuantum string
}

// An Edge is safe for concurrent use.
type Edge struct {
	Options
	hub      *hub
	resetKey quic.StatelessResetKey // outlasts a crash, so that clients can be told of it

	mutex     sync.Mutex
	behaviour Behaviour
	starts    uint16
	server    *server // nil while the edge is stopped
}

// A server is one life of the edge, from a start to a stop.
type server struct {
	*Edge
	metal uint16 // its number
	// Ends with errStopped or errCrashed.
	life context.Context
	end  context.CancelCauseFunc
	// The MASQUE connections, which say goodbye before the sockets close.
	connections sync.WaitGroup
	sockets     []io.Closer
	wireGuard   *wireGuard
}

var (
	errStopped = errors.New("the edge has stopped")
	errCrashed = errors.New("the edge has crashed")
)

// New makes the tunnel device in the process's namespace. The edge is stopped at first.
func New(options Options) (*Edge, error) {
	hub, err := newHub()
	e := &Edge{Options: options, hub: hub, behaviour: Behaviour{PostQuantum: "on"}}
	rand.Read(e.resetKey[:])
	return e, err
}

// Start begins a new server, which knows no earlier connection and has the next number.
func (e *Edge) Start() error {
	e.mutex.Lock()
	defer e.mutex.Unlock()
	if e.server != nil {
		return nil
	}
	e.starts++
	s := &server{Edge: e, metal: e.starts}
	s.life, s.end = context.WithCancelCause(context.Background())
	e.server = s
	return errors.Join(s.startHTTP3(), s.startWireGuard())
}

// Stop closes all connections. After a crash no client has been told over QUIC, and TCP is reset.
func (e *Edge) Stop(crash bool) {
	e.mutex.Lock()
	s := e.server
	e.server = nil
	e.mutex.Unlock()
	if s == nil {
		return
	}
	if crash {
		s.end(errCrashed)
	} else {
		s.end(errStopped)
		s.connections.Wait()
	}
	for _, socket := range s.sockets {
		socket.Close()
	}
	s.connections.Wait()
}

// HangUp ends the streams of the MASQUE tunnels. Their connections stay, and so does the server.
func (e *Edge) HangUp() {
	e.hub.endUnless(func(t Tunnel) bool { return t.Protocol == "wireguard" })
}

// Change lets the function change the behaviour.
func (e *Edge) Change(change func(*Behaviour)) {
	e.mutex.Lock()
	defer e.mutex.Unlock()
	change(&e.behaviour)
	if e.server != nil {
		e.server.wireGuard.configure(e.behaviour)
	}
}

// OnDevicesChanged lets new keys in and ends the tunnels of those who are no longer enrolled.
func (e *Edge) OnDevicesChanged() {
	e.Change(func(*Behaviour) {})
	e.hub.endUnless(func(t Tunnel) bool {
		_, enrolled := e.Registry.Device(func(d registry.Device) bool { return d.ID == t.Device })
		return enrolled
	})
}

// Metal names the server that runs, or ran last.
func (e *Edge) Metal() string {
	e.mutex.Lock()
	defer e.mutex.Unlock()
	return metalName(e.starts)
}

// Tunnels gives those that are open, the oldest first.
func (e *Edge) Tunnels() []Tunnel { return e.hub.tunnels() }

func metalName(number uint16) string { return fmt.Sprintf("%df%d", coloID, number) }

// Counts a connection in, unless the server has stopped.
func (s *server) admit() bool {
	s.mutex.Lock()
	defer s.mutex.Unlock()
	if s.server != s {
		return false
	}
	s.connections.Add(1)
	return true
}

// One socket for each address and port, so that answers come from where the question went.
func (s *server) listen(addresses []netip.Addr, ports []uint16) (sockets []*net.UDPConn, err error) {
	for _, address := range addresses {
		for _, port := range ports {
			socket, err := net.ListenUDP("udp", net.UDPAddrFromAddrPort(netip.AddrPortFrom(address, port)))
			if err != nil {
				return nil, err
			}
			if raw, err := socket.SyscallConn(); err == nil {
				raw.Control(func(fd uintptr) { unix.SetsockoptInt(int(fd), unix.SOL_SOCKET, unix.SO_RCVBUFFORCE, 8<<20) })
			}
			sockets, s.sockets = append(sockets, socket), append(s.sockets, socket)
		}
	}
	return sockets, nil
}
