// The rules against real packets.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/fsuid.h>

#include <atomic>
#include <thread>

#include "async/testing.h"
#include "firewall/captive_lock.h"
#include "firewall/engine.h"
#include "firewall/pf_watcher.h"
#include "firewall/ruleset.h"
#include "ip/sockaddr.h"
#include "platform/socket_options.h"
#include "test_network/test_network.h"

namespace firewall {
namespace {

using platform::Descriptor;
using test_network::address;
using test_network::Mac;
using test_network::network;
using testing::IsEmpty;
using Builder = FirewallTransactionBuilder;

// The text must be a valid address with a port, IPv6 in brackets; the result is used without a
// check.
ip::SocketAddress endpoint(std::string_view text) { return *ip::SocketAddress::from_text(text); }

// Only the address family of `like` matters; nothing is bound or connected yet.
Descriptor open_socket(int type, const ip::SocketAddress& like) {
  return Descriptor(socket(like.address.is_v6() ? AF_INET6 : AF_INET, type | SOCK_CLOEXEC, 0));
}

// The same remote address is bound again and again within a test, so reuse is allowed before
// binding. Port 0 is never used here, since the rules go by port.
Descriptor bound(int type, const ip::SocketAddress& local) {
  Descriptor opened = open_socket(type, local);
  platform::set_option(opened.get(), SOL_SOCKET, SO_REUSEADDR, 1).value();
  ip::Sockaddr name(local);
  EXPECT_EQ(bind(opened.get(), name.get(), name.size), 0) << local.to_text();
  if (type == SOCK_STREAM) listen(opened.get(), 1);
  return opened;
}

bool connect_to(const Descriptor& socket, const ip::SocketAddress& remote) {
  ip::Sockaddr name(remote);
  return connect(socket.get(), name.get(), name.size) == 0;
}

// Takes the byte out of the socket, so one datagram cannot satisfy two checks. The long default is
// for packets that should come; a timeout of 0 asks only for what is already there.
bool arrives(const Descriptor& socket, int milliseconds = 20'000) {
  pollfd waiting{.fd = socket.get(), .events = POLLIN};
  char byte;
  return poll(&waiting, 1, milliseconds) == 1 && recv(socket.get(), &byte, 1, 0) == 1;
}

bool sends(const Descriptor& socket) { return send(socket.get(), "x", 1, MSG_NOSIGNAL) == 1; }

// An exchange between a socket on the Mac, or on another host, and one on the router.
struct UdpFlow {
  // A socket stays in the network it was opened in, so only the opening has to run on the other
  // host or the router. Connecting a UDP socket sends nothing; it lets the system choose the local
  // address by its routes. The far end is then connected to that address, so each end hears only
  // the other, and the filter has seen no packet of this flow yet.
  UdpFlow(Mac* mac, std::string_view remote, const std::string& host = "") {
    auto open = [&] { near = open_socket(SOCK_DGRAM, endpoint(remote)); };
    host.empty() ? open() : mac->on_host(host, open);
    mac->on_router([&] { far = bound(SOCK_DGRAM, endpoint(remote)); });
    EXPECT_TRUE(connect_to(near, endpoint(remote)));
    ip::Sockaddr local;
    getsockname(near.get(), local.get(), &local.size);
    EXPECT_TRUE(connect_to(far, *local.address()));
  }

  // The system fails the sending of a datagram that its filter stops.
  bool echoes() const { return sends(near) && arrives(far) && sends(far) && arrives(near); }

