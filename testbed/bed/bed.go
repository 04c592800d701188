// Package bed puts the world and the service together, and has the commands that change them.
package bed

import (
	"crypto/tls"
	"errors"
	"io/fs"
	"os"
	"path/filepath"
	"strings"
	"sync"
	"time"

	"testbed/api"
	"testbed/authority"
	"testbed/capture"
	"testbed/edge"
	"testbed/helpdesk"
	"testbed/journal"
	"testbed/names"
	"testbed/plan"
	"testbed/portal"
	"testbed/registry"
	"testbed/sites"
	"testbed/world"
)

// Files below the root.
const (
	Folder = "testbed" // the bed's own
	// Whom the client trusts by itself, and whom the operating system does.
	builtInRoots = "Applications/Quorvane Vayl.app/Contents/Resources/roots.pem"
	SystemRoot   = "var/db/platform/trusted_roots/testbed.pem"
)

// A Bed lives as long as its process. It is safe for concurrent use.
type Bed struct {
	World *world.World

	root      string
	authority *authority.Authority
	registry  *registry.Registry
	journal   journal.Journal
	api       *api.API
	edge      *edge.Edge
	pages     sites.Pages
	helpDesk  helpdesk.Desk
	clock     sites.Clock
	signal    sites.Signal
	speed     sites.Speed
	downloads sites.Downloads
	portal    *portal.Portal

	zone                            *names.Zone
	queries                         journal.Log[names.Query]
	routerResolver, serviceResolver *names.Resolver

	mutex          sync.Mutex
	impostor       *authority.Authority // when set, it signs for the web's hosts
	onlyResolvers  bool                 // the impostor leaves the other hosts alone
	handshakeDelay time.Duration        // of sites
	captures       map[string]*capture.Capture
	captured       int // ever
}

// Start builds a bed around the Mac with that root. The process must be in a new network namespace.
func Start(root string) (*Bed, error) {
	b := &Bed{root: root, captures: map[string]*capture.Capture{}}
	steps := []func() error{b.load, b.trust, b.buildWorld, b.startResolvers, b.startEdge, b.startWeb, b.startSmallServices}
	for _, step := range steps {
		if err := step(); err != nil {
			return nil, err
		}
	}
	return b, nil
}

func (b *Bed) load() error {
	var errs [2]error
	b.authority, errs[0] = authority.Load(filepath.Join(b.root, Folder, "authority.pem"))
	b.registry, errs[1] = registry.Load(filepath.Join(b.root, Folder, "registry.json"))
	b.api = &api.API{Registry: b.registry, Authority: b.authority, IssueTurnCredentials: b.speed.Issue,
		Uploads: filepath.Join(b.root, Folder, "uploads")}
	b.helpDesk.Folder = filepath.Join(b.root, Folder, "help-desk")
	return errors.Join(errs[:]...)
}

// Adds the authority to both lists of roots, where it is not yet.
func (b *Bed) trust() error {
	for _, name := range []string{builtInRoots, SystemRoot} {
		path := filepath.Join(b.root, name)
		roots, err := os.ReadFile(path)
		if errors.Is(err, fs.ErrNotExist) {
			err = os.MkdirAll(filepath.Dir(path), 0o755)
		}
		if err == nil && !strings.Contains(string(roots), b.authority.PEM()) {
			// As a new file: the old one may belong to other Macs too.
			if err = os.WriteFile(path+".new", append(roots, "\n"+b.authority.PEM()...), 0o644); err == nil {
				err = os.Rename(path+".new", path)
			}
		}
		if err != nil {
			return err
		}
	}
	return nil
}

func (b *Bed) buildWorld() (err error) {
	b.World, err = world.Build(b.root)
	return err
}

func (b *Bed) startResolvers() (err error) {
	if b.zone, err = names.NewZone(); err != nil {
		return err
	}
	b.routerResolver = &names.Resolver{Name: "router", Local: true, Zone: b.zone, Queries: &b.queries}
	b.serviceResolver = &names.Resolver{Name: "service", Zone: b.zone, Queries: &b.queries}
	return errors.Join(
		b.World.Router.Do(func() error { return b.routerResolver.Listen(nil) }),
		b.serviceResolver.Listen(&tls.Config{GetCertificate: b.certificate}))
}

func (b *Bed) startEdge() (err error) {
	b.edge, err = edge.New(edge.Options{Registry: b.registry, Authority: b.authority, Journal: &b.journal, Lookup: b.zone.Lookup})
	if err != nil {
		return err
	}
	b.registry.OnDevicesChanged = b.edge.OnDevicesChanged
	b.pages = sites.Pages{Colo: edge.Colo, Metal: b.edge.Metal}
	return b.edge.Start()
}

func (b *Bed) startSmallServices() (err error) {
	b.portal, err = portal.Listen(b.World, b.routerResolver)
	b.signal.Journal = &b.journal
	return errors.Join(err, b.clock.Listen(plan.TimeAddresses), b.signal.Listen(plan.SignalAddresses),
		b.speed.Listen(plan.Addresses(plan.Speed)),
		sites.ListenForEcho(append(plan.Addresses(plan.Site), plan.IntranetAddresses...)))
}
