// The whole proxy in a network of its own, between other people's clients and server.

#include "dns_proxy/serve.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "async/join.h"
#include "async/testing.h"
#include "dns_testing/servers.h"
#include "paths/paths.h"
#include "platform/temporary_network.h"
#include "platform/temporary_root.h"

namespace dns_proxy {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;
using dns_testing::name;
using dns_testing::Unbound;
using settings::DnsMode;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

constexpr ip::SocketAddress listening{{127, 0, 2, 2}, 53};
constexpr ip::Address upstream(127, 0, 0, 53);
constexpr ip::SocketAddress tun_address{{127, 0, 0, 99}, 0};

// Because of `exec`, the child is the program itself and not a shell around it. Standard error
// joins the same pipe, which is how read_until gets to see tcpdump's start message.
async::Child start(std::string command) {
  return async::Child::start({.program = "/bin/sh",
                              .arguments = {"-c", "exec " + command + " 2>&1"},
                              .environment = {"PATH=/usr/bin"},
                              .output = async::Child::Stream::pipe})
      .value();
}

// Reads until the program closes its output, up to 1 MiB.
Task<std::string> output_of(std::string command) {
  auto child = start(std::move(command));
  co_return (co_await child.output.read_to_end(1 << 20)).value();
}

// Takes one byte at a time, so that nothing behind the wanted text is consumed and a later call
// goes on from there. If the output ends first, the exception carries what was read.
Task<std::string> read_until(async::Child* child, std::string wanted) {
  std::string output;
  for (std::uint8_t next = 0; !output.ends_with(wanted); output += static_cast<char>(next))
    if ((co_await child->output.read({&next, 1})).value() == 0) throw std::runtime_error(output);
  co_return output;
}

// A single try with a long limit: dig sends no second query, and it outlasts the proxy's own
// timeout, so that recovers() gets the SERVFAIL and not dig's complaint.
Task<std::string> dig(std::string arguments) {
  return output_of("dig @127.0.2.2 +time=60 +tries=1 " + arguments);
}

DnsSockets bind_sockets() {
  DnsSockets sockets;
  sockets.udp.push_back(async::UdpSocket::open(listening.address).value());
  sockets.udp.back().bind(listening).value();
  sockets.tcp.push_back(async::TcpListener::bind(listening).value());
  return sockets;
}

class Serving : public testing::TestWithParam<DnsMode> {
 public:
  // The authority's certificate has to be in place as the built-in roots before a test starts a
  // proxy.
  void SetUp() override {
    if (!network) GTEST_SKIP() << "needs root's rights, to make a network";
    std::filesystem::path roots = paths::builtin_roots_path();
    std::filesystem::create_directories(roots.parent_path());
    std::filesystem::copy_file(authority.certificate(), roots);
  }

  // Overwrites any tunnel address in `shared`. As `tunnel_doh` is true, DnsOverTls is the one mode
  // here whose queries leave from outside the tunnel, which shows_only_fallback_domains() checks.
  async::TaskHandle<DnsServeError> start_proxy(SharedDnsProxyConfig shared = {}) {
    shared.tun_address = tun_address;
    DnsConfiguration configuration{
        GetParam(), {upstream}, std::string(Unbound::tls_name), true, sender};
    return async::spawn("proxy", serve_dns(configuration, std::move(shared), bind_sockets()));
  }

