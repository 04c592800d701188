package bed

import (
	"testbed/edge"
	"testbed/plan"
)

var edgeCommands = []command{
	{"edge stop|start|restart|crash", "a crash is a restart of which no client is told beforehand", with(1, 1, (*Bed).cycleEdge)},
	{"edge hang-up", "end the MASQUE tunnels, and stay the same server", with(0, 0, func(b *Bed, _ *invocation) error {
		b.edge.HangUp()
		return nil
	})},
	{"edge key right|wrong", "which key it shows in new handshakes", choice(func(b *Bed, word string) {
		b.edge.Change(func(is *edge.Behaviour) { is.WrongKey = word == "wrong" })
	}, "right", "wrong")},
	{"edge post-quantum on|off|broken", "broken: handshakes that offer it fail", choice(func(b *Bed, word string) {
		b.edge.Change(func(is *edge.Behaviour) { is.PostQuantum = word })
	}, "on", "off", "broken")},
	{"edge chain", "print the part of a policy that has the edge present a chain", with(0, 0, func(b *Bed, in *invocation) error {
		names := object{"tunnel": "tunnel." + plan.ChainDomain, "proxy": "proxy." + plan.ChainDomain}
		return in.print(object{"pkix_config": object{"ca_bundle": b.authority.PEM(), "sni": names}})
	})},
	{"tunnels", "list the open tunnels", with(0, 0, func(b *Bed, in *invocation) error { return printEach(in, b.edge.Tunnels()) })},
}

func (b *Bed) cycleEdge(in *invocation) error {
	switch word := in.word(0); word {
	case "stop":
		b.edge.Stop(false)
		return nil
	case "restart", "crash":
		b.edge.Stop(word == "crash")
		fallthrough
	case "start":
		return b.edge.Start()
	}
	return errUsage
}
