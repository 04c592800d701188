// Package capture watches links and tells who talked to whom.
package capture

import (
	"bufio"
	"encoding/binary"
	"errors"
	"fmt"
	"net"
	"os"
	"sync"
	"syscall"
	"time"

	"golang.org/x/sys/unix"
)

// Enough for the headers and a DNS question.
const snapLength = 512

// A Capture is safe for concurrent use.
type Capture struct {
	socket *os.File
	raw    syscall.RawConn

	mutex  sync.Mutex
	flows  []Flow // in the order of their first packets
	counts map[Flow]int
	file   *os.File
	pcap   *bufio.Writer // nil when no file is written
}

// Start watches all links of the calling thread's namespace but one and the loopback, also those that
// come later, before any filter sees their packets. With a path it also writes their beginnings there,
// for tcpdump and its kin.
func Start(except, path string) (*Capture, error) {
	unwatched, err := net.InterfaceByName(except)
	if err != nil {
		return nil, err
	}
	fd, err := unix.Socket(unix.AF_PACKET, unix.SOCK_DGRAM|unix.SOCK_NONBLOCK|unix.SOCK_CLOEXEC, 0)
	if err != nil {
		return nil, err
	}
	c := &Capture{socket: os.NewFile(uintptr(fd), "capture"), counts: map[Flow]int{}}
	c.raw, _ = c.socket.SyscallConn()
	// Room for a whole download while this process waits for a processor.
	unix.SetsockoptInt(fd, unix.SOL_SOCKET, unix.SO_RCVBUFFORCE, 256<<20)
	allProtocols := binary.NativeEndian.Uint16([]byte{0, unix.ETH_P_ALL})
	err = errors.Join(passOver(fd, unwatched.Index), unix.Bind(fd, &unix.SockaddrLinklayer{Protocol: allProtocols}))
	if err == nil && path != "" {
		err = c.createFile(path)
	}
	if err != nil {
		c.socket.Close()
		return nil, err
	}
	go c.raw.Read(func(fd uintptr) bool {
		c.drain(int(fd))
		return false
	})
	return c, nil
}

// passOver has the kernel leave out the packets of that link and of the loopback, which would else take
// room in the socket's buffer.
func passOver(fd, link int) error {
	const loopback, linkOfPacket = 1, 0xfffff008 // SKF_AD_OFF + SKF_AD_IFINDEX
	program := []unix.SockFilter{
		{Code: unix.BPF_LD | unix.BPF_W | unix.BPF_ABS, K: linkOfPacket},
		{Code: unix.BPF_JMP | unix.BPF_JEQ | unix.BPF_K, K: loopback, Jt: 2},
		{Code: unix.BPF_JMP | unix.BPF_JEQ | unix.BPF_K, K: uint32(link), Jt: 1},
		{Code: unix.BPF_RET | unix.BPF_K, K: 1 << 18}, // all of a packet
		{Code: unix.BPF_RET | unix.BPF_K},
	}
	return unix.SetsockoptSockFprog(fd, unix.SOL_SOCKET, unix.SO_ATTACH_FILTER,
		&unix.SockFprog{Len: uint16(len(program)), Filter: &program[0]})
}

// A Count is a flow with the number of its packets.
type Count struct {
	Flow
	Packets int `json:"packets"`
}

// Take gives all that crossed the links since the last call. It fails if any packet went unseen: a
// capture with holes proves nothing.
func (c *Capture) Take() ([]Count, error) {
	var statistics *unix.TpacketStats
	var err error
	c.raw.Control(func(fd uintptr) {
		c.drain(int(fd))
		statistics, err = unix.GetsockoptTpacketStats(int(fd), unix.SOL_PACKET, unix.PACKET_STATISTICS)
	})
	if err != nil {
		return nil, err
	}
	if statistics.Drops > 0 {
		return nil, fmt.Errorf("the capture missed %d packets", statistics.Drops)
	}
	c.mutex.Lock()
	defer c.mutex.Unlock()
	var taken []Count
	for _, flow := range c.flows {
		taken = append(taken, Count{flow, c.counts[flow]})
	}
	c.flows, c.counts = nil, map[Flow]int{}
	return taken, nil
}

// Stop ends the capture and completes its file.
func (c *Capture) Stop() error {
	c.raw.Control(func(fd uintptr) { c.drain(int(fd)) })
	c.socket.Close()
	if c.pcap == nil {
		return nil
	}
	defer c.file.Close()
	return c.pcap.Flush()
}

func (c *Capture) drain(fd int) {
	buffer := make([]byte, snapLength)
	for c.readOne(fd, buffer) {
	}
}

func (c *Capture) readOne(fd int, buffer []byte) bool {
	c.mutex.Lock()
	defer c.mutex.Unlock()
	size, from, err := unix.Recvfrom(fd, buffer, unix.MSG_TRUNC)
	if err != nil {
		return err == unix.EINTR
	}
	link := from.(*unix.SockaddrLinklayer)
	kind := binary.BigEndian.Uint16(binary.NativeEndian.AppendUint16(nil, link.Protocol))
	if kind != unix.ETH_P_IP && kind != unix.ETH_P_IPV6 {
		return true
	}
	packet := buffer[:min(size, len(buffer))]
	flow := parse(packet)
	flow.FromMac = link.Pkttype != unix.PACKET_OUTGOING
	if c.counts[flow]++; c.counts[flow] == 1 {
		c.flows = append(c.flows, flow)
	}
	if c.pcap != nil {
		now := time.Now()
		binary.Write(c.pcap, binary.LittleEndian,
			[]uint32{uint32(now.Unix()), uint32(now.Nanosecond() / 1000), uint32(len(packet)), uint32(size)})
		c.pcap.Write(packet)
	}
	return true
}

func (c *Capture) createFile(path string) (err error) {
	if c.file, err = os.Create(path); err != nil {
		return err
	}
	const magic, version, rawIP = 0xa1b2c3d4, 4<<16 | 2, 101
	c.pcap = bufio.NewWriter(c.file)
	return binary.Write(c.pcap, binary.LittleEndian, []uint32{magic, version, 0, 0, snapLength, rawIP})
}
