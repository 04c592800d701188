package sites

import (
	"encoding/binary"
	"io"
	"net"
	"net/netip"
	"sync/atomic"
	"time"
)

// ListenForEcho sends back whatever comes to port 7 (RFC 862): over TCP at any address of the
// namespace, over UDP at the given ones.
func ListenForEcho(addresses []netip.Addr) error {
	listener, err := net.Listen("tcp", ":7")
	if err != nil {
		return err
	}
	go func() {
		for {
			connection, err := listener.Accept()
			if err != nil {
				return
			}
			go func() {
				defer connection.Close()
				// Hidden from Copy, which would splice and hold two more descriptors.
				io.Copy(struct{ io.Writer }{connection}, struct{ io.Reader }{connection})
			}()
		}
	}()
	return answerDatagrams(addresses, 7, func(datagram []byte) []byte { return datagram })
}

// A Clock is a time server (RFC 5905). It is safe for concurrent use.
type Clock struct{ offset atomic.Int64 }

// SetOffset says by how much it is ahead of the Mac's.
func (c *Clock) SetOffset(offset time.Duration) { c.offset.Store(int64(offset)) }

// Listen answers at port 123 of the addresses.
func (c *Clock) Listen(addresses []netip.Addr) error {
	return answerDatagrams(addresses, 123, c.answer)
}

func (c *Clock) answer(request []byte) []byte {
	const size, modeClient, modeServer, versionBits = 48, 3, 4, 0x38
	if len(request) < size || request[0]&7 != modeClient {
		return nil
	}
	const from1900To1970 = 2_208_988_800
	now := time.Now().Add(time.Duration(c.offset.Load()))
	stamp := uint64(now.Unix()+from1900To1970)<<32 | uint64(now.Nanosecond())<<32/1e9

	answer := make([]byte, size)
	answer[0], answer[1], answer[2] = request[0]&versionBits|modeServer, 1, request[2] // stratum, poll
	copy(answer[12:], "TEST")
	binary.BigEndian.PutUint64(answer[16:], stamp) // reference
	copy(answer[24:32], request[40:])              // origin
	binary.BigEndian.PutUint64(answer[32:], stamp) // received
	binary.BigEndian.PutUint64(answer[40:], stamp) // transmitted
	return answer
}

func answerDatagrams(addresses []netip.Addr, port uint16, answer func([]byte) []byte) error {
	for _, address := range addresses {
		socket, err := net.ListenUDP("udp", net.UDPAddrFromAddrPort(netip.AddrPortFrom(address, port)))
		if err != nil {
			return err
		}
		go func() {
			buffer := make([]byte, 1<<16)
			for {
				size, from, err := socket.ReadFromUDPAddrPort(buffer)
				if err != nil {
					return
				}
				if reply := answer(buffer[:size]); reply != nil {
					socket.WriteToUDPAddrPort(reply, from)
				}
			}
		}()
	}
	return nil
}
