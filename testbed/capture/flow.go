package capture

import (
	"encoding/binary"
	"net/netip"
	"strconv"

	"github.com/miekg/dns"
	"golang.org/x/sys/unix"
)

// A Flow is what packets of one kind have in common.
type Flow struct {
	FromMac bool `json:"from_mac"`
	// "tcp", "udp", "icmp", "fragment" for all but the first of a packet, "link" for the discovery of
	// neighbours and multicast listeners, "port-unreachable" for that error of ICMPv4, else the number.
	Protocol        string     `json:"protocol"`
	Source          netip.Addr `json:"source"`
	SourcePort      uint16     `json:"source_port"`
	Destination     netip.Addr `json:"destination"`
	DestinationPort uint16     `json:"destination_port"`
	// The name that a DNS message in the clear asks for.
	Question string `json:"question"`
}

func parse(packet []byte) Flow {
	var flow Flow
	var protocol byte
	var payload []byte
	later := false // a fragment without the header of its protocol
	switch {
	case len(packet) >= 20 && packet[0]>>4 == 4:
		flow.Source, flow.Destination = netip.AddrFrom4([4]byte(packet[12:])), netip.AddrFrom4([4]byte(packet[16:]))
		protocol, payload = packet[9], after(packet, int(packet[0]&15)*4)
		later = binary.BigEndian.Uint16(packet[6:])&0x1fff != 0
	case len(packet) >= 40 && packet[0]>>4 == 6:
		flow.Source, flow.Destination = netip.AddrFrom16([16]byte(packet[8:])), netip.AddrFrom16([16]byte(packet[24:]))
		protocol, payload = packet[6], packet[40:]
		if protocol == unix.IPPROTO_HOPOPTS && len(payload) >= 8 {
			protocol, payload = payload[0], after(payload, 8+8*int(payload[1]))
		}
		if protocol == unix.IPPROTO_FRAGMENT && len(payload) >= 8 {
			later = binary.BigEndian.Uint16(payload[2:])>>3 != 0
			protocol, payload = payload[0], payload[8:]
		}
	}

	switch {
	case later:
		flow.Protocol = "fragment"
	case protocol == unix.IPPROTO_UDP && len(payload) >= 8:
		flow.setTransport("udp", payload, payload[8:])
	case protocol == unix.IPPROTO_TCP && len(payload) >= 20:
		flow.setTransport("tcp", payload, after(payload, int(payload[12]>>4)*4+2))
	case protocol == unix.IPPROTO_IGMP, protocol == unix.IPPROTO_ICMPV6 && len(payload) > 0 && isLinkUpkeep(payload[0]):
		flow.Protocol = "link"
	case protocol == unix.IPPROTO_ICMP && len(payload) > 1 && payload[0] == 3 && payload[1] == 3:
		flow.Protocol = "port-unreachable"
	case protocol == unix.IPPROTO_ICMP, protocol == unix.IPPROTO_ICMPV6:
		flow.Protocol = "icmp"
	default:
		flow.Protocol = strconv.Itoa(int(protocol))
	}
	return flow
}

func (f *Flow) setTransport(protocol string, header, message []byte) {
	f.Protocol = protocol
	f.SourcePort, f.DestinationPort = binary.BigEndian.Uint16(header), binary.BigEndian.Uint16(header[2:])
	const dnsHeader = 12
	if (f.SourcePort == 53 || f.DestinationPort == 53) && len(message) > dnsHeader {
		f.Question, _, _ = dns.UnpackDomainName(message, dnsHeader)
	}
}

// RFC 2710, RFC 4861 and RFC 3810.
func isLinkUpkeep(icmpType byte) bool { return 130 <= icmpType && icmpType <= 137 || icmpType == 143 }

func after(bytes []byte, count int) []byte { return bytes[min(count, len(bytes)):] }