  Task<> answers_clients() {
    auto unbound = co_await Unbound::start(&authority, upstream);
    auto proxy = start_proxy();
    for (std::string client :
         {"dig +time=60 ", "dig +time=60 +tcp ", "kdig +timeout=60 ", "kdig +timeout=60 +tcp "}) {
      SCOPED_TRACE(client);
      auto ask = [&](std::string arguments) {
        return output_of(client + "@127.0.2.2 " + arguments);
      };
      // Two questions for each start of a client, since those take most of this test's time.
      for (std::string path : {"+noadflag ", "+adflag "}) {
        // The alias gives two lines, its target and the address, and the reverse lookup gives the
        // name again. `\n+` tolerates blank lines between the two answers.
        EXPECT_THAT(co_await ask(path + "+short alias.example -x 192.0.2.1"),
                    MatchesRegex("host.example.\n192.0.2.1\n+host.example.\n"));
        EXPECT_THAT(co_await ask(path + "missing.example large.example TXT"),
                    ContainsRegex("NXDOMAIN.*admin.example..*NOERROR.*ANSWER: 20"));
      }
      // The `ad` flag marks both the answer and the denial as validated; `+dnssec` is what makes
      // the RRSIG and NSEC records appear.
      EXPECT_THAT(co_await ask("+dnssec host.example missing.example"),
                  ContainsRegex("NOERROR.*ra ad;.*RRSIG.*NXDOMAIN.*ra ad;.*NSEC"));
    }
    // `+ignore` keeps dig from repeating a truncated query over TCP, so the UDP reply itself is
    // seen. Without EDNS the limit is 512 bytes and the reply is cut; with 8000 bytes offered, all
    // 20 records fit.
    EXPECT_THAT(co_await dig("+ignore +noedns large.example TXT"), HasSubstr("flags: qr tc"));
    EXPECT_THAT(co_await dig("+ignore +bufsize=8000 large.example TXT"), HasSubstr("ANSWER: 20"));

    // Without the upstream, what was looked up is still known.
    {
      // The move into this inner scope destroys the server at its closing brace, not at the end of
      // the test.
      auto stopped = std::move(unbound);
    }
    // Only the query without the AD flag is expected to be answered from what was kept. Plain dig
    // sets that flag, so the same name then needs the upstream and fails with extended error 23, a
    // network error.
    EXPECT_THAT(co_await dig("+noadflag alias.example"), HasSubstr("192.0.2.1"));
    EXPECT_THAT(co_await dig("alias.example"), AllOf(HasSubstr("SERVFAIL"), HasSubstr("EDE: 23")));
  }

  // Two fake servers stand for two ways to find a fallback server: `corp` names its own, while
  // `lan` names none and depends on the watched list, which holds the router's address.
  Task<> shows_only_fallback_domains() {
    auto unbound = co_await Unbound::start(&authority, upstream);
    auto reply = [](const Message& query) { return dns_testing::reply_with(query, {10, 0, 0, 1}); };
    dns_testing::FakeServer office(reply, 53), router(reply, 53);
    auto [servers, updates] = async::watch(FallbackServers{router.address()});
    auto proxy = start_proxy(
        {.fallback_domains = {{name("corp"), {{office.address().address}}}, {name("lan")}},
         .fallback_updates = updates});

    // The filter leaves out the talk between dig and the proxy, which is in clear and would show
    // each name in every mode.
    auto capture = start("tcpdump -i lo -n -A -l --immediate-mode not host 127.0.2.2");
    // Without this wait, the first query could pass before the capture has begun.
    co_await read_until(&capture, "listening on");
    EXPECT_EQ(co_await dig("+short private.many.example"), "192.0.2.2\n");
    for (auto host : {"wiki.corp", "printer.lan"})
      EXPECT_EQ(co_await dig(std::string("+short ") + host), "10.0.0.1\n");
    // This name is asked last, so everything of interest has been captured by the time it appears.
    std::string seen = co_await read_until(&capture, "printer.lan");

    // `[^\n]*` keeps the match within one line, so that the server's address and the name belong
    // to the same packet.
    EXPECT_THAT(seen, ContainsRegex(office.address().address.to_text() + ".53: [^\n]*wiki.corp"));
    EXPECT_THAT(seen, ContainsRegex(router.address().address.to_text() + ".53: [^\n]*printer.lan"));
    // The tunnel's address, and what is in clear inside the tunnel.
    EXPECT_EQ(seen.contains("127.0.0.99."), GetParam() != DnsMode::DnsOverTls);
    EXPECT_EQ(seen.contains("private"), GetParam() == DnsMode::DnsOverVayl);
  }

  Task<> recovers() {
    auto proxy = start_proxy();
    DohHealthTracker tracker;
    auto check = new_doh_resolver({std::string(Unbound::tls_name), {upstream}, nullptr, tracker});

    // Dropped packets give silence and so a timeout; a closed port would be refused at once and
    // test another failure.
    network.run(
        "nft add table ip hole; nft add chain ip hole in '{ type filter hook input priority 0; }';"
        "nft add rule ip hole in ip daddr 127.0.0.53 drop");
    // Both lookups wait for a timeout, so they run side by side to wait only once.
    auto [answer, checked] =
        co_await async::join(dig("host.example"), check.lookup_ip("host.example."));
    EXPECT_THAT(answer, AllOf(HasSubstr("SERVFAIL"), HasSubstr("EDE: 22"),
                              HasSubstr("Upstream request timed out")));
    EXPECT_THAT((co_await log.receive())->to_text(), StartsWith("via primary (raw) Timeout"));
    EXPECT_FALSE(checked);
    while (!tracker.health_status().is_degraded()) co_await async::sleep(10ms);

    // The server listens before the hole is closed, so that the first packet to get through finds
    // it.
    auto unbound = co_await Unbound::start(&authority, upstream);
    network.run("nft delete table ip hole");
    EXPECT_EQ(co_await dig("+short host.example"), "192.0.2.1\n");
    EXPECT_TRUE(co_await check.lookup_ip("host.example."));
    // One successful lookup has to be enough to end the degraded state.
    EXPECT_FALSE(tracker.health_status().is_degraded());
  }

