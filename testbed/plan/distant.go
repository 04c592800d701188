package plan

// Distant are two routers and a site, each behind the one before and the first behind the internet.
// The second router never says that a packet's time to live has ended there.
var Distant = []Host{
	{"transit.example", Site, addresses("198.18.1.2 2001:db8:f001::2")},
	{SilentRouter, Site, addresses("198.18.2.2 2001:db8:f002::2")},
	{"far.example", Site, addresses("198.18.3.2 2001:db8:f003::2")},
}

// SilentRouter is the name of the second.
const SilentRouter = "silent.example"
