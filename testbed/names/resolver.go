package names

import (
	"crypto/tls"
	"fmt"
	"io"
	"net/http"
	"net/netip"
	"slices"
	"sync"
	"time"

	"github.com/miekg/dns"

	"testbed/journal"
	"testbed/netns"
	"testbed/plan"
)

// A Query is one that a resolver was asked.
type Query struct {
	Resolver  string `json:"resolver"`  // "router" or "service"
	Transport string `json:"transport"` // "udp", "tcp", "tls" or "https"
	Via       string `json:"via"`       // see plan.Via
	Name      string `json:"name"`
	Type      string `json:"type"`
}

// A Resolver is safe for concurrent use.
type Resolver struct {
	Name    string
	Local   bool
	Zone    *Zone
	Queries *journal.Log[Query]

	mutex    sync.Mutex
	health   string
	delay    time.Duration
	hijacked bool
}

// SetHealth takes "ok", "dead", "refuse", "fail", "flood", or a duration by which answers are late.
func (r *Resolver) SetHealth(health string) error {
	delay, err := time.ParseDuration(health)
	if err != nil && !slices.Contains([]string{"ok", "dead", "refuse", "fail", "flood"}, health) {
		return fmt.Errorf("a resolver cannot be %q", health)
	}
	r.mutex.Lock()
	defer r.mutex.Unlock()
	r.health, r.delay = health, delay
	return nil
}

// Hijack makes every name lead to the router.
func (r *Resolver) Hijack(hijacked bool) {
	r.mutex.Lock()
	defer r.mutex.Unlock()
	r.hijacked = hijacked
}

// Gives nil when no answer is sent.
func (r *Resolver) resolve(query *dns.Msg, transport, client string) *dns.Msg {
	if len(query.Question) != 1 {
		return reply(query, dns.RcodeFormatError)
	}
	question := query.Question[0]
	r.Queries.Add(Query{r.Name, transport, plan.Via(plan.AddressOf(client)), question.Name, dns.Type(question.Qtype).String()})
	r.mutex.Lock()
	health, delay, hijacked := r.health, r.delay, r.hijacked
	r.mutex.Unlock()
	time.Sleep(delay)
	switch {
	case health == "dead":
		return nil
	case health == "refuse":
		return reply(query, dns.RcodeRefused)
	case health == "fail":
		return reply(query, dns.RcodeServerFailure)
	case hijacked:
		answer := reply(query, dns.RcodeSuccess)
		for _, record := range addressRecords(question.Name, plan.Uplinks[0].Router) {
			if record.Header().Ttl = 0; record.Header().Rrtype == question.Qtype {
				answer.Answer = append(answer.Answer, record)
			}
		}
		return answer
	}
	answer := r.Zone.Answer(query, r.Local)
	if health == "flood" {
		flood(answer)
	}
	return answer
}

// Adds a long chain of aliases with many addresses at its end, to nearly the 64 KB of a message.
func flood(answer *dns.Msg) {
	name := answer.Question[0].Name
	for i := range 1800 {
		alias := &dns.CNAME{Hdr: header(name, dns.TypeCNAME), Target: fmt.Sprintf("n%d.", i)}
		answer.Answer, name = append(answer.Answer, alias), alias.Target
	}
	for i := range 800 {
		answer.Answer = append(answer.Answer, addressRecords(name, []netip.Addr{netip.AddrFrom4([4]byte{198, 19, byte(i / 256), byte(i)})})...)
	}
}

// Listen answers at port 53 of all addresses in the calling thread's namespace, and with a
// configuration also over TLS at port 853.
func (r *Resolver) Listen(config *tls.Config) error {
	// For each family by itself, since only then the library answers from the address that was asked.
	for _, family := range []string{"udp4", "udp6"} {
		socket, err := netns.ListenPacket(family, ":53")
		if err != nil {
			return err
		}
		r.serve("udp", &dns.Server{PacketConn: socket, UDPSize: 4096})
	}
	listener, err := netns.Listen(":53")
	if err != nil {
		return err
	}
	r.serve("tcp", &dns.Server{Listener: listener})
	if config == nil {
		return nil
	}
	if listener, err = tls.Listen("tcp", ":853", config); err == nil {
		r.serve("tls", &dns.Server{Listener: listener})
	}
	return err
}

func (r *Resolver) serve(transport string, server *dns.Server) {
	server.MaxTCPQueries, server.ReadTimeout = -1, time.Minute
	server.IdleTimeout = func() time.Duration { return time.Minute }
	respond := func(w dns.ResponseWriter, query *dns.Msg) {
		answer := r.resolve(query, transport, w.RemoteAddr().String())
		if answer == nil {
			return
		}
		if transport == "udp" {
			size := dns.MinMsgSize
			if options := query.IsEdns0(); options != nil {
				size = min(int(options.UDPSize()), 1232)
			}
			answer.Truncate(size)
		}
		w.WriteMsg(answer)
	}
	server.Handler = dns.HandlerFunc(func(w dns.ResponseWriter, query *dns.Msg) {
		if transport == "udp" {
			respond(w, query)
		} else {
			go respond(w, query) // the library would let a name wait for the one before it
		}
	})
	go server.ActivateAndServe()
}

// ServeHTTP answers a POST of RFC 8484.
func (r *Resolver) ServeHTTP(w http.ResponseWriter, request *http.Request) {
	const mediaType = "application/dns-message"
	var query dns.Msg
	body, err := io.ReadAll(request.Body)
	if err != nil || request.Method != http.MethodPost || request.Header.Get("Content-Type") != mediaType || query.Unpack(body) != nil {
		w.WriteHeader(http.StatusBadRequest)
		return
	}
	answer := r.resolve(&query, "https", request.RemoteAddr)
	if answer == nil {
		<-request.Context().Done()
		return
	}
	if body, err = answer.Pack(); err != nil {
		w.WriteHeader(http.StatusInternalServerError)
		return
	}
	w.Header().Set("Content-Type", mediaType)
	w.Write(body)
}
