package bed

import (
	"cmp"
	"fmt"
	"math"
	"strconv"

	"testbed/capture"
	"testbed/names"
	"testbed/netns"
	"testbed/world"
)

var networkCommands = []command{
	{"block WHAT... [reject]", "drop on the router: all, or udp, tcp, icmp, ipv4, ipv6, a port, an address, which must all hold",
		with(1, math.MaxInt, func(b *Bed, in *invocation) error { return b.World.Block(in.words) })},
	{"unblock", "take all blocks away", with(0, 0, func(b *Bed, _ *invocation) error { return b.World.Unblock() })},
	{"lose PERCENT|first", "lose packets, in each direction; first: the one that opens a TCP connection, which comes again a second later", with(1, 1, (*Bed).lose)},
	{"rate MBITS", "limit the link behind the router, each way", with(1, 1, (*Bed).setRate)},
	{"mtu BYTES [silent]", "narrow the link behind the router; silent: without saying so", with(1, 2, (*Bed).setMTU)},
	{"far-site", "build far.example, behind two more routers, of which the second tells nobody that packets expire there", with(0, 0,
		func(b *Bed, _ *invocation) error { return b.World.AddDistantHosts() })},
	{"portal redirect|content|dns|tls|open [noticed]", "put a captive portal in the way; noticed: by the operating system", with(1, 2, (*Bed).setPortal)},
	{"uplink home|cafe|v4only|v6only|campus|public|hostile|none", "move the Mac to another network: campus is a /16, public has addresses that policies leave in the tunnel, and the router of hostile claims an address of other.example", with(1, 1,
		func(b *Bed, in *invocation) error { return b.World.ChangeUplink(in.word(0)) })},
	{"resolvers router|ADDRESS...", "have the Mac's network name other resolvers than its router: 10.9.9.9 is the router's too, and lies behind it", with(1, math.MaxInt,
		func(b *Bed, in *invocation) error { return b.World.NameResolvers(in.words) })},
	{"dock", "plug a cable in beside the Mac's network, as the better way", with(0, 0, func(b *Bed, _ *invocation) error { return b.World.Dock() })},
	{"undock", "pull it", with(0, 0, func(b *Bed, _ *invocation) error { return b.World.Undock() })},
	{"sleep", "announce sleep and take the network away", with(0, 0, func(b *Bed, _ *invocation) error { return b.World.Sleep() })},
	{"wake", "announce the wake-up and give it back", with(0, 0, func(b *Bed, _ *invocation) error { return b.World.Wake() })},
	{"overwrite-resolver ADDRESS", "set the Mac's resolver, as another program would", with(1, 1,
		func(b *Bed, in *invocation) error { return b.World.OverwriteResolver(in.word(0)) })},
	{"extension approve|deny-configuration|deny|allow|block|manage", "answer the system as its user or administrator", with(1, 1,
		func(b *Bed, in *invocation) error { return b.World.AnswerForExtension(in.word(0)) })},
	{"fingerprint", "print that of the router's certificate at port 443, for a managed network", with(0, 0,
		func(b *Bed, in *invocation) error { return in.print(b.portal.Fingerprint()) })},

	{"dns router|service ok|dead|refuse|fail|flood|DURATION", "how a resolver answers, or how late; flood: with as much as fits", with(2, 2, (*Bed).setResolver)},
	{"dns set RECORD...", "give names other records: 'site.example 5 A 203.0.113.20'", with(1, math.MaxInt,
		func(b *Bed, in *invocation) error { return b.zone.Set(in.words) })},
	{"queries", "list the DNS queries that came", with(0, 0, func(b *Bed, in *invocation) error { return printEach(in, b.queries.All()) })},

	{"capture start [/FILE.pcap]", "watch the Mac's links on the router; prints the capture's number", with(0, 1, (*Bed).startCapture)},
	{"capture take NUMBER", "list the flows since the last take", with(1, 1, (*Bed).takeCapture)},
	{"capture stop NUMBER", "end it and complete its file", with(1, 1, (*Bed).stopCapture)},
	{"namespace mac|router|internet", "print the path of a network namespace, for nsenter --net=", with(1, 1, (*Bed).namespace)},
}

func (b *Bed) lose(in *invocation) error {
	if in.word(0) == "first" {
		return b.World.LoseFirst()
	}
	percent, err := strconv.ParseFloat(in.word(0), 64)
	if err != nil || percent < 0 || percent > 100 {
		return errUsage
	}
	return b.World.Lose(percent)
}

func (b *Bed) setRate(in *invocation) error {
	megabits, err := strconv.Atoi(in.word(0))
	if err != nil || megabits < 1 {
		return errUsage
	}
	return b.World.SetRate(megabits)
}

func (b *Bed) setMTU(in *invocation) error {
	mtu, err := strconv.Atoi(in.word(0))
	if err != nil || cmp.Or(in.word(1), "silent") != "silent" {
		return errUsage
	}
	return b.World.SetMTU(mtu, len(in.words) == 2)
}

func (b *Bed) setPortal(in *invocation) error {
	if cmp.Or(in.word(1), "noticed") != "noticed" {
		return errUsage
	}
	return b.portal.Set(in.word(0), len(in.words) == 2)
}

func (b *Bed) setResolver(in *invocation) error {
	resolver, known := map[string]*names.Resolver{"router": b.routerResolver, "service": b.serviceResolver}[in.word(0)]
	if !known {
		return errUsage
	}
	return resolver.SetHealth(in.word(1))
}

func (b *Bed) namespace(in *invocation) error {
	namespace, known := map[string]netns.Namespace{"mac": b.World.Mac, "router": b.World.Router, "internet": b.World.Internet}[in.word(0)]
	if !known {
		return errUsage
	}
	return in.print(namespace.Path())
}

func (b *Bed) startCapture(in *invocation) error {
	return b.World.Router.Do(func() error {
		started, err := capture.Start(world.Outside, in.word(0))
		if err != nil {
			return err
		}
		b.mutex.Lock()
		defer b.mutex.Unlock()
		b.captured++
		number := strconv.Itoa(b.captured)
		b.captures[number] = started
		return in.print(number)
	})
}

func (b *Bed) takeCapture(in *invocation) error {
	running, err := b.findCapture(in.word(0), false)
	if err != nil {
		return err
	}
	flows, err := running.Take()
	return cmp.Or(err, printEach(in, flows))
}

func (b *Bed) stopCapture(in *invocation) error {
	running, err := b.findCapture(in.word(0), true)
	if err != nil {
		return err
	}
	return running.Stop()
}

func (b *Bed) findCapture(number string, forget bool) (*capture.Capture, error) {
	b.mutex.Lock()
	defer b.mutex.Unlock()
	running := b.captures[number]
	if running == nil {
		return nil, fmt.Errorf("there is no capture %s", number)
	}
	if forget {
		delete(b.captures, number)
	}
	return running, nil
}
