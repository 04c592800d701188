package tests

import (
	"bufio"
	"encoding/binary"
	"fmt"
	"net/netip"
	"os"
	"os/exec"
	"path/filepath"
	"regexp"
	"slices"
	"strings"
	"syscall"
	"testing"
	"time"

	"github.com/miekg/dns"

	"testbed/plan"
)

func TestWorldHasAllThatTheClientHasBuiltIn(t *testing.T) {
	header := string(must(os.ReadFile("src/libs/system/product/service_addresses.h")))
	names := regexp.MustCompile(`"([\w.-]+\.example)\.?"`).FindAllStringSubmatch(header, -1)
	addresses := regexp.MustCompile(`ip::Address\((.*?)\)`).FindAllStringSubmatch(header, -1)
	if len(names) == 0 || len(addresses) == 0 {
		t.Fatal("the header has changed its form")
	}
	for _, name := range names {
		_, itself := plan.Find(name[1])
		if _, below := plan.Find("any." + name[1]); !itself && !below {
			t.Error("nobody answers for", name[1])
		}
	}
	for _, match := range addresses {
		written := strings.ReplaceAll(match[1], ", ", ".")
		if strings.Contains(written, "0x") {
			written = strings.NewReplacer("0x", "", ".", ":").Replace(written)
		}
		if !slices.Contains(plan.Addresses(), netip.MustParseAddr(written)) {
			t.Error("nobody answers at", written)
		}
	}
}

func (b *bed) ask(network, server, name string, kind uint16) *dns.Msg {
	connection := dns.Conn{Conn: must(b.dial(network, server+":53")), UDPSize: 1232}
	check(connection.WriteMsg(new(dns.Msg).SetQuestion(name, kind).SetEdns0(1232, true)))
	return must(connection.ReadMsg())
}

func TestWorldResolvers(t *testing.T) {
	b := newBed(t)
	const router, service = "[2001:db8:1::1]", "198.51.100.53"
	b.do("dns", "set", "other.example 5 A 203.0.113.30")
	for _, c := range []struct {
		network, server, name string
		kind                  uint16
		wanted                string // code, number of records, truncated, the last's first field
	}{
		{"udp", router, "alias.example.", dns.TypeAAAA, "0 2 false 2001:db8:110::1"},
		{"udp", router, "intranet.corp.example.", dns.TypeA, "0 1 false 203.0.113.50"},
		{"udp", service, "intranet.corp.example.", dns.TypeA, "3 0 false"},
		{"udp", service, "v4.example.", dns.TypeAAAA, "0 0 false"},
		{"udp", service, "OTHER.example.", dns.TypeA, "0 1 false 203.0.113.30"},
		{"tcp", service, "10.113.0.203.in-addr.arpa.", dns.TypePTR, "0 1 false site.example."},
		{"udp", service, "large.example.", dns.TypeTXT, "0 4 true 03x"},
		{"tcp", router, "large.example.", dns.TypeTXT, "0 12 false 11x"},
	} {
		answer := b.ask(c.network, c.server, c.name, c.kind)
		got := fmt.Sprint(answer.Rcode, len(answer.Answer), answer.Truncated)
		if len(answer.Answer) > 0 {
			got += " " + dns.Field(answer.Answer[len(answer.Answer)-1], 1)
		}
		if !strings.HasPrefix(got, c.wanted) {
			t.Errorf("%v: got %s", c, got)
		}
	}
	signed := b.ask("udp", service, "signed.example.", dns.TypeA).Answer
	key := b.ask("udp", service, "signed.example.", dns.TypeDNSKEY).Answer[0].(*dns.DNSKEY)
	b.equal(signed[1].(*dns.RRSIG).Verify(key, signed[:1]), nil)

	b.do("dns", "router", "flood")
	b.equal(len(b.ask("tcp", router, "v4.example.", dns.TypeA).Answer), 1+1800+800)
	b.do("dns", "router", "ok")

	b.do("dns", "service", "refuse")
	b.equal(b.ask("udp", service, "site.example.", dns.TypeA).Rcode, dns.RcodeRefused)
	b.equal(b.ask("udp", router, "site.example.", dns.TypeA).Rcode, dns.RcodeSuccess)
}

func TestWorldTime(t *testing.T) {
	b := newBed(t)
	b.do("clock", "-2h")
	socket, packet := must(b.dial("udp", "time.quorvane.example:123")), make([]byte, 48)
	packet[0] = 4<<3 | 3
	copy(packet[40:], "original")
	must(socket.Write(packet))
	must(socket.Read(packet))
	told := time.Unix(int64(binary.BigEndian.Uint32(packet[40:]))-2_208_988_800, 0)
	b.equal([]any{string(packet[24:32]), time.Since(told).Round(time.Hour)}, []any{"original", 2 * time.Hour})
}

