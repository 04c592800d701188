package world

import (
	"errors"
	"fmt"
	"slices"
	"strconv"
	"strings"
)

// What the router does to the packets that cross it.
type faults struct {
	blocks      []string // rules of nftables
	lossPercent float64
	losesFirst  bool
	silentMTU   bool
	intercepted Interception
}

// An Interception says what of the Mac's traffic ends at the router's own servers.
type Interception struct {
	Ports      []int // of TCP; 53 of UDP too
	DropOthers bool
}

// Packets with this mark are routed by this table, in which every address is the router's.
const interceptTable = 100

// Block drops what the words describe, in both directions: "all", or any of "udp", "tcp", "icmp",
// "ipv4", "ipv6", a port and an address or network, which must all hold. With "reject" among the
// words the sender is told.
func (w *World) Block(words []string) error {
	matches, verdict := []string{""}, "drop"
	both := func(forth, back string) {
		matches = []string{matches[0] + forth, matches[len(matches)-1] + back}
	}
	for _, word := range words {
		_, notPort := strconv.ParseUint(word, 10, 16)
		switch {
		case word == "all":
		case word == "reject":
			verdict = "reject"
		case word == "udp" || word == "tcp":
			both(" meta l4proto "+word, " meta l4proto "+word)
		case word == "icmp":
			both(" meta l4proto { icmp, ipv6-icmp }", " meta l4proto { icmp, ipv6-icmp }")
		case word == "ipv4" || word == "ipv6":
			both(" meta nfproto "+word, " meta nfproto "+word)
		case notPort == nil:
			both(" th dport "+word, " th sport "+word)
		case strings.Trim(word, "0123456789./") == "":
			both(" ip daddr "+word, " ip saddr "+word)
		case strings.Contains(word, ":") && strings.Trim(word, "0123456789abcdef:/") == "":
			both(" ip6 daddr "+word, " ip6 saddr "+word)
		default:
			return fmt.Errorf("cannot block %q", word)
		}
	}
	return w.changeFaults(func(f *faults) {
		for _, match := range matches {
			f.blocks = append(slices.Clip(f.blocks), match+" "+verdict)
		}
	})
}

// Unblock takes all blocks away.
func (w *World) Unblock() error { return w.changeFaults(func(f *faults) { f.blocks = nil }) }

// Lose drops so many of a hundred packets, by chance, in each direction.
func (w *World) Lose(percent float64) error {
	return w.changeFaults(func(f *faults) { f.lossPercent, f.losesFirst = percent, false })
}

// LoseFirst drops the first packet of each TCP connection. A second later it is sent again.
func (w *World) LoseFirst() error {
	return w.changeFaults(func(f *faults) { f.lossPercent, f.losesFirst = 0, true })
}

// Intercept replaces what was intercepted before.
func (w *World) Intercept(what Interception) error {
	return w.changeFaults(func(f *faults) { f.intercepted = what })
}

// SetMTU narrows the link behind the router. A silent router does not say that a packet was too big.
func (w *World) SetMTU(mtu int, silent bool) error {
	if mtu < 1280 || mtu > 1500 {
		return fmt.Errorf("an MTU of %d: below 1280 a link loses IPv6, and the Mac's has 1500", mtu)
	}
	line := fmt.Sprintf("link set %s mtu %d", Outside, mtu)
	if err := errors.Join(w.Router.IP(line), w.Internet.IP(line)); err != nil {
		return err
	}
	return w.changeFaults(func(f *faults) { f.silentMTU = silent })
}

// SetRate limits the link behind the router to so many megabits a second, each way.
func (w *World) SetRate(megabits int) error {
	line := fmt.Sprintf("qdisc replace dev %s root tbf rate %dmbit burst 256kb latency 50ms", Outside, megabits)
	return errors.Join(w.Router.Run([]string{line}, "tc", "-batch", "-"), w.Internet.Run([]string{line}, "tc", "-batch", "-"))
}

func (w *World) changeFaults(change func(*faults)) error {
	w.mutex.Lock()
	defer w.mutex.Unlock()
	changed := w.faults
	change(&changed)
	if err := w.Router.Run(changed.ruleset(), "nft", "-f", "-"); err != nil {
		return err
	}
	w.faults = changed
	return nil
}

func (f faults) ruleset() []string {
	lines := []string{
		"flush ruleset",
		"add table inet faults",
		"add chain inet faults arriving { type filter hook prerouting priority mangle; }",
		"add chain inet faults crossing { type filter hook forward priority filter; }",
		"add chain inet faults sent { type filter hook output priority filter; }",
	}
	add := func(chain, rule string, values ...any) {
		lines = append(lines, "add rule inet faults "+chain+" "+fmt.Sprintf(rule, values...))
	}
	for _, port := range f.intercepted.Ports {
		protocols := "tcp"
		if port == 53 {
			protocols = "{ tcp, udp }"
		}
		add("arriving", "iifname %s meta l4proto %s th dport %d meta mark set %d", inside, protocols, port, interceptTable)
	}
	if f.intercepted.DropOthers {
		add("crossing", "drop")
	}
	for _, block := range f.blocks {
		add("crossing", "%s", block)
	}
	if f.lossPercent > 0 {
		add("crossing", "numgen random mod 10001 < %d drop", int(f.lossPercent*100))
	}
	if f.losesFirst {
		lines = append(lines, "add set inet faults begun { type inet_service; flags dynamic,timeout; timeout 1m; }")
		add("crossing", "tcp flags & (syn | ack) == syn tcp sport != @begun add @begun { tcp sport } drop")
	}
	if f.silentMTU {
		add("sent", "icmp type destination-unreachable icmp code frag-needed drop")
		add("sent", "icmpv6 type packet-too-big drop")
	}
	return lines
}