  Descriptor near, far;
};

bool udp_passes(Mac* mac, std::string_view remote) { return UdpFlow(mac, remote).echoes(); }

// The system completes the connection for a listening socket, so nobody has to accept it. A
// refusal must come at once, which is why any other failure, such as a timeout, fails the test.
bool tcp_passes(Mac* mac, std::string_view remote) {
  Descriptor listener;
  mac->on_router([&] { listener = bound(SOCK_STREAM, endpoint(remote)); });
  bool connected = connect_to(open_socket(SOCK_STREAM, endpoint(remote)), endpoint(remote));
  EXPECT_TRUE(connected || errno == ECONNREFUSED) << "not refused at once: " << remote;
  return connected;
}

// A packet counts as dropped if a ping that went the same way after it has been answered first.
bool arrives_before(const Descriptor& from, const Descriptor& to,
                    const std::function<void()>& ping) {
  // Only this thread is bound to the core, but a process it starts for the ping inherits that.
  int core = sched_getcpu();  // packets of one core keep their order
  cpu_set_t all, one;
  sched_getaffinity(0, sizeof all, &all);
  CPU_ZERO(&one);
  CPU_SET(core, &one);
  sched_setaffinity(0, sizeof one, &one);
  EXPECT_TRUE(sends(from));
  ping();
  sched_setaffinity(0, sizeof all, &all);
  // No need to wait: the ping has been answered, so an earlier packet would be here by now.
  return arrives(to, 0);
}

// Works under any of the rules tested here, because ICMPv6 may pass in both directions even when
// all else is blocked.
bool comes_in(Mac* mac, const UdpFlow& flow) {
  return arrives_before(flow.far, flow.near,
                        [&] { mac->run_on_router("ping -c1 -W20 fd07::2 >/dev/null"); });
}

// The task is declared last and so goes first when a test ends, and the rules go with it.
struct Running {
  FirewallEngine engine = FirewallEngine::create().value();
  async::TaskHandle<> task = async::spawn("Firewall engine", std::move(engine.task));

