// Package world builds the three computers and the links between them, and breaks these on request.
package world

import (
	"errors"
	"fmt"
	"net/netip"
	"slices"
	"sync"

	"testbed/netns"
	"testbed/plan"
)

// The links' names.
const (
	MacLink = "en0"
	inside  = "lan" // the router's, towards the Mac
	Outside = "wan" // both ends, between the router and the internet
)

// A World is safe for concurrent use.
type World struct {
	Mac, Router, Internet netns.Namespace
	root                  string

	mutex    sync.Mutex
	uplink   *plan.Uplink // nil while the Mac is in no network
	isDocked bool
	// Those that each uplink names, in place of its router's.
	resolvers []string
	faults    faults
	distant   []netns.Namespace
}

// Build makes the calling process's namespace, which must be a new one, the internet. The root is the
// folder that stands for the Mac's "/".
func Build(root string) (*World, error) {
	w := &World{root: root}
	var errs [3]error
	w.Internet, errs[0] = netns.Current()
	w.Router, errs[1] = netns.New()
	w.Mac, errs[2] = netns.New()
	if err := errors.Join(errs[:]...); err != nil {
		return nil, err
	}
	for _, step := range []func() error{w.tuneKernels, w.buildRouter, w.buildInternet, w.buildMac} {
		if err := step(); err != nil {
			return nil, err
		}
	}
	return w, w.ChangeUplink(plan.Uplinks[0].Name)
}

// A new namespace inherits the computer's IPv4 settings. Without the search for duplicates an IPv6
// address is of use at once.
var (
	commonSettings = []string{
		"ipv4/conf/all/rp_filter=0", "ipv4/conf/default/rp_filter=0",
		"ipv6/conf/all/accept_dad=0", "ipv6/conf/default/accept_dad=0",
		"ipv6/conf/default/router_solicitations=0",
		"ipv4/icmp_ratelimit=0", "ipv6/icmp/ratelimit=0",
	}
	routerSettings = append([]string{"ipv4/ip_forward=1", "ipv6/conf/all/forwarding=1"}, commonSettings...)
)

func (w *World) tuneKernels() error {
	mac := append([]string{"ipv4/ip_forward=0", "ipv4/ping_group_range=0 2147483647"}, commonSettings...)
	return errors.Join(w.Mac.Set(mac...), w.Router.Set(routerSettings...), w.Internet.Set(routerSettings...))
}

func (w *World) buildRouter() error {
	err := w.Router.IP(slices.Concat(
		[]string{
			"link set lo up",
			fmt.Sprintf("link add %s type veth peer name %s netns %s", inside, MacLink, w.Mac.Path()),
			fmt.Sprintf("link add %s type veth peer name %s netns %s", Outside, Outside, w.Internet.Path()),
			"link set " + inside + " up",
			"link set " + Outside + " up",
		},
		linkLocal(inside, "fe80::1"), linkLocal(Outside, "fe80::2"),
		onLink("add", inside, plan.RouterAddresses()),
		onLink("add", Outside, plan.RouterOutside),
		[]string{fmt.Sprintf("address add %s dev lo", plan.OfficeResolver)},
		defaultRoutes(Outside, plan.InternetSide))...)
	intercept := []string{
		fmt.Sprintf("route add local default dev lo table %d", interceptTable),
		fmt.Sprintf("rule add fwmark %d table %[1]d", interceptTable),
	}
	return errors.Join(err,
		w.Router.Run(intercept, "ip", "-4", "-batch", "-"),
		w.Router.Run(intercept, "ip", "-6", "-batch", "-"))
}

// Only the local networks lie behind the router: what is for nobody ends here, as unreachable.
func (w *World) buildInternet() error {
	lines := slices.Concat(
		[]string{"link set lo up", "link set " + Outside + " up"},
		linkLocal(Outside, "fe80::1"),
		onLink("add", Outside, plan.InternetSide))
	for _, address := range slices.Concat(plan.Addresses(), plan.EgressAddresses, plan.IntranetAddresses, plan.SignalAddresses) {
		lines = append(lines, fmt.Sprintf("address add %s dev lo", address))
	}
	for _, address := range plan.RouterAddresses() {
		router := plan.RouterOutside[0]
		if address.Is6() {
			router = plan.RouterOutside[1]
		}
		lines = append(lines, fmt.Sprintf("route add %s via %s", plan.WithLength(address).Masked(), router))
	}
	return w.Internet.IP(lines...)
}

// The alias is how the client's platform layer knows that it may change this network
// (src/platform/platform/own_network.h).
func (w *World) buildMac() error {
	mark := "platform-root:" + w.root[max(0, len(w.root)-200):]
	return errors.Join(w.writeHosts(), w.Mac.Run(nil, "ip", "link", "set", "lo", "up", "alias", mark))
}

// The kernel makes its own only once it has noticed the carrier, which can take a second. Until a
// router has one, it cannot ask for the neighbours that it forwards to.
func linkLocal(link, address string) []string {
	return []string{fmt.Sprintf("address add %s/64 dev %s", address, link)}
}

func onLink(verb, link string, addresses []netip.Addr) (lines []string) {
	for _, address := range addresses {
		lines = append(lines, fmt.Sprintf("address %s %s dev %s", verb, plan.WithLength(address), link))
	}
	return lines
}

func defaultRoutes(link string, gateways []netip.Addr) (lines []string) {
	for _, gateway := range gateways {
		lines = append(lines, fmt.Sprintf("route replace default via %s dev %s metric 100", gateway, link))
	}
	return lines
}
