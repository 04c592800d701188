// Package plan says who has which name and address in the test bed's world.
//
// What the client has built in stands in src/libs/system/product/service_addresses.h; a test holds
// the two against each other.
package plan

import (
	"encoding/binary"
	"net/netip"
	"slices"
	"strings"
)

// A Role is what a host answers.
type Role int

const (
	Site Role = iota
	ConsumerAPI
	OrganizationAPI
	EitherAPI
	Access
	Resolver
	Edge
	Probe
	HelpDesk
)

// A Host is a name with its addresses. A name that begins with "*." stands for any one label there.
type Host struct {
	Name      string
	Role      Role
	Addresses []netip.Addr
}

const (
	AccessDomain        = "access.quorvane.example"
	FedrampAccessDomain = "fed.access.quorvane.example"
	GatewayDomain       = "gateway.quorvane.example"
	// Below this the edge presents a chain; under its other names, the pinned key.
	ChainDomain = "chain.edge.quorvane.example"
	// The router's name, and that of its captive portal.
	RouterName = "router.home.arpa"
	// Only the router's resolver knows this name.
	IntranetName = "intranet.corp.example"
)

var (
	EdgeAddresses  = addresses("192.0.2.40 2001:db8:40::1")
	HTTP3Addresses = addresses("192.0.2.12 2001:db8:c::1")
	TimeAddresses  = addresses("192.0.2.123 2001:db8:123::1")
	// Whence the edge dials for those who use it as a proxy.
	EgressAddresses = addresses("192.0.2.41 2001:db8:41::1")
	// Where IntranetName leads.
	IntranetAddresses = addresses("203.0.113.50 2001:db8:150::1")

	// An organisation's own emergency signal.
	SignalAddresses = addresses("203.0.113.60 2001:db8:160::1")

	MasquePorts    = []uint16{443, 4443, 8095, 8443}
	WireGuardPorts = []uint16{2408, 500, 1701, 4500}

	// The devices' addresses in the tunnel.
	TunnelNetworks = []netip.Prefix{
		netip.MustParsePrefix("172.16.0.0/16"),
		netip.MustParsePrefix("2001:db8:cafe::/64"),
	}
)

var (
	access    = addresses("192.0.2.25 2001:db8:25::1")
	resolvers = addresses("192.0.2.53 198.51.100.53 2001:db8:53::1 2001:db8:53::2")
	portals   = addresses("192.0.2.31 192.0.2.32 192.0.2.33 2001:db8:31::1 2001:db8:32::1")
	web       = addresses("192.0.2.80 2001:db8:80::1")
	vendors   = addresses("198.51.100.80 2001:db8:180::1")
	site      = addresses("203.0.113.10 2001:db8:110::1")
)

