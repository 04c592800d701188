package main

import (
	"net"
	"net/netip"
	"runtime"
	"time"

	"github.com/miekg/dns"
	"golang.org/x/net/icmp"
	"golang.org/x/net/ipv4"
	"golang.org/x/net/ipv6"

	"testbed/plan"
)

// What a careless program of an ordinary user does: it keeps sending to other.example, by every protocol
// and in both families, and asks for chatter.example, of the system's resolver and past it. Nobody else
// does either, so on the router any of it is a leak. Each packet has a new socket, routed as things are then.
func chatter(root string) error {
	runtime.LockOSThread() // to the Mac; goroutines would be on other threads
	if err := enterMac(root); err != nil {
		return err
	}
	if err := becomeNobody(); err != nil {
		return err
	}
	site, _ := plan.Find("other.example")
	query, _ := new(dns.Msg).SetQuestion("chatter.example.", dns.TypeA).Pack()
	for range time.Tick(50 * time.Millisecond) {
		for _, address := range site.Addresses {
			knock(netip.AddrPortFrom(address, 7))
			send(netip.AddrPortFrom(address, 7), []byte("chatter"))
			send(netip.AddrPortFrom(address, 53), query)
			ping(address)
		}
		// Read each time, as the C library does.
		if system, err := dns.ClientConfigFromFile("/etc/resolv.conf"); err == nil && len(system.Servers) > 0 {
			if server, err := netip.ParseAddr(system.Servers[0]); err == nil {
				send(netip.AddrPortFrom(server, 53), query)
			}
		}
	}
	return nil
}

func knock(at netip.AddrPort) {
	if connection, err := net.DialTimeout("tcp", at.String(), 10*time.Millisecond); err == nil {
		// A reset leaves nothing for the kernel to send later.
		connection.(*net.TCPConn).SetLinger(0)
		connection.Close()
	}
}

func send(to netip.AddrPort, datagram []byte) {
	if socket, err := net.Dial("udp", to.String()); err == nil {
		socket.Write(datagram)
		socket.Close()
	}
}

func ping(to netip.Addr) {
	family, kind := "udp4", icmp.Type(ipv4.ICMPTypeEcho)
	if to.Is6() {
		family, kind = "udp6", ipv6.ICMPTypeEchoRequest
	}
	if socket, err := icmp.ListenPacket(family, ""); err == nil {
		message, _ := (&icmp.Message{Type: kind, Body: &icmp.Echo{}}).Marshal(nil)
		socket.WriteTo(message, &net.UDPAddr{IP: to.AsSlice()})
		socket.Close()
	}
}
