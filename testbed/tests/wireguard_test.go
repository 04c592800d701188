package tests

import (
	"bytes"
	"crypto/cipher"
	"crypto/ecdh"
	"crypto/rand"
	"encoding/base64"
	"encoding/binary"
	"fmt"
	"hash"
	"io"
	"net"
	"slices"
	"testing"

	"golang.org/x/crypto/blake2s"
	"golang.org/x/crypto/chacha20poly1305"
	"golang.org/x/crypto/hkdf"
	"golang.zx2c4.com/wireguard/tai64n"

	"testbed/netns"
)

// The handshake of the WireGuard paper (5.4), written out, since no library sends tagged datagrams.
type noise struct{ chain, hash []byte }

func digest(parts ...[]byte) []byte {
	sum := blake2s.Sum256(slices.Concat(parts...))
	return sum[:]
}

// Advances the chain, and gives the two keys that follow it.
func (n *noise) mix(input []byte) (second, third []byte) {
	keys := make([]byte, 96)
	must(io.ReadFull(hkdf.New(func() hash.Hash { return must(blake2s.New256(nil)) }, input, n.chain, nil), keys))
	n.chain = keys[:32]
	return keys[32:64], keys[64:]
}

func newNoise(responder, ephemeral *ecdh.PublicKey) noise {
	n := noise{chain: digest([]byte("Noise_IKpsk2_25519_ChaChaPoly_BLAKE2s"))}
	n.hash = digest(digest(digest(n.chain, []byte("WireGuard v1 zx2c4 Jason@zx2c4.com")), responder.Bytes()), ephemeral.Bytes())
	n.mix(ephemeral.Bytes())
	return n
}

func (n *noise) seal(secret, plain []byte) []byte {
	key, _ := n.mix(secret)
	return n.sealWith(key, plain)
}

func (n *noise) sealWith(key, plain []byte) []byte {
	sealed := must(chacha20poly1305.New(key)).Seal(nil, make([]byte, 12), plain, n.hash)
	n.hash = digest(n.hash, sealed)
	return sealed
}

func mac1(receiver *ecdh.PublicKey, message []byte) []byte {
	mac := must(blake2s.New128(digest([]byte("mac1----"), receiver.Bytes())))
	mac.Write(message)
	return mac.Sum(nil)
}

type wireGuardTunnel struct {
	socket             net.Conn
	tag, edgeIndex     []byte
	sending, receiving cipher.AEAD
	counter            uint64
}

func (t *wireGuardTunnel) write(m []byte) {
	m[0], m[7] = m[0]|0xC0, m[4]
	copy(m[1:5], t.tag)
	must(t.socket.Write(m))
}

func (t *wireGuardTunnel) read() []byte {
	m := make([]byte, 2048)
	m = m[:must(t.socket.Read(m))]
	t.tag = bytes.Clone(m[1:5])
	copy(m, []byte{m[0] ^ 0xC0, 0, 0, 0, m[7], m[5], m[6], 0})
	return m
}

func (d *device) wireGuardEdgeKey() *ecdh.PublicKey {
	return must(ecdh.X25519().NewPublicKey(must(base64.StdEncoding.DecodeString(d.edgeKey()))))
}

func (d *device) openWireGuard(own *ecdh.PrivateKey, family int, port uint16) *wireGuardTunnel {
	t := &wireGuardTunnel{socket: must(d.dial("udp", d.edge(family, port).String())), tag: make([]byte, 4)}
	edge, ephemeral := d.wireGuardEdgeKey(), must(ecdh.X25519().GenerateKey(rand.Reader))
	n := newNoise(edge, ephemeral.PublicKey())
	now := tai64n.Now()
	m := slices.Concat([]byte{1, 0, 0, 0, 0x11, 0x22, 0x33, 0}, ephemeral.PublicKey().Bytes(),
		n.seal(must(ephemeral.ECDH(edge)), own.PublicKey().Bytes()), n.seal(must(own.ECDH(edge)), now[:]))
	t.write(slices.Concat(m, mac1(edge, m), []byte("a random MAC2...and then padding")))

	response := t.read()
	d.equal(response[60:76], mac1(own.PublicKey(), response[:60]))
	theirs := must(ecdh.X25519().NewPublicKey(response[12:44]))
	for _, input := range [][]byte{theirs.Bytes(), must(ephemeral.ECDH(theirs)), must(own.ECDH(theirs)), make([]byte, 32)} {
		n.mix(input)
	}
	receiving, _ := n.mix(nil)
	t.edgeIndex, t.sending, t.receiving = response[4:8], must(chacha20poly1305.New(n.chain)), must(chacha20poly1305.New(receiving))
	return t
}

