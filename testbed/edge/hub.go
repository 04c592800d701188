package edge

import (
	"bytes"
	"context"
	"fmt"
	"net/netip"
	"os"
	"slices"
	"sync"

	"golang.org/x/sys/unix"

	"testbed/netns"
	"testbed/plan"
	"testbed/registry"
)

// A Tunnel is what tests see of one.
type Tunnel struct {
	Device         string `json:"device"`
	Protocol       string `json:"protocol"` // "h3", "h2" or "wireguard"
	Client         string `json:"client"`   // address and port
	Edge           string `json:"edge"`
	ServerName     string `json:"server_name"`
	VirtualNetwork string `json:"virtual_network"`
	FromDevice     int    `json:"from_device"` // packets
	ToDevice       int    `json:"to_device"`
	// Packets from the device that were not IP, or not from its addresses.
	Refused int `json:"refused"`
}

// A session is an open tunnel. Its protocol sends what arrives in the queue until the context ends.
type session struct {
	context.Context
	end       context.CancelFunc
	addresses []netip.Addr
	queue     chan []byte

	// Guarded by the hub's mutex.
	tunnel    Tunnel
	lastHeard int
	path      *path // only WireGuard's
}

// The hub passes packets between the tunnel device and the sessions. A device has several while its
// protocols race or it reconnects; the one that it used last gets its packets.
type hub struct {
	device *os.File

	mutex    sync.Mutex
	sessions []*session
	clock    int // counts what is heard
}

const (
	tunnelDevice = "tunnels"
	tunnelMTU    = 1280
)

func newHub() (*hub, error) {
	fd, err := unix.Open("/dev/net/tun", unix.O_RDWR|unix.O_NONBLOCK|unix.O_CLOEXEC, 0)
	if err != nil {
		return nil, fmt.Errorf("/dev/net/tun: %w", err)
	}
	request, _ := unix.NewIfreq(tunnelDevice)
	request.SetUint16(unix.IFF_TUN | unix.IFF_NO_PI)
	if err := unix.IoctlIfreq(fd, unix.TUNSETIFF, request); err != nil {
		return nil, err
	}
	h := &hub{device: os.NewFile(uintptr(fd), tunnelDevice)}
	go h.readDevice()

	lines := []string{fmt.Sprintf("link set %s up mtu %d txqueuelen 4096", tunnelDevice, tunnelMTU)}
	// Sites do not know of the tunnel: they announce the segments of their own link.
	for family, network := range plan.TunnelNetworks {
		lines = append(lines, fmt.Sprintf("route add %s dev %s advmss %d", network, tunnelDevice, 1460-20*family))
	}
	internet, err := netns.Current()
	if err != nil {
		return nil, err
	}
	return h, internet.IP(lines...)
}

// The session ends with the context at the latest.
func (h *hub) open(ctx context.Context, device registry.Device, tunnel Tunnel) *session {
	tunnel.Device = device.ID
	s := &session{addresses: device.Addresses, queue: make(chan []byte, 1024), tunnel: tunnel}
	s.Context, s.end = context.WithCancel(ctx)
	h.mutex.Lock()
	defer h.mutex.Unlock()
	h.clock++
	s.lastHeard = h.clock
	h.sessions = append(slices.DeleteFunc(h.sessions, hasEnded), s)
	return s
}

func hasEnded(s *session) bool { return s.Err() != nil }

// Takes a packet that came through the session.
func (h *hub) deliver(s *session, packet []byte) {
	source, _ := addressesOf(packet)
	own := slices.Contains(s.addresses, source)
	h.mutex.Lock()
	if own {
		h.clock++
		s.lastHeard = h.clock
		s.tunnel.FromDevice++
	} else {
		s.tunnel.Refused++
	}
	h.mutex.Unlock()
	if own {
		h.device.Write(packet)
	}
}

// Notes by which path a session goes now.
func (h *hub) move(s *session, by *path) {
	h.mutex.Lock()
	defer h.mutex.Unlock()
	if by != nil && by != s.path {
		s.path, s.tunnel.Client, s.tunnel.Edge = by, by.DstToString(), by.SrcToString()
	}
}

func (h *hub) readDevice() {
	buffer := make([]byte, tunnelMTU)
	for {
		size, err := h.device.Read(buffer)
		if err != nil {
			return
		}
		h.route(bytes.Clone(buffer[:size]))
	}
}

func (h *hub) route(packet []byte) {
	_, destination := addressesOf(packet)
	h.mutex.Lock()
	defer h.mutex.Unlock()
	var latest *session
	for _, s := range h.sessions {
		if slices.Contains(s.addresses, destination) && !hasEnded(s) && (latest == nil || s.lastHeard > latest.lastHeard) {
			latest = s
		}
	}
	if latest == nil {
		return
	}
	select {
	case latest.queue <- packet:
		latest.tunnel.ToDevice++
	default: // as any router does with a full queue
	}
}

// Calls send for each packet to the device, until it fails or the session ends.
func (s *session) pump(send func(packet []byte) error) {
	defer s.end()
	for {
		select {
		case packet := <-s.queue:
			if send(packet) != nil {
				return
			}
		case <-s.Done():
			return
		}
	}
}

func (h *hub) endUnless(stays func(Tunnel) bool) {
	h.mutex.Lock()
	defer h.mutex.Unlock()
	for _, s := range h.sessions {
		if !stays(s.tunnel) {
			s.end()
		}
	}
}

func (h *hub) tunnels() (open []Tunnel) {
	h.mutex.Lock()
	defer h.mutex.Unlock()
	for _, s := range h.sessions {
		if !hasEnded(s) {
			open = append(open, s.tunnel)
		}
	}
	return open
}

// Both are invalid if the packet is not IP.
func addressesOf(packet []byte) (source, destination netip.Addr) {
	switch {
	case len(packet) >= 20 && packet[0]>>4 == 4:
		return netip.AddrFrom4([4]byte(packet[12:])), netip.AddrFrom4([4]byte(packet[16:]))
	case len(packet) >= 40 && packet[0]>>4 == 6:
		return netip.AddrFrom16([16]byte(packet[8:])), netip.AddrFrom16([16]byte(packet[24:]))
	}
	return source, destination
}