  async::Task<> commit(Builder changes) {
    auto done = co_await changes.commit(engine.commander);
    EXPECT_TRUE(done) << done.error().to_text();
  }
};

NETWORK_TEST(Packets, WhatIsAllowedPassesAndAllElseIsRefused) {
  Running firewall;
  co_await firewall.commit(
      Builder()
          .start({address("203.0.113.1"), address("2001:db8:f::1")}, CatchAllPolicy::Deny)
          .allow_tunnel(Protocol::Udp,
                        {endpoint("203.0.113.2:500"), endpoint("[2001:db8:f::2]:500")})
          .allow_dns_resolvers({endpoint("203.0.113.3:53")}, {Protocol::Udp})
          .set_allowed_subnets({network("203.0.113.70/26"), network("203.0.113.96/28"),
                                network("2001:db8:f::100/120"), network("203.0.113.200/32")}));
  struct Case {
    const char* remote;
    bool tcp, udp, inbound;
  };
  for (auto [remote, tcp, udp, inbound] : {
           Case{"203.0.113.1:443", true, false, false},
           Case{"[2001:db8:f::1]:443", true, false, false},
           Case{"203.0.113.1:80", false, false, false},
           Case{"203.0.113.2:500", false, true, false},
           Case{"[2001:db8:f::2]:500", false, true, false},
           Case{"[2001:db8:f::2]:501", false, false, false},
           Case{"203.0.113.3:53", false, true, true},
           Case{"203.0.113.64:7", true, true, true},
           Case{"203.0.113.200:7", true, true, true},
           Case{"[2001:db8:f::1ff]:7", true, true, true},
           Case{"203.0.113.128:7", false, false, false},
           Case{"[2001:db8:f::200]:7", false, false, false},
           Case{"192.168.7.1:53", false, false, false},
       }) {
    // This flow is new and its near end has sent nothing, so no state can let the router's packet
    // in.
    EXPECT_EQ(comes_in(mac, UdpFlow(mac, remote)), inbound) << remote;
    EXPECT_EQ(tcp_passes(mac, remote), tcp) << remote;
    EXPECT_EQ(udp_passes(mac, remote), udp) << remote;
  }
  // An endpoint of the tunnel may be pinged, a host given to `start` may not. The second ping
  // waits only a second, because no answer is expected.
  EXPECT_NO_THROW(mac->run("ping -c1 -W20 203.0.113.2 >/dev/null"));
  EXPECT_ANY_THROW(mac->run("ping -c1 -W1 203.0.113.1 >/dev/null 2>&1"));

  co_await firewall.commit(Builder().stop());
  // This address was refused above, so the rules really are gone.
  EXPECT_TRUE(tcp_passes(mac, "203.0.113.128:7"));
  EXPECT_THAT(mac->output_of("nft list ruleset"), IsEmpty());
}

NETWORK_TEST(Packets, OnlyDroppedSubnetsAreStoppedWhenTheRestIsIgnored) {
  Running firewall;
  co_await firewall.commit(
      Builder()
          .start({}, CatchAllPolicy::Ignore)
          .set_dropped_subnets({network("203.0.113.0/25"), network("2001:db8:f::/120")}));
  // Both addresses lie in the dropped ranges, .0 to .127 and ::0 to ::ff. The ones that must pass,
  // .129 and ::109, lie just beyond them.
  for (auto remote : {"203.0.113.9:7", "[2001:db8:f::9]:7"}) {
    EXPECT_FALSE(udp_passes(mac, remote));
    EXPECT_FALSE(comes_in(mac, UdpFlow(mac, remote)));
  }
  EXPECT_TRUE(udp_passes(mac, "203.0.113.129:7"));
  EXPECT_TRUE(tcp_passes(mac, "[2001:db8:f::109]:7"));
}

NETWORK_TEST(Packets, NothingSlipsThroughWhileRulesAreReplaced) {
  Running firewall;
  // Each variant drops the two ranges that the senders aim at. Only the last two networks differ,
  // so that every commit has to replace the rules; the same rules would not be loaded again.
  auto drop_also = [](const char* v4, const char* v6) {
    std::vector<ip::Network> dropped{network("203.0.113.0/25"), network("2001:db8:f::/120"),
                                     network(v4), network(v6)};
    for (int i = 0; i < 100; ++i) {  // enough to become sets
      dropped.push_back(network(fmt::format("10.{}.0.0/24", i)));
      dropped.push_back(network(fmt::format("2001:db8:c:{}::/64", i)));
    }
    return Builder().start({}, CatchAllPolicy::Ignore).set_dropped_subnets(dropped);
  };
  // Must be in force before the senders start, or their first datagrams would count as passed.
  co_await firewall.commit(drop_also("198.51.100.0/24", "2001:db8:a::/48"));

  std::atomic<int> passed = 0;
  {
    // The threads are asked to stop and joined at the end of this block, so the count is final
    // when it is read.
    std::vector<std::jthread> senders;
    for (auto remote : {"203.0.113.9:7", "[2001:db8:f::9]:7"}) {
      senders.emplace_back([&passed, remote](const std::stop_token& stop) {
        Descriptor socket = open_socket(SOCK_DGRAM, endpoint(remote));
        EXPECT_TRUE(connect_to(socket, endpoint(remote)));
        while (!stop.stop_requested()) passed += sends(socket);
      });
    }
    for (int i = 0; i < 20; ++i) {
      co_await firewall.commit(drop_also("198.51.100.0/25", "2001:db8:b::/48"));
      co_await firewall.commit(drop_also("198.51.100.0/24", "2001:db8:a::/48"));
    }
  }
  EXPECT_EQ(passed, 0);
}

NETWORK_TEST(Packets, OnlyConnectionsThatTheseRulesHavePassedGoOn) {
  // Another program's table has the kernel follow connections before ours does.
  mac->run(
      "nft 'table inet other { chain out { type filter hook output priority 9; ct state new; }; "
      "}'");
  // These flows have been answered before the firewall starts, so the kernel already regards them
  // as established. That alone must not get them through the rules.
  UdpFlow earlier(mac, "203.0.113.9:7"), earlier_v6(mac, "[2001:db8:f::9]:7");
  CO_ASSERT(earlier.echoes() && earlier_v6.echoes());

  Running firewall;
  co_await firewall.commit(Builder().start({}, CatchAllPolicy::Deny));
  for (const UdpFlow* flow : {&earlier, &earlier_v6}) {
    EXPECT_FALSE(comes_in(mac, *flow));
    EXPECT_FALSE(sends(flow->near));
  }

  auto lock = co_await CaptiveLock::allow_captive_detection(firewall.engine.commander);
  UdpFlow query(mac, "203.0.113.9:53");
  EXPECT_TRUE(query.echoes());
  // The rule that passed the query is gone, and unlike a tunnel's connection the query may not go
  // on by its state.
  CO_ASSERT(co_await std::move(lock.value()).revert());
  EXPECT_FALSE(sends(query.near));
  EXPECT_FALSE(comes_in(mac, query));

  // An empty list still opens DNS; only no list at all closes it. The same flow gets through again
  // as long as it is open.
  co_await firewall.commit(Builder().set_apple_captive(std::vector<ip::Network>()));
  EXPECT_TRUE(query.echoes());
  co_await firewall.commit(Builder().set_apple_captive(std::nullopt));
  EXPECT_FALSE(sends(query.near));
}

// New sockets of this thread belong to that user.
struct ActingAs {
  // Only the user for file access changes, and only for this thread; its other rights stay, so the
  // tests can go on managing the network.
  explicit ActingAs(uid_t user) { setfsuid(user); }
  // A copy would switch the user back when the first of the two goes.
  ActingAs(const ActingAs&) = delete;
  ~ActingAs() { setfsuid(0); }
};

// The first two are the numbers that the rules name for DNS and for the clock; no rule names the
// third.
constexpr uid_t mdns_responder = 65, timed = 266, nobody = 65534;

NETWORK_TEST(Packets, OnlyTheSystemsServicesUseWhatIsOpenWhileAPortalIsLookedFor) {
  Running firewall;
  co_await firewall.commit(Builder().start({}, CatchAllPolicy::Deny));
  auto lock = co_await CaptiveLock::allow_captive_detection(firewall.engine.commander);
  CO_ASSERT(lock);
  for (auto remote : {"203.0.113.9:80", "[2001:db8:f::9]:443"}) {
    EXPECT_TRUE(tcp_passes(mac, remote));
    // From here to the end of the round sockets belong to a user without an exception; the check
    // above ran as root.
    ActingAs user(nobody);
    EXPECT_FALSE(tcp_passes(mac, remote));
  }
  // A VPN to a server at the port of DNS would stay outside.
  auto all_dns = [&](uid_t user) {
    ActingAs other(user);
    return udp_passes(mac, "203.0.113.9:53");
  };
  EXPECT_TRUE(all_dns(0) && all_dns(mdns_responder));
  EXPECT_FALSE(all_dns(nobody));
  CO_ASSERT(co_await std::move(*lock).revert());
  // The list for Apple's captive hosts opens DNS too, and must do so for the same users only.
  co_await firewall.commit(Builder().set_apple_captive(std::vector<ip::Network>()));
  EXPECT_TRUE(all_dns(mdns_responder));
  EXPECT_FALSE(all_dns(nobody));
}

NETWORK_TEST(Packets, TheClockCanBeSetWhileThereIsNoTunnel) {
  Running firewall;
  co_await firewall.commit(Builder().start({}, CatchAllPolicy::Deny));
  auto sets_clock = [&](uid_t user) {
    ActingAs service(user);
    return udp_passes(mac, "203.0.113.9:123");
  };
  EXPECT_TRUE(sets_clock(timed) && sets_clock(0));
  EXPECT_FALSE(sets_clock(nobody));
  // Opened while the clock's rule is there, to see that its state does not outlive the rule.
  UdpFlow earlier(mac, "[2001:db8:f::9]:123");
  EXPECT_TRUE(earlier.echoes());
  // The interface is not set up in this test; naming it in the configuration is enough to close
  // the port.
  co_await firewall.commit(Builder().allow_interface("utun0", {address("192.168.9.2")}));
  EXPECT_FALSE(sets_clock(timed) || sends(earlier.near));
}

NETWORK_TEST(Packets, AConnectionOutlastsTheRuleThatHasPassedIt) {
  Running firewall;
  co_await firewall.commit(Builder()
                               .start({}, CatchAllPolicy::Deny)
                               .allow_tunnel(Protocol::Udp, {endpoint("203.0.113.9:500")}));
  UdpFlow flow(mac, "203.0.113.9:500");
  EXPECT_TRUE(flow.echoes());
  // Takes the endpoint away by replacing the list with an empty one. The flow goes on by its
  // state, so moving to another endpoint does not cut a running tunnel.
  co_await firewall.commit(Builder().allow_tunnel(Protocol::Udp, {}));
  EXPECT_TRUE(flow.echoes());

  // A stop ends what the old rules had passed: after a new start the flow counts as unknown,
  // though both its sockets are still open.
  co_await firewall.commit(Builder().stop());
  co_await firewall.commit(Builder().start({}, CatchAllPolicy::Deny));
  EXPECT_FALSE(flow.echoes());
}

NETWORK_TEST(Packets, ATunnelsConnectionDoesNotLeaveInClearWhenItsRouteGoes) {
  mac->add_uplink("utun0", 9);
  mac->run("ip route add 203.0.113.0/24 via 192.168.9.1");
  Running firewall;
  co_await firewall.commit(
      Builder().start({}, CatchAllPolicy::Deny).allow_interface("utun0", {address("192.168.9.2")}));
  // The route through `utun0` exists by now, so the flow takes its local address from that
  // interface.
  UdpFlow flow(mac, "203.0.113.9:7");
  EXPECT_TRUE(flow.echoes());
  // The socket is still open and its packets would now take the default route. The state from
  // `utun0` must not let them out there.
  mac->run("ip route delete 203.0.113.0/24");
  EXPECT_FALSE(sends(flow.near));
}

// A computer behind the Mac, like a virtual machine: 192.168.8.2 and fd08::2, on its bridge0.
class Guest {
 public:
  // A pair of virtual links joins the two: `bridge0` stays on the Mac and `en0` moves into the
  // guest's network. `nodad` makes the IPv6 addresses usable at once instead of after a check for
  // duplicates, and forwarding has to be switched on for the Mac to pass packets on.
  explicit Guest(Mac* mac) : mac_(mac), host_(mac->add_host()) {
    mac->run("set -e; ip link add bridge0 type veth peer name en0 netns " + host_ +
             "; ip address add 192.168.8.1/24 dev bridge0;"
             "ip address add fd08::1/64 dev bridge0 nodad; ip link set bridge0 up;"
             "echo 1 >/proc/sys/net/ipv4/ip_forward;"
             "echo 1 >/proc/sys/net/ipv6/conf/all/forwarding");
    run("ip address add 192.168.8.2/24 dev en0; ip address add fd08::2/64 dev en0 nodad;"
        "ip link set en0 up; ip route add default via 192.168.8.1;"
        "ip route add default via fd08::1");
    // Without these routes the router could not send its answers back to the guest, and every
    // check would fail for the wrong reason.
    mac->run_on_router(
        "ip route add 192.168.8.0/24 via 192.168.7.2; ip route add fd08::/64 via fd07::2");
    // With all neighbours known, no packet waits while a later one overtakes it.
    run("ping -c1 -W20 192.168.7.1 >/dev/null");
    ping_router();
  }

