package netns

import (
	"context"
	"errors"
	"net"
	"syscall"

	"golang.org/x/sys/unix"
)

// Sockets that may answer from any address, as those must that get what was meant for another.
var transparent = net.ListenConfig{Control: func(_, _ string, socket syscall.RawConn) (err error) {
	failed := socket.Control(func(fd uintptr) { err = unix.SetsockoptInt(int(fd), unix.SOL_IP, unix.IP_TRANSPARENT, 1) })
	return errors.Join(failed, err)
}}

// Listen takes the TCP connections to a port, such as ":80", whatever address they were meant for.
func Listen(port string) (net.Listener, error) {
	return transparent.Listen(context.Background(), "tcp", port)
}

// ListenPacket does the same for "udp4" or "udp6".
func ListenPacket(family, port string) (net.PacketConn, error) {
	return transparent.ListenPacket(context.Background(), family, port)
}
