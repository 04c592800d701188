package tests

import (
	"bytes"
	"encoding/binary"
	"net/netip"
	"slices"
)

// A tunnel is a client's end of one, whatever its protocol.
type tunnel interface {
	send(packet []byte)
	receive() ([]byte, error)
}

// A UDP packet to the echo of site.example that fills the tunnel's MTU.
func echoRequest(from netip.Addr, filling byte) []byte {
	const size, udp = 1280, 17
	header := []byte{0x45, 0, size >> 8, size & 0xff, 0, 0, 0, 0, 64, udp, 0, 0}
	to := addressOf("site.example", 0)
	if from.Is6() {
		header, to = []byte{0x60, 0, 0, 0, (size - 40) >> 8, (size - 40) & 0xff, udp, 64}, addressOf("site.example", 1)
	}
	addresses := append(from.AsSlice(), to.AsSlice()...)
	if header = append(header, addresses...); from.Is4() {
		copy(header[10:], checksum(header))
	}
	length := binary.BigEndian.AppendUint16(nil, uint16(size-len(header)))
	datagram := slices.Concat([]byte{0x40, 0, 0, 7}, length, []byte{0, 0}, bytes.Repeat([]byte{filling}, size-len(header)-8))
	copy(datagram[6:], checksum(slices.Concat(addresses, []byte{0, udp}, length, datagram)))
	return append(header, datagram...)
}

func checksum(bytes []byte) []byte {
	sum := 0
	for i := 0; i < len(bytes); i += 2 {
		sum += int(binary.BigEndian.Uint16(bytes[i:]))
	}
	return binary.BigEndian.AppendUint16(nil, uint16(0xffff-sum%0xffff))
}

// The echo comes back in both families, and not for a packet from another's address.
func (d *device) expectEcho(through tunnel) {
	d.Helper()
	through.send(echoRequest(d.address(0).Next(), 'x'))
	for family := range 2 {
		sent := echoRequest(d.address(family), 'e')
		through.send(sent)
		got := must(through.receive())
		if len(got) != len(sent) || got[0] != sent[0] || !bytes.Equal(got[48:], sent[48:]) {
			d.Errorf("not the echo: %x", got)
		}
	}
}
