package edge

import (
	"cmp"
	"crypto/ecdh"
	"encoding/base64"
	"errors"
	"fmt"
	"log"
	"maps"
	"net/netip"
	"os"
	"slices"
	"strings"
	"sync"

	"golang.zx2c4.com/wireguard/device"
	"golang.zx2c4.com/wireguard/tun"

	"testbed/plan"
	"testbed/registry"
)

// This is wireguard-go's tunnel device, which leads to the hub. Its socket is a taggedBind.
type wireGuard struct {
	server   *server
	engine   *device.Device
	bind     *taggedBind
	outgoing chan []byte
	events   chan tun.Event
	closed   chan struct{}

	mutex sync.Mutex
	peers map[[32]byte]*peer
}

type peer struct {
	device  registry.Device
	session *session // from its first packet on
}

func (s *server) startWireGuard() error {
	sockets, err := s.listen(plan.EdgeAddresses, plan.WireGuardPorts)
	w := &wireGuard{
		server: s, bind: newTaggedBind(sockets, place(s.metal)), peers: map[[32]byte]*peer{},
		outgoing: make(chan []byte), events: make(chan tun.Event), closed: make(chan struct{}),
	}
	w.engine = device.NewDevice(w, w.bind, device.NewLogger(device.LogLevelSilent, ""))
	s.wireGuard, s.sockets = w, append(s.sockets, closer(w.engine.Close))
	w.configure(s.behaviour)
	return errors.Join(err, w.engine.Up())
}

type closer func()

func (c closer) Close() error {
	c()
	return nil
}

// Makes the enrolled devices the peers. Those that were before keep their sessions.
func (w *wireGuard) configure(behaviour Behaviour) {
	private := w.server.Registry.WireGuardKey
	if behaviour.WrongKey {
		private, _ = ecdh.X25519().NewPrivateKey(w.server.resetKey[:])
	}
	lines := []string{fmt.Sprintf("private_key=%x", private.Bytes())}

	w.mutex.Lock()
	before := w.peers
	w.peers = map[[32]byte]*peer{}
	for _, enrolled := range w.server.Registry.Devices() {
		if bytes, _ := base64.StdEncoding.DecodeString(enrolled.Key); enrolled.TunnelType == "wireguard" {
			key := [32]byte(bytes)
			w.peers[key] = cmp.Or(before[key], &peer{device: enrolled})
			lines = append(lines, fmt.Sprintf("public_key=%x\nallowed_ip=%s/32\nallowed_ip=%s/128", key, enrolled.Addresses[0], enrolled.Addresses[1]))
		}
	}
	for key, gone := range before {
		if w.peers[key] == nil {
			lines = append(lines, fmt.Sprintf("public_key=%x\nremove=true", key))
			if gone.session != nil {
				gone.session.end()
			}
		}
	}
	w.bind.setKeys([32]byte(private.PublicKey().Bytes()), slices.Collect(maps.Keys(w.peers)))
	w.mutex.Unlock()

	if err := w.engine.IpcSet(strings.Join(lines, "\n")); err != nil {
		log.Printf("configuring WireGuard: %v", err)
	}
}

// Write takes what the engine has decrypted and found to be from its peer's addresses.
func (w *wireGuard) Write(buffers [][]byte, offset int) (int, error) {
	for _, buffer := range buffers {
		source, _ := addressesOf(buffer[offset:])
		if session := w.sessionOf(source); session != nil {
			w.server.hub.deliver(session, buffer[offset:])
		}
	}
	return len(buffers), nil
}

func (w *wireGuard) sessionOf(address netip.Addr) *session {
	w.mutex.Lock()
	defer w.mutex.Unlock()
	for key, p := range w.peers {
		if !slices.Contains(p.device.Addresses, address) {
			continue
		}
		if p.session == nil {
			p.session = w.server.hub.open(w.server.life, p.device, Tunnel{Protocol: "wireguard"})
			go p.session.pump(func(packet []byte) error {
				select {
				case w.outgoing <- packet:
					return nil
				case <-w.closed:
					return os.ErrClosed
				}
			})
		}
		w.server.hub.move(p.session, w.bind.pathOf(key))
		return p.session
	}
	return nil
}

// Read gives the engine the next packet to a device.
func (w *wireGuard) Read(buffers [][]byte, sizes []int, offset int) (int, error) {
	select {
	case packet := <-w.outgoing:
		sizes[0] = copy(buffers[0][offset:], packet)
		return 1, nil
	case <-w.closed:
		return 0, os.ErrClosed
	}
}

func (w *wireGuard) Close() error {
	close(w.closed)
	close(w.events)
	return nil
}

func (w *wireGuard) File() *os.File           { return nil }
func (w *wireGuard) MTU() (int, error)        { return tunnelMTU, nil }
func (w *wireGuard) Name() (string, error)    { return tunnelDevice, nil }
func (w *wireGuard) Events() <-chan tun.Event { return w.events }
func (w *wireGuard) BatchSize() int           { return 1 }
