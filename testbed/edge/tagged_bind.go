package edge

import (
	"bytes"
	"encoding/binary"
	"errors"
	"net"
	"net/netip"
	"sync"

	"golang.org/x/crypto/blake2s"
	"golang.zx2c4.com/wireguard/conn"
	"golang.zx2c4.com/wireguard/device"

	"testbed/plan"
)

// A taggedBind translates between the client's datagrams and those of plain WireGuard:
//
//	plain   type      0   0   0   i0  i1  i2  i3
//	tagged  0xC0|type the affinity tag  i1  i2  i0
//
// The top byte of the index in the header, i3, does not travel, and a client takes it for 0. The
// engine chooses its indexes freely, so this remembers their top bytes, and puts MAC1 right where
// it changes a handshake. It also cuts off the padding of the client's handshakes.
type taggedBind struct {
	tag      [4]byte
	incoming chan datagram

	mutex    sync.Mutex
	closed   chan struct{} // nil while the engine has not opened this
	own      [32]byte
	peers    [][32]byte
	topBytes map[uint32]byte    // by the rest of the engine's indexes
	paths    map[[32]byte]*path // of each peer's latest handshake
}

type datagram struct {
	bytes []byte
	from  *path
}

// The type of the message by which the edge says that it does not have a session. Its tagged form is
// the same.
const responderGone = 0xCF

func newTaggedBind(sockets []*net.UDPConn, tag [4]byte) *taggedBind {
	b := &taggedBind{
		tag: tag, incoming: make(chan datagram, 1024),
		topBytes: map[uint32]byte{}, paths: map[[32]byte]*path{},
	}
	for _, socket := range sockets {
		go b.read(socket)
	}
	return b
}

func (b *taggedBind) setKeys(own [32]byte, peers [][32]byte) {
	b.mutex.Lock()
	defer b.mutex.Unlock()
	b.own, b.peers = own, peers
}

func (b *taggedBind) pathOf(peer [32]byte) *path {
	b.mutex.Lock()
	defer b.mutex.Unlock()
	return b.paths[peer]
}

func (b *taggedBind) read(socket *net.UDPConn) {
	buffer := make([]byte, 1<<16)
	for {
		size, client, err := socket.ReadFromUDPAddrPort(buffer)
		if err != nil {
			return
		}
		from := &path{socket, client}
		if plain := b.untag(buffer[:size], from); plain != nil {
			select {
			case b.incoming <- datagram{bytes.Clone(plain), from}:
			default:
			}
		}
	}
}

// Gives nil for what the engine shall not see.
func (b *taggedBind) untag(m []byte, from *path) []byte {
	if len(m) < device.MinMessageSize || m[0]&0xF0 != 0xC0 {
		return nil
	}
	m[0], m[1], m[2], m[3], m[4], m[7] = m[0]&0x0F, 0, 0, 0, m[7], 0
	b.mutex.Lock()
	defer b.mutex.Unlock()
	switch m[0] {
	case device.MessageInitiationType:
		return m[:min(len(m), device.MessageInitiationSize)]
	case device.MessageResponseType:
		m = m[:min(len(m), device.MessageResponseSize)]
		if !hasMAC1(m, b.own) {
			return nil
		}
		m[11] = b.topBytes[index(m[8:])]
		copy(m[len(m)-32:], mac1(m, b.own))
		return m
	}
	top, known := b.topBytes[index(m[4:])]
	if !known && m[0] == device.MessageTransportType {
		m[0] = responderGone // index and counter stay
		b.send(m[:16], from)
		return nil
	}
	m[7] = top
	return m
}

// Send takes the engine's messages.
func (b *taggedBind) Send(messages [][]byte, to conn.Endpoint) (err error) {
	for _, m := range messages {
		if m[0] == device.MessageInitiationType || m[0] == device.MessageResponseType {
			b.shortenIndex(m, to.(*path))
		}
		err = errors.Join(err, b.send(m, to.(*path)))
	}
	return err
}

func (b *taggedBind) shortenIndex(handshake []byte, to *path) {
	b.mutex.Lock()
	defer b.mutex.Unlock()
	for _, peer := range b.peers {
		if hasMAC1(handshake, peer) {
			b.topBytes[index(handshake[4:])], b.paths[peer] = handshake[7], to
			handshake[7] = 0
			copy(handshake[len(handshake)-32:], mac1(handshake, peer))
			return
		}
	}
}

func (b *taggedBind) send(m []byte, to *path) error {
	m[0], m[7] = m[0]|0xC0, m[4]
	copy(m[1:], b.tag[:])
	_, err := to.socket.WriteToUDPAddrPort(m, to.client)
	return err
}

// Without its top byte.
func index(bytes []byte) uint32 { return binary.LittleEndian.Uint32(bytes) & 0xFFFFFF }

// A handshake ends in MAC1 and MAC2, of 16 bytes each (the WireGuard paper, 5.4.4).
func mac1(handshake []byte, receiver [32]byte) []byte {
	key := blake2s.Sum256(append([]byte(device.WGLabelMAC1), receiver[:]...))
	mac, _ := blake2s.New128(key[:])
	mac.Write(handshake[:len(handshake)-32])
	return mac.Sum(nil)
}

func hasMAC1(handshake []byte, receiver [32]byte) bool {
	return bytes.HasPrefix(handshake[len(handshake)-32:], mac1(handshake, receiver))
}

// Open and Close concern only the engine's reading: the sockets are the server's.
func (b *taggedBind) Open(port uint16) ([]conn.ReceiveFunc, uint16, error) {
	closed := make(chan struct{})
	b.mutex.Lock()
	defer b.mutex.Unlock()
	b.closed = closed
	return []conn.ReceiveFunc{func(buffers [][]byte, sizes []int, paths []conn.Endpoint) (int, error) {
		select {
		case d := <-b.incoming:
			sizes[0], paths[0] = copy(buffers[0], d.bytes), d.from
			return 1, nil
		case <-closed:
			return 0, net.ErrClosed
		}
	}}, port, nil
}

func (b *taggedBind) Close() error {
	b.mutex.Lock()
	defer b.mutex.Unlock()
	if b.closed != nil {
		close(b.closed)
		b.closed = nil
	}
	return nil
}

func (*taggedBind) SetMark(uint32) error { return nil }
func (*taggedBind) BatchSize() int       { return 1 }

func (*taggedBind) ParseEndpoint(string) (conn.Endpoint, error) { return nil, errors.ErrUnsupported }

// A path is the way back to a client, what the engine calls an endpoint.
type path struct {
	socket *net.UDPConn
	client netip.AddrPort
}

func (p *path) ClearSrc()           {}
func (p *path) SrcToString() string { return p.socket.LocalAddr().String() }
func (p *path) DstToString() string { return p.client.String() }
func (p *path) DstToBytes() []byte  { return []byte(p.client.String()) }
func (p *path) DstIP() netip.Addr   { return p.client.Addr() }
func (p *path) SrcIP() netip.Addr   { return plan.AddressOf(p.SrcToString()) }