// Hosts are all that the internet has.
var Hosts = []Host{
	{"api.quorvane.example", ConsumerAPI, addresses("192.0.2.20 2001:db8:20::1")},
	{"gatefold.api.quorvane.example", OrganizationAPI, addresses("192.0.2.21 2001:db8:21::1")},
	{"fed.api.quorvane.example", OrganizationAPI, addresses("192.0.2.22 2001:db8:22::1")},
	{"staging.api.quorvane.example", EitherAPI, addresses("192.0.2.23 2001:db8:23::1")},
	{AccessDomain, Access, access},
	{FedrampAccessDomain, Access, access},
	{"*." + AccessDomain, Access, access},
	{"*." + FedrampAccessDomain, Access, access},

	{"dns.quorvane.example", Resolver, resolvers},
	{"malware.dns.quorvane.example", Resolver, addresses("192.0.2.54 2001:db8:54::1")},
	{"full.dns.quorvane.example", Resolver, addresses("192.0.2.55 2001:db8:55::1")},
	{GatewayDomain, Resolver, resolvers},
	{"*." + GatewayDomain, Resolver, resolvers},
	{"*.fed." + GatewayDomain, Resolver, resolvers},

	{"gatefold.edge.quorvane.example", Edge, EdgeAddresses},
	{"gatefold-proxy.edge.quorvane.example", Edge, EdgeAddresses},
	{"consumer.edge.quorvane.example", Edge, EdgeAddresses},
	{"consumer-proxy.edge.quorvane.example", Edge, EdgeAddresses},
	{"*." + ChainDomain, Edge, EdgeAddresses},

	{"connectivity.quorvane.example", Probe, addresses("192.0.2.10 2001:db8:a::1")},
	{"probe.quorvane.example", Probe, addresses("192.0.2.11 2001:db8:b::1")},
	{"h3.quorvane.example", Probe, HTTP3Addresses},
	{"portal-1.quorvane.example", Probe, portals},
	{"portal-2.quorvane.example", Probe, portals},
	{"portal-3.quorvane.example", Probe, portals},
	{"connecttest.desktop-vendor.example", Probe, vendors},
	{"captive.os-vendor.example", Probe, vendors},
	{"connectivitycheck.phone-vendor.example", Probe, vendors},

	{"time.quorvane.example", Site, TimeAddresses},
	{"www.quorvane.example", Site, web},
	{"help.quorvane.example", Site, web},
	{"support.quorvane.example", HelpDesk, web},
	{"downloads.quorvane.example", Site, web},
	{"www.os-vendor.example", Site, vendors},
	{"enrollment.os-vendor.example", Site, addresses("198.51.100.81 2001:db8:181::1")},
	{"profiles.os-vendor.example", Site, addresses("198.51.100.82 2001:db8:182::1")},
	{"login.identity-vendor.example", Site, vendors},

	{"site.example", Site, site},
	{"*.site.example", Site, site},
	{"other.example", Site, addresses("203.0.113.20 2001:db8:120::1")},
	{"v4.example", Site, addresses("203.0.113.30")},
	{"v6.example", Site, addresses("2001:db8:130::1")},
}

// Canonical gives a name as Hosts has it: in lower case, without a port or a final dot.
func Canonical(name string) string {
	if colon := strings.LastIndexByte(name, ':'); colon > strings.LastIndexByte(name, ']') {
		name = name[:colon]
	}
	return strings.TrimSuffix(strings.ToLower(name), ".")
}

// Find gives the host of that name. Of any other name it gives a site without addresses.
func Find(name string) (Host, bool) {
	name = Canonical(name)
	_, parent, _ := strings.Cut(name, ".")
	for _, wanted := range []string{name, "*." + parent} {
		for _, host := range Hosts {
			if host.Name == wanted {
				return host, true
			}
		}
	}
	return Host{Name: name}, false
}

// Addresses gives those of the hosts with one of the roles, or of all hosts, each once.
func Addresses(roles ...Role) []netip.Addr {
	var found []netip.Addr
	for _, host := range Hosts {
		if len(roles) == 0 || slices.Contains(roles, host.Role) {
			found = append(found, host.Addresses...)
		}
	}
	slices.SortFunc(found, netip.Addr.Compare)
	return slices.Compact(found)
}

// TunnelAddresses gives those of the n-th device, counted from 1.
func TunnelAddresses(n int) []netip.Addr {
	var both []netip.Addr
	for _, network := range TunnelNetworks {
		bytes := network.Addr().AsSlice()
		binary.BigEndian.PutUint16(bytes[len(bytes)-2:], uint16(n+1))
		address, _ := netip.AddrFromSlice(bytes)
		both = append(both, address)
	}
	return both
}

// Via says by which way a visitor with that address came: "tunnel", "proxy" or "direct".
func Via(visitor netip.Addr) string {
	switch {
	case TunnelNetworks[0].Contains(visitor) || TunnelNetworks[1].Contains(visitor):
		return "tunnel"
	case slices.Contains(EgressAddresses, visitor):
		return "proxy"
	}
	return "direct"
}

// AddressOf gives the address of a socket's "address:port".
func AddressOf(socket string) netip.Addr {
	parsed, _ := netip.ParseAddrPort(socket)
	return parsed.Addr().Unmap()
}

func addresses(list string) []netip.Addr {
	var parsed []netip.Addr
	for _, text := range strings.Fields(list) {
		parsed = append(parsed, netip.MustParseAddr(text))
	}
	return parsed
}
