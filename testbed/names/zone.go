// Package names is the world's DNS: one zone, answered by the router and by the service's resolvers.
package names

import (
	"crypto"
	"fmt"
	"net/netip"
	"slices"
	"strings"
	"sync"
	"time"

	"github.com/miekg/dns"

	"testbed/plan"
)

// A Zone knows the hosts of the plan and further records. It is safe for concurrent use.
type Zone struct {
	key    *dns.DNSKEY
	signer crypto.Signer

	mutex sync.Mutex
	added []dns.RR
}

const (
	ttl        = 60
	signedName = "signed.example."
)

// NewZone makes one with a few records for the odd cases.
func NewZone() (*Zone, error) {
	z := &Zone{key: &dns.DNSKEY{Hdr: header(signedName, dns.TypeDNSKEY), Flags: 257, Protocol: 3, Algorithm: dns.ECDSAP256SHA256}}
	private, err := z.key.Generate(256)
	if err != nil {
		return nil, err
	}
	z.signer = private.(crypto.Signer)
	site, _ := plan.Find("site.example")
	z.added = append(addressRecords(signedName, site.Addresses), z.key,
		&dns.CNAME{Hdr: header("alias.example.", dns.TypeCNAME), Target: "site.example."})
	for i := range 12 {
		text := fmt.Sprintf("%02d", i) + strings.Repeat("x", 248)
		z.added = append(z.added, &dns.TXT{Hdr: header("large.example.", dns.TypeTXT), Txt: []string{text}})
	}
	return z, nil
}

// Set takes records as a zone file has them. They replace all that their names had.
func (z *Zone) Set(lines []string) error {
	var records []dns.RR
	for _, line := range lines {
		record, err := dns.NewRR(strings.TrimSpace(line))
		if record == nil {
			return fmt.Errorf("%q is no record: %v", line, err)
		}
		records = append(records, record)
	}
	z.mutex.Lock()
	defer z.mutex.Unlock()
	for _, record := range records {
		z.added = slices.DeleteFunc(z.added, func(old dns.RR) bool { return isOf(old, record.Header().Name) })
	}
	z.added = append(z.added, records...)
	return nil
}

// Lookup gives the addresses of a name, for those who are in the service's own network.
func (z *Zone) Lookup(name string) (found []netip.Addr) {
	for _, kind := range []uint16{dns.TypeA, dns.TypeAAAA} {
		for _, record := range z.Answer(new(dns.Msg).SetQuestion(dns.Fqdn(name), kind), false).Answer {
			if address, err := netip.ParseAddr(dns.Field(record, 1)); err == nil {
				found = append(found, address)
			}
		}
	}
	return found
}

// Answer resolves a query with one question. A local resolver also knows the names of its network.
func (z *Zone) Answer(query *dns.Msg, local bool) *dns.Msg {
	answer := reply(query, dns.RcodeSuccess)
	name, kind := query.Question[0].Name, query.Question[0].Qtype
	for range 8 { // aliases may run in a circle
		records := z.records(name, local)
		if len(records) == 0 {
			answer.Rcode = dns.RcodeNameError
			break
		}
		if alias, is := records[0].(*dns.CNAME); is && kind != dns.TypeCNAME {
			answer.Answer, name = append(answer.Answer, alias), alias.Target
			continue
		}
		records = slices.DeleteFunc(records, func(r dns.RR) bool { return r.Header().Rrtype != kind })
		if len(records) == 0 {
			break
		}
		answer.Answer = append(answer.Answer, records...)
		if options := query.IsEdns0(); options != nil && options.Do() && isOf(records[0], signedName) {
			answer.Answer, answer.AuthenticatedData = append(answer.Answer, z.sign(records)), true
		}
		return answer
	}
	answer.Ns = []dns.RR{&dns.SOA{Hdr: header(".", dns.TypeSOA), Ns: "dns.quorvane.example.", Mbox: "nobody.example.", Serial: 1, Minttl: ttl}}
	return answer
}

// Copies of all that the name has.
func (z *Zone) records(name string, local bool) (found []dns.RR) {
	z.mutex.Lock()
	for _, record := range z.added {
		if isOf(record, name) {
			found = append(found, dns.Copy(record))
		}
	}
	z.mutex.Unlock()
	if len(found) > 0 {
		return found
	}
	if host, known := plan.Find(name); known {
		return addressRecords(name, host.Addresses)
	}
	hosts := slices.Concat(plan.Hosts, plan.Distant)
	if local {
		hosts = slices.Concat(hosts, []plan.Host{
			{Name: plan.IntranetName, Addresses: plan.IntranetAddresses},
			{Name: plan.RouterName, Addresses: plan.RouterAddresses()},
		})
	}
	for _, host := range hosts {
		if host.Name == plan.Canonical(name) {
			return addressRecords(name, host.Addresses)
		}
		for _, address := range host.Addresses {
			if reverse, _ := dns.ReverseAddr(address.String()); strings.EqualFold(reverse, name) {
				return []dns.RR{&dns.PTR{Hdr: header(name, dns.TypePTR), Ptr: host.Name + "."}}
			}
		}
	}
	return nil
}

func (z *Zone) sign(records []dns.RR) dns.RR {
	now := uint32(time.Now().Unix())
	signature := &dns.RRSIG{
		Hdr: header(signedName, dns.TypeRRSIG), Algorithm: z.key.Algorithm, KeyTag: z.key.KeyTag(),
		SignerName: signedName, Inception: now - 3600, Expiration: now + 3600,
	}
	if err := signature.Sign(z.signer, records); err != nil {
		panic(err)
	}
	return signature
}

func reply(query *dns.Msg, code int) *dns.Msg {
	answer := new(dns.Msg).SetRcode(query, code)
	answer.RecursionAvailable, answer.Compress = true, true
	if options := query.IsEdns0(); options != nil {
		answer.SetEdns0(1232, options.Do())
	}
	return answer
}

func addressRecords(name string, addresses []netip.Addr) (records []dns.RR) {
	for _, address := range addresses {
		if address.Is4() {
			records = append(records, &dns.A{Hdr: header(name, dns.TypeA), A: address.AsSlice()})
		} else {
			records = append(records, &dns.AAAA{Hdr: header(name, dns.TypeAAAA), AAAA: address.AsSlice()})
		}
	}
	return records
}

func header(name string, kind uint16) dns.RR_Header {
	return dns.RR_Header{Name: name, Rrtype: kind, Class: dns.ClassINET, Ttl: ttl}
}

func isOf(record dns.RR, name string) bool { return strings.EqualFold(record.Header().Name, name) }
