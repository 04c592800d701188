package world

import (
	"errors"
	"fmt"
	"net/netip"
	"slices"

	"testbed/netns"
	"testbed/plan"
)

// Each end's name of a link on the way from the internet to the distant site.
const (
	onward  = "onward"
	homeway = "homeway"
)

// AddDistantHosts builds the hosts of plan.Distant. Nothing runs on them: they forward packets and
// answer pings.
func (w *World) AddDistantHosts() error {
	w.mutex.Lock()
	defer w.mutex.Unlock()
	before := w.Internet
	for i, host := range plan.Distant {
		next, err := netns.New()
		if err != nil {
			return err
		}
		var gateways []netip.Addr
		for _, address := range host.Addresses {
			gateways = append(gateways, address.Prev())
		}
		lines := slices.Concat(
			[]string{
				fmt.Sprintf("link add %s type veth peer name %s netns %s", onward, homeway, next.Path()),
				"link set " + onward + " up",
			},
			linkLocal(onward, "fe80::1"), onLink("add", onward, gateways))
		for _, further := range plan.Distant[i+1:] {
			for family, address := range further.Addresses {
				lines = append(lines, fmt.Sprintf("route add %s via %s", plan.WithLength(address).Masked(), host.Addresses[family]))
			}
		}
		err = errors.Join(next.Set(routerSettings...), before.IP(lines...),
			next.IP(slices.Concat([]string{"link set lo up", "link set " + homeway + " up"},
				linkLocal(homeway, "fe80::2"), onLink("add", homeway, host.Addresses), defaultRoutes(homeway, gateways))...))
		if host.Name == plan.SilentRouter {
			err = errors.Join(err, next.Run([]string{
				"add table inet silence",
				"add chain inet silence sent { type filter hook output priority filter; }",
				"add rule inet silence sent icmp type time-exceeded drop",
				"add rule inet silence sent icmpv6 type time-exceeded drop",
			}, "nft", "-f", "-"))
		}
		if err != nil {
			return err
		}
		w.distant = append(w.distant, next)
		before = next
	}
	return nil
}
