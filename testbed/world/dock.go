package world

import (
	"errors"
	"fmt"
	"slices"

	"testbed/plan"
)

// The ends of the dock's cable.
const (
	cable    = "en5"
	dockSide = "dock" // the router's
)

// Dock plugs the Mac in beside the network that it is in. The cable is the better way then.
func (w *World) Dock() error {
	w.mutex.Lock()
	defer w.mutex.Unlock()
	if w.isDocked {
		return nil
	}
	w.isDocked = true
	var back, ways []string
	for family, router := range plan.Dock.Router {
		back = append(back, fmt.Sprintf("route replace %s via %s", plan.WithLength(router).Masked(), plan.RouterOutside[family]))
		ways = append(ways, fmt.Sprintf("route replace default via %s dev %s metric 50", router, cable))
	}
	plugged := []string{
		fmt.Sprintf("link add %s type veth peer name %s netns %s", dockSide, cable, w.Mac.Path()),
		"link set " + dockSide + " up",
	}
	return errors.Join(w.Internet.IP(back...),
		w.Router.IP(slices.Concat(plugged, linkLocal(dockSide, "fe80::1"), onLink("add", dockSide, plan.Dock.Router))...),
		w.Mac.IP(slices.Concat([]string{"link set " + cable + " up"}, onLink("add", cable, plan.Dock.Mac), ways)...))
}

// Undock pulls the cable.
func (w *World) Undock() error {
	w.mutex.Lock()
	defer w.mutex.Unlock()
	if !w.isDocked {
		return nil
	}
	w.isDocked = false
	return w.Router.IP("link delete " + dockSide)
}
