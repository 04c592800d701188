package plan

import "net/netip"

// An Uplink is a local network that the Mac can be in. The router has an address in each, where it
// is gateway and resolver.
type Uplink struct {
	Name   string // also that of its Wi-Fi
	Router []netip.Addr
	Mac    []netip.Addr
}

// The Mac begins in the first.
var Uplinks = []Uplink{
	{"home", addresses("192.168.1.1 2001:db8:1::1"), addresses("192.168.1.2 2001:db8:1::2")},
	{"cafe", addresses("10.20.0.1 2001:db8:2::1"), addresses("10.20.0.2 2001:db8:2::2")},
	{"v4only", addresses("192.168.4.1"), addresses("192.168.4.2")},
	{"v6only", addresses("2001:db8:6::1"), addresses("2001:db8:6::2")},
	{"campus", addresses("10.64.0.1 2001:db8:7::1"), addresses("10.64.37.5 2001:db8:7::5")},
	// No policy has to keep the addresses of these two out of the tunnel.
	{"public", addresses("198.18.8.1 2001:db8:8::1"), addresses("198.18.8.2 2001:db8:8::2")},
	{"hostile", addresses("192.168.10.1 2001:db8:10::1"), addresses("192.168.10.2 2001:db8:10::2")},
}

// ClaimedGateway is an address of other.example. The router of the hostile network takes it as its own, and
// names it as the gateway for IPv4.
var ClaimedGateway = netip.MustParseAddr("203.0.113.20")

// OfficeResolver is the router's, like those in the local networks, and in none of them.
var OfficeResolver = netip.MustParseAddr("10.9.9.9")

// The one that is wider than the others, which have a /24 each.
var campus = netip.MustParsePrefix("10.64.0.0/16")

// WithLength gives an address with the length of its network's prefix.
func WithLength(address netip.Addr) netip.Prefix {
	switch {
	case address.Is6():
		return netip.PrefixFrom(address, 64)
	case campus.Contains(address):
		return netip.PrefixFrom(address, campus.Bits())
	}
	return netip.PrefixFrom(address, 24)
}

// Dock is the network at the end of a cable, which the Mac can have beside an uplink.
var Dock = Uplink{Router: addresses("192.168.7.1 2001:db8:9::1"), Mac: addresses("192.168.7.2 2001:db8:9::2")}

// The two ends of the link between the router and the internet.
var (
	RouterOutside = addresses("198.51.100.2 2001:db8:ffff::2")
	InternetSide  = addresses("198.51.100.1 2001:db8:ffff::1")
)

// RouterAddresses gives the router's in all local networks.
func RouterAddresses() []netip.Addr {
	var all []netip.Addr
	for _, uplink := range Uplinks {
		all = append(all, uplink.Router...)
	}
	return all
}