  // With a single permit, each round waits in acquire() until the previous proxy has given its
  // permit back, and then binds the same addresses. A permit freed before the sockets are closed
  // would make that bind fail. Only rounds 0 and 10 ask a question, so the other proxies are
  // aborted right after their start.
  Task<> frees_its_addresses() {
    async::Semaphore binding(1);
    for (int round = 0; round < 20; ++round) {
      auto proxy = start_proxy({.bind_permit = co_await binding.acquire()});
      if (round % 10 == 0) EXPECT_THAT(co_await dig(std::string(own_name)), HasSubstr("127.0.2.3"));
      proxy.abort();
      // Nothing here waits for the aborted task, which leaves the permit as the only sign that its
      // sockets are closed.
      std::move(proxy).detach();
    }
    // Waits for the last proxy as well.
    std::ignore = co_await binding.acquire();
  }

  // The order matters: members are destroyed from last to first, so the runtime goes before the
  // network and the root, and `log` can subscribe only to a sender that already exists.
  platform::TemporaryRoot root;
  platform::TemporaryNetwork network;
  tls::TestAuthority authority;
  async::Runtime runtime{{.threads = 4}};
  async::BroadcastSender<dns_log::DnsLogEntry> sender{8};
  async::BroadcastReceiver<dns_log::DnsLogEntry> log = sender.subscribe();
};

TEST_P(Serving, AnswersDigAndKdig) { runtime.block_on(answers_clients()); }
TEST_P(Serving, ShowsOnlyFallbackDomainsToTheNetwork) {
  runtime.block_on(shows_only_fallback_domains());
}
TEST_P(Serving, ExplainsADeadUpstreamAndRecovers) { runtime.block_on(recovers()); }
TEST_P(Serving, ClosesItsSocketsBeforeItGivesThePermitBack) {
  runtime.block_on(frees_its_addresses());
}
INSTANTIATE_TEST_SUITE_P(, Serving,
                         testing::Values(DnsMode::DnsOverHttps, DnsMode::DnsOverTls,
                                         DnsMode::DnsOverVayl));

// An IPv6 upstream fails in two ways: without a tunnel there is nothing to send from, and with an
// IPv4 tunnel address no upstream address fits.
ASYNC_TEST(ServeDns, NeedsATunnelOfTheUpstreamsFamily) {
  DnsConfiguration configuration{DnsMode::DnsOverVayl, {{0x2001, 0xdb8, 0, 0, 0, 0, 0, 1}}};
  EXPECT_EQ((co_await serve_dns(configuration, {}, DnsSockets())).to_debug(), "NoTunnelForDNS");
  EXPECT_EQ(
      (co_await serve_dns(configuration, {.tun_address = tun_address}, DnsSockets())).to_text(),
      "Resolve error from creating new DNS provider: "
      "No IPs in provided set matched client_sockaddr family");
}

ASYNC_TEST(ServeDns, AnswersAChannelFromTheAddressThatWasAsked) {
  auto [queries, incoming] = async::channel<DnsChannelQuery>(4);
  auto [outgoing, responses] = async::channel<DnsChannelResponse>(4);
  auto proxy = async::spawn(
      "proxy", serve_dns({DnsMode::DnsOverVayl, {upstream}}, {.tun_address = tun_address},
                         DnsChannel{std::move(incoming), std::move(outgoing)}));
  const ip::SocketAddress client{{172, 16, 0, 2}, 40000};
  const std::string query = Message::query({name(own_name)}).encode().value();
  // A channel is served in order, so if the junk had a response, it would arrive first and fail
  // the checks below.
  for (const std::string& payload : {std::string("junk"), query})
    co_await queries.send({payload, client, listening});

  auto response = (co_await responses.receive()).value();
  // Source and destination change places: the query went from the client to `listening`, and the
  // response comes back from there.
  EXPECT_EQ(std::pair(response.source, response.destination), std::pair(listening, client));
  EXPECT_EQ(Message::decode(response.payload).value().answers.size(), 2u);

  // The proxy notices the closed channel when it has a response to deliver, hence one more query.
  responses.close();
  co_await queries.send({query, client, listening});
  EXPECT_EQ((co_await proxy.wait())->to_debug(), "ChannelClosed");
}

}  // namespace
}  // namespace dns_proxy