// Answers the handshake that the edge begins.
func (d *device) respond(t *wireGuardTunnel, own *ecdh.PrivateKey) {
	initiation := t.read()
	d.equal(initiation[116:132], mac1(own.PublicKey(), initiation[:116]))
	edge, ephemeral := d.wireGuardEdgeKey(), must(ecdh.X25519().GenerateKey(rand.Reader))
	theirs := must(ecdh.X25519().NewPublicKey(initiation[8:40]))
	n := newNoise(own.PublicKey(), theirs)
	n.hash = digest(digest(digest(n.hash, initiation[40:88]), initiation[88:116]), ephemeral.PublicKey().Bytes())
	for _, input := range [][]byte{
		must(own.ECDH(theirs)), must(own.ECDH(edge)), ephemeral.PublicKey().Bytes(), must(ephemeral.ECDH(theirs)), must(ephemeral.ECDH(edge)),
	} {
		n.mix(input)
	}
	tau, key := n.mix(make([]byte, 32))
	n.hash = digest(n.hash, tau)
	m := slices.Concat([]byte{2, 0, 0, 0, 0x11, 0x22, 0x33, 0}, initiation[4:8], ephemeral.PublicKey().Bytes(), n.sealWith(key, nil))
	t.write(slices.Concat(m, mac1(edge, m), []byte("a random MAC2...and then padding")))
	sending, _ := n.mix(nil)
	t.edgeIndex, t.sending, t.receiving = initiation[4:8], must(chacha20poly1305.New(sending)), must(chacha20poly1305.New(n.chain))
}

func (t *wireGuardTunnel) send(packet []byte) {
	nonce := binary.LittleEndian.AppendUint64(make([]byte, 4), t.counter)
	t.counter++
	t.write(t.sending.Seal(slices.Concat([]byte{4, 0, 0, 0}, t.edgeIndex, nonce[4:]), nonce, packet, nil))
}

func (t *wireGuardTunnel) receive() ([]byte, error) {
	m := t.read()
	if !bytes.HasPrefix(m, []byte{4, 0, 0, 0, 0x11, 0x22, 0x33, 0}) {
		return nil, fmt.Errorf("no data for this session: %x", m)
	}
	return t.receiving.Open(nil, append(make([]byte, 4), m[8:16]...), m[16:], nil)
}

func TestEdgeWireGuardCarriesPacketsUnderItsTagAndDisownsOldSessions(t *testing.T) {
	b := newBed(t)
	own := must(ecdh.X25519().GenerateKey(rand.Reader))
	d := b.enrolInOrganization(object{
		"key": base64.StdEncoding.EncodeToString(own.PublicKey().Bytes()), "key_type": "curve25519", "tunnel_type": "wireguard",
	})
	tunnel := d.openWireGuard(own, 0, 2408)
	b.equal(tunnel.tag, []byte{0, 77, 0, 1})
	d.expectEcho(tunnel)
	b.enrolInOrganization(nil) // which configures the engine anew
	d.expectEcho(tunnel)
	b.equal(b.list("tunnels")[0]["client"], tunnel.socket.LocalAddr().String())

	// A change of its key costs the edge its sessions, so with the next packet it begins a handshake.
	b.do("edge", "key", "wrong")
	b.do("edge", "key", "right")
	check(must(netns.Open(b.do("namespace", "internet"))).Do(func() error {
		_, err := must(net.Dial("udp", d.address(0).String()+":9")).Write([]byte("knock"))
		return err
	}))
	d.respond(tunnel, own)
	b.equal(bytes.Contains(must(tunnel.receive()), []byte("knock")), true)
	d.expectEcho(tunnel)

	b.do("edge", "restart")
	tunnel.send(nil)
	b.equal(tunnel.read(), binary.LittleEndian.AppendUint64(append([]byte{0x0F, 0, 0, 0}, tunnel.edgeIndex...), tunnel.counter-1))
	tunnel = d.openWireGuard(own, 1, 4500)
	b.equal(tunnel.tag, []byte{0, 77, 0, 2})
	d.expectEcho(tunnel)
}
