// Package portal is the router's web server, which can stand in the Mac's way as a captive portal.
package portal

import (
	"cmp"
	"crypto/sha256"
	"crypto/tls"
	"errors"
	"fmt"
	"io"
	"log"
	"net/http"
	"sync"

	"testbed/authority"
	"testbed/names"
	"testbed/netns"
	"testbed/plan"
	"testbed/world"
)

// The kinds of portals, and what each takes of the Mac's traffic. Any resolver is the router's then.
var kinds = map[string]world.Interception{
	"open":     {},
	"redirect": {Ports: []int{53, 80}, DropOthers: true}, // every page redirects to the portal's
	"content":  {Ports: []int{53, 80}, DropOthers: true}, // every page is the portal's
	"dns":      {Ports: []int{53}, DropOthers: true},     // every name is the router's
	"tls":      {Ports: []int{443}},                      // with a certificate that nobody trusts
}

const loginPage = `<html><title>Welcome</title><form method="post" action="http://` + plan.RouterName +
	`/login"><button autofocus>Accept the terms</button></form></html>`

// A Portal is safe for concurrent use.
type Portal struct {
	world     *world.World
	resolver  *names.Resolver
	authority *authority.Authority

	mutex sync.Mutex
	kind  string
}

// Listen starts the web server on the router. The way is open.
func Listen(w *world.World, resolver *names.Resolver) (*Portal, error) {
	p := &Portal{world: w, resolver: resolver, authority: authority.New("Router"), kind: "open"}
	config := &tls.Config{GetCertificate: func(hello *tls.ClientHelloInfo) (*tls.Certificate, error) {
		if _, ofAnother := plan.Find(hello.ServerName); ofAnother {
			return p.authority.Server(hello.ServerName), nil
		}
		return p.authority.Server(plan.RouterName), nil
	}}
	server := &http.Server{Handler: p, ErrorLog: log.New(io.Discard, "", 0)}
	return p, w.Router.Do(func() error {
		plain, err := netns.Listen(":80")
		secure, errSecure := netns.Listen(":443")
		if err := cmp.Or(err, errSecure); err != nil {
			return err
		}
		go server.Serve(plain)
		go server.Serve(tls.NewListener(secure, config))
		return nil
	})
}

// Fingerprint is the SHA-256 of the router's own certificate, by which a managed network is known.
func (p *Portal) Fingerprint() string {
	return fmt.Sprintf("%x", sha256.Sum256(p.authority.Server(plan.RouterName).Certificate[0]))
}

// Set puts a kind of portal in the way, or with "open" takes it away. A Mac that has noticed it says
// so to its programs.
func (p *Portal) Set(kind string, noticed bool) error {
	interception, known := kinds[kind]
	if !known {
		return fmt.Errorf("there is no portal of the kind %q", kind)
	}
	p.mutex.Lock()
	defer p.mutex.Unlock()
	p.kind = kind
	p.resolver.Hijack(kind == "dns")
	return errors.Join(p.world.Intercept(interception), p.world.SetCaptive(noticed))
}

func (p *Portal) ServeHTTP(w http.ResponseWriter, r *http.Request) {
	p.mutex.Lock()
	kind := p.kind
	p.mutex.Unlock()
	w.Header().Set("Connection", "close")
	switch atPortal := r.URL.Path == "/login"; {
	case atPortal && r.Method == http.MethodPost:
		if err := p.Set("open", false); err != nil {
			http.Error(w, err.Error(), http.StatusInternalServerError)
			return
		}
		io.WriteString(w, "You are online.\n")
	case !atPortal && kind == "redirect":
		http.Redirect(w, r, "http://"+plan.RouterName+"/login", http.StatusFound)
	default:
		io.WriteString(w, loginPage)
	}
}