func TestWorldPortals(t *testing.T) {
	b := newBed(t)
	probe := func(family string) string {
		return b.do("mac", "curl", "-m60", family, "-so/dev/null", "-w%{http_code} %{redirect_url}", "http://portal-1.quorvane.example/test")
	}
	for kind, wanted := range map[string]string{"redirect": "302 http://router.home.arpa/login", "content": "200", "dns": "200", "tls": "204"} {
		b.do("portal", kind)
		b.equal([]string{kind, probe("-4"), probe("-6")}, []string{kind, wanted, wanted})
	}
	b.do("portal", "dns")
	for _, server := range []string{"192.0.2.53", "[2001:db8:53::1]"} {
		b.equal(dns.Field(b.ask("udp", server, "site.example.", dns.TypeA).Answer[0], 1), "192.168.1.1")
	}
	b.do("portal", "tls")
	_, err := b.client().Get("https://portal-1.quorvane.example/test")
	b.fails(err, "unknown authority")

	b.do("portal", "redirect", "noticed")
	flag := filepath.Join(b.root, "var/db/platform/network/en0.captive")
	b.equal(string(must(os.ReadFile(flag))), "websheet\n")
	b.do("mac", "curl", "-m60", "-fs", "-XPOST", "http://router.home.arpa/login")
	b.equal(must(b.client().Head("https://portal-1.quorvane.example/test")).StatusCode, 204)
	_, err = os.Stat(flag)
	b.fails(err, "no such file")
}

func TestWorldFaults(t *testing.T) {
	b := newBed(t)
	echoes := func(network, target string) bool {
		connection, err := b.dial(network, target)
		if err == nil {
			connection.Write([]byte("?"))
			_, err = connection.Read(make([]byte, 1))
		}
		return err == nil
	}
	all := func() []bool {
		return []bool{echoes("udp", "site.example:7"), echoes("tcp", "site.example:7"), echoes("tcp", "v6.example:7")}
	}
	for words, wanted := range map[string][]bool{
		"udp": {false, true, true}, "tcp 7": {true, false, false}, "8": {true, true, true}, "2001:db8:130::/48": {true, true, false},
	} {
		b.do(strings.Fields("block reject " + words)...)
		b.equal([]any{words, all()}, []any{words, wanted})
		b.do("unblock")
	}

	b.do("mtu", "1300")
	said, _ := b.try("mac", "ping", "-c1", "-Mdo", "-s1400", "203.0.113.10")
	b.equal(strings.Contains(said, "mtu = 1300"), true)
	b.do("mac", "curl", "-m60", "-6", "-fso/dev/null", "https://site.example/bytes/1000000")

	// The last datagram passes the router after all others; of those a quarter come back.
	b.do("lose", "50")
	socket := must(b.dial("udp", "site.example:7"))
	for range 150 {
		must(socket.Write([]byte("?")))
	}
	b.do("lose", "0")
	must(socket.Write([]byte("!")))
	if back := len(must(bufio.NewReader(socket).ReadString('!'))); back < 5 || back > 120 {
		t.Errorf("%d of 150 came back", back)
	}
}

func TestWorldUplinksAndSleep(t *testing.T) {
	b := newBed(t)
	seenAs := func(options ...string) string {
		fetch := append([]string{"mac", "curl", "-m60", "-s", "https://probe.quorvane.example/edge-cgi/trace"}, options...)
		trace, _ := b.try(fetch...)
		return regexp.MustCompile(`ip=\S+`).FindString(trace)
	}
	for uplink, wanted := range map[string]string{"v4only": "ip=192.168.4.2", "v6only": "ip=2001:db8:6::2", "none": ""} {
		b.do("uplink", uplink)
		b.equal(seenAs(), wanted)
	}
	b.do("uplink", "home")
	capture := b.do("capture", "start")
	b.do("dock")
	b.equal(seenAs("-4"), "ip=192.168.7.2")
	b.equal(seenAs("-6"), "ip=2001:db8:9::2")
	b.equal(strings.Contains(b.do("capture", "take", capture), `"source":"192.168.7.2"`), true)
	b.do("undock")
	b.do("uplink", "v4only")
	b.do("sleep")
	b.equal(seenAs(), "")
	b.do("wake")
	b.equal(seenAs(), "ip=192.168.4.2")
	b.equal(string(must(os.ReadFile(filepath.Join(b.root, "var/db/platform/power/events")))), "sleep\nwake\n")

	b.do("resolvers", "10.9.9.9", "fe80::1%en0")
	b.do("uplink", "home")
	b.equal(b.do("mac", "cat", "/etc/resolv.conf"), "nameserver 10.9.9.9\nnameserver fe80::1%en0")
	for _, resolver := range []string{"10.9.9.9", "fe80::1%en0"} {
		b.equal(b.do("mac", "dig", "+short", "@"+resolver, "intranet.corp.example"), "203.0.113.50")
	}
	b.do("resolvers", "router")

	b.do("overwrite-resolver", "127.0.2.2")
	b.do("uplink", "cafe")
	b.equal(b.do("mac", "cat", "/etc/resolv.conf"), "nameserver 127.0.2.2")
}

func TestWorldEndsWithWhoeverRunsIt(t *testing.T) {
	b := newBed(t)
	_, err := b.try("run", "true")
	b.fails(err, "exit status 1") // that root is taken

	root := t.TempDir()
	b.fails(exec.Command(*program, "--root", root, "run", "sh", "-c", "exit 42").Run(), "exit status 42")

	// The pipe ends when the last process that has it does.
	runner := exec.Command(*program, "--root", root, "run", "sh", "-c", "setsid sleep 600 & echo here; sleep 600")
	reader, writer, _ := os.Pipe()
	runner.Stdout, runner.Stderr = writer, writer
	check(runner.Start())
	writer.Close()
	reader.SetDeadline(time.Now().Add(patience))
	output := bufio.NewReader(reader)
	must(output.ReadString('\n'))
	runner.Process.Signal(syscall.SIGKILL)
	runner.Wait()
	_, err = output.ReadString(0)
	b.fails(err, "EOF")
}