  // Whether its datagram reaches the router, and then the router's answer comes back.
  bool echoes(std::string_view remote) {
    UdpFlow flow(mac_, remote, host_);
    // A sender is not told when another machine drops its packet on the way, so both directions
    // are checked against a ping instead of by the result of sending.
    return passes(flow.near, flow.far) && passes(flow.far, flow.near);
  }

 private:
  void run(const std::string& command) { mac_->run_on(host_, command); }
  void ping_router() { run("ping -c1 -W20 fd07::1 >/dev/null"); }

  bool passes(const Descriptor& from, const Descriptor& to) {
    return arrives_before(from, to, [this] { ping_router(); });
  }

  Mac* mac_;
  std::string host_;
};

NETWORK_TEST(Packets, WhatIsForwardedMustBeLetInAndOut) {
  Guest guest(mac);
  const char* const edges[] = {"203.0.113.2:500", "[2001:db8:f::2]:500"};
  Running firewall;
  co_await firewall.commit(
      Builder()
          .start({}, CatchAllPolicy::Deny)
          .allow_tunnel(Protocol::Udp, {endpoint(edges[0]), endpoint(edges[1])}));
  // The state of the rule that would let it out must not let it in.
  for (auto edge : edges) EXPECT_FALSE(guest.echoes(edge)) << edge;

  co_await firewall.commit(Builder().allow_interfaces({"bridge0"}));
  for (auto edge : edges) EXPECT_TRUE(guest.echoes(edge)) << edge;
  // Coming in is allowed now; these stop at the way out, as no rule names their addresses.
  for (auto other : {"203.0.113.9:7", "[2001:db8:f::9]:7"}) {
    EXPECT_FALSE(guest.echoes(other)) << other;
  }
}

NETWORK_TEST(Packets, RulesThatSomebodyRemovedArePutBack) {
  Running firewall;
  co_await firewall.commit(Builder().start({}, CatchAllPolicy::Deny));
  std::string loaded = mac->output_of("nft list ruleset");
  EXPECT_EQ(packet_filter::open().value()->is_running(), true);
  std::string table = std::string(" inet ") + anchor_name;
  // The first leaves the table in place but without rules, the second removes the table too.
  for (const std::string& damage : {"flush table" + table, std::string("flush ruleset")}) {
    mac->run("nft " + damage);
    // Shows that the damage took effect, without which the comparison below would prove nothing.
    EXPECT_TRUE(udp_passes(mac, "203.0.113.9:7"));
    EXPECT_TRUE(ensure_firewall_enabled());
    EXPECT_EQ(mac->output_of("nft list ruleset"), loaded) << damage;
  }
  // After a stop the missing rules are wanted, so the watcher must not bring them back.
  co_await firewall.commit(Builder().stop());
  EXPECT_TRUE(ensure_firewall_enabled());
  EXPECT_THAT(mac->output_of("nft list ruleset"), IsEmpty());
}

NETWORK_TEST(Packets, TheSameRulesAreLoadedAgainOnlyAfterSomebodyElsesChange) {
  Running firewall;
  auto load = [&] {
    return firewall.commit(
        Builder()
            .start({address("203.0.113.9")}, CatchAllPolicy::Deny)
            .set_allowed_subnets({network("10.0.0.0/8"), network("172.16.0.0/12")}));
  };
  // The configuration is the same for each of the three loads; what differs is the state in which
  // they find the filter.
  co_await load();
  const std::string loaded = mac->output_of("nft list ruleset");
  const std::string with_handles = mac->output_of("nft -a list ruleset");  // new for each load
  co_await load();
  EXPECT_EQ(mac->output_of("nft -a list ruleset"), with_handles);

  // One rule for another: by their number, all are still there.
  const std::string chain = std::string(" inet ") + anchor_name + " outbound ";
  // Inserting puts the new rule first, so the last handle listed is still that of an original
  // rule. The closing line of the listing is skipped because it may carry no handle, and the
  // handles of table and chain come before those of the rules.
  mac->run("nft insert rule" + chain + "accept; nft delete rule" + chain +
           "handle $(nft -a list chain" + chain + "| sed -n '$!{s/.*# handle //p}' | tail -1)");
  EXPECT_NE(mac->output_of("nft list ruleset"), loaded);
  co_await load();
  EXPECT_EQ(mac->output_of("nft list ruleset"), loaded);
}

NETWORK_TEST(Packets, NeitherAnOddNameNorAStrangeNetworkGetsRules) {
  Running firewall;
  auto start_with = [&](std::string interface) {
    return Builder()
        .start({}, CatchAllPolicy::Deny)
        .allow_interfaces({interface})
        .commit(firewall.engine.commander);
  };
  // In nft a trailing `*` matches every name that begins so, and a quote would end the name and
  // let the rest be read as rules. Both must fail the load.
  EXPECT_FALSE(co_await start_with("en*"));
  EXPECT_FALSE(co_await start_with("x\" accept\n"));
  // The name `en1` is a proper one, so the alias on the loopback interface is all that can make
  // this start fail.
  mac->run("ip link set lo alias somebody-elses");
  EXPECT_FALSE(co_await start_with("en1"));
  EXPECT_THAT(mac->output_of("nft list ruleset"), IsEmpty());
}

}  // namespace
}  // namespace firewall
