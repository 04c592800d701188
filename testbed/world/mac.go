package world

import (
	"errors"
	"fmt"
	"io/fs"
	"os"
	"os/exec"
	"path/filepath"
	"slices"

	"testbed/plan"
)

// What a Mac's own services would know, the client's platform layer reads from these files below the
// root (src/platform/platform/README.md).
const (
	ResolvConf    = "etc/resolv.conf"
	hostsFile     = "etc/hosts"
	leaseFile     = "var/db/platform/network/" + MacLink + ".dns"
	wifiFile      = "var/db/platform/network/" + MacLink + ".ssid"
	captiveFile   = "var/db/platform/network/" + MacLink + ".captive"
	powerFile     = "var/db/platform/power/events"
	resolversFile = "var/db/platform/config_store/Setup.Network.Service." + MacLink + ".DNS"
)

// ChangeUplink takes the Mac out of its network and into the one of that name, or into "none".
func (w *World) ChangeUplink(name string) error {
	var next *plan.Uplink
	if i := slices.IndexFunc(plan.Uplinks, func(u plan.Uplink) bool { return u.Name == name }); i >= 0 {
		next = &plan.Uplinks[i]
	} else if name != "none" {
		return fmt.Errorf("there is no network %q", name)
	}
	w.mutex.Lock()
	defer w.mutex.Unlock()
	w.uplink = next
	return errors.Join(w.leaveLocked(), w.joinLocked())
}

// NameResolvers has the Mac join its network anew, where others are named as resolvers. "router" stands
// for the usual ones.
func (w *World) NameResolvers(addresses []string) error {
	if addresses[0] == "router" {
		addresses = nil
	}
	w.mutex.Lock()
	defer w.mutex.Unlock()
	w.resolvers = addresses
	return errors.Join(w.leaveLocked(), w.joinLocked())
}

// Sleep announces that the Mac goes to sleep and takes its network away. Its programs run on.
func (w *World) Sleep() error {
	w.mutex.Lock()
	defer w.mutex.Unlock()
	return errors.Join(w.write(powerFile, os.O_APPEND, "sleep\n"), w.leaveLocked())
}

// Wake announces the wake-up; as on a Mac, the network comes after it.
func (w *World) Wake() error {
	w.mutex.Lock()
	defer w.mutex.Unlock()
	return errors.Join(w.write(powerFile, os.O_APPEND, "wake\n"), w.joinLocked())
}

// SetCaptive says whether the operating system has noticed a portal.
func (w *World) SetCaptive(noticed bool) error {
	if noticed {
		return w.replace(captiveFile, "websheet\n")
	}
	return w.remove(captiveFile)
}

// OverwriteResolver does what another program does that wants the Mac to ask its server.
func (w *World) OverwriteResolver(server string) error {
	return errors.Join(w.write(ResolvConf, os.O_TRUNC, "nameserver "+server+"\n"),
		w.replace(resolversFile, "ServerAddresses[] "+server+"\n"))
}

// AnswerForExtension hands the answer to the installation's stand-in for the system, which keeps it.
func (w *World) AnswerForExtension(answer string) error {
	system := exec.Command(filepath.Join(w.root, "sbin/launchd"), answer)
	system.Env = []string{"PLATFORM_ROOT=" + w.root}
	if output, err := system.CombinedOutput(); err != nil {
		return fmt.Errorf("%w: %s", err, output)
	}
	return nil
}

func (w *World) leaveLocked() error {
	return errors.Join(w.Mac.IP("link set "+MacLink+" down", "address flush dev "+MacLink),
		w.Router.IP(fmt.Sprintf("address flush dev %s to %s", inside, plan.ClaimedGateway)),
		w.remove(wifiFile), w.lease(""))
}

// The files come first: whoever hears of the new addresses finds all else in place.
func (w *World) joinLocked() error {
	if w.uplink == nil {
		return nil
	}
	named := w.resolvers
	if named == nil {
		for _, address := range w.uplink.Router {
			named = append(named, address.String())
		}
	}
	resolvers := ""
	for _, address := range named {
		resolvers += "nameserver " + address + "\n"
	}
	routes := defaultRoutes(MacLink, w.uplink.Router)
	if w.uplink.Name == "hostile" {
		if err := w.Router.IP(fmt.Sprintf("address replace %s dev %s", plan.ClaimedGateway, inside)); err != nil {
			return err
		}
		routes = append(routes, fmt.Sprintf("route replace default via %s dev %s onlink metric 100", plan.ClaimedGateway, MacLink))
	}
	return errors.Join(w.replace(wifiFile, w.uplink.Name+"\n"), w.lease(resolvers),
		w.Mac.IP(slices.Concat([]string{"link set " + MacLink + " up"},
			onLink("replace", MacLink, w.uplink.Mac), routes)...))
}

// The resolver follows the lease unless somebody has set it otherwise. Its file is mounted in many
// places, so it is written in place.
func (w *World) lease(resolvers string) error {
	before, _ := os.ReadFile(filepath.Join(w.root, leaseFile))
	inUse, err := os.ReadFile(filepath.Join(w.root, ResolvConf))
	if err != nil || string(inUse) == string(before) {
		if err := w.write(ResolvConf, os.O_TRUNC, resolvers); err != nil {
			return err
		}
	}
	return w.replace(leaseFile, resolvers)
}

// The user may have added to it.
func (w *World) writeHosts() error {
	if _, err := os.Stat(filepath.Join(w.root, hostsFile)); err == nil {
		return nil
	}
	return w.write(hostsFile, os.O_EXCL, "127.0.0.1\tlocalhost\n255.255.255.255\tbroadcasthost\n::1\tlocalhost\n")
}

func (w *World) write(name string, mode int, content string) error {
	path := filepath.Join(w.root, name)
	if err := os.MkdirAll(filepath.Dir(path), 0o755); err != nil {
		return err
	}
	file, err := os.OpenFile(path, os.O_WRONLY|os.O_CREATE|mode, 0o644)
	if err != nil {
		return err
	}
	_, err = file.WriteString(content)
	return errors.Join(err, file.Close())
}

// No reader sees half of the content.
func (w *World) replace(name, content string) error {
	draft, path := "testbed/"+filepath.Base(name), filepath.Join(w.root, name)
	if err := errors.Join(w.write(draft, os.O_TRUNC, content), os.MkdirAll(filepath.Dir(path), 0o755)); err != nil {
		return err
	}
	return os.Rename(filepath.Join(w.root, draft), path)
}

func (w *World) remove(name string) error {
	if err := os.Remove(filepath.Join(w.root, name)); !errors.Is(err, fs.ErrNotExist) {
		return err
	}
	return nil
}
