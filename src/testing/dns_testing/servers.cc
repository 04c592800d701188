/*
 * Provides two kinds of DNS server for tests, with helpers that build addresses and replies.
 * FakeServer passes each query, over UDP or TCP, to one handler that counts it and asks the test's
 * function for the reply. Unbound writes a signed zone, a certificate and a configuration into the
 * test authority's folder, starts the real program on them and waits until it reports that it
 * serves.
 */
#include "dns_testing/servers.h"

#include <fmt/format.h>
#include <unistd.h>

#include <fstream>
#include <stdexcept>

namespace dns_testing {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view zone = R"($TTL 300
. SOA ns.example. admin.example. 1 3600 600 86400 60
. NS ns.example.
example. TXT "unbound cannot prove that a name is missing below an empty one"
ns.example. A 127.0.0.1
host.example. A 192.0.2.1
host.example. AAAA 2001:db8::1
1.2.0.192.in-addr.arpa. PTR host.example.
alias.example. CNAME host.example.
mail.example. MX 10 host.example.
*.many.example. A 192.0.2.2
)";

// A template for fmt, so a literal brace would have to be doubled. With every IPv4 address barred
// from queries and IPv6 off, answers can come from the local zone alone. "for-downstream: no"
// keeps that zone behind the resolver, so its data passes the validator before a client gets it.
// "nodefault" lifts unbound's built-in empty zone, which would hide the PTR record.
constexpr std::string_view configuration = R"(server:
  directory: "{folder}"
  chroot: ""
  username: ""
  pidfile: ""
  use-syslog: no
  interface: {address}@{clear}
  interface: {address}@{tls}
  interface: {address}@{https}
  tls-port: {tls}
  https-port: {https}
  tls-service-key: "unbound.key"
  tls-service-pem: "unbound.crt"
  access-control: 0.0.0.0/0 allow
  do-not-query-address: 0.0.0.0/0
  do-ip6: no
  local-zone: "2.0.192.in-addr.arpa." nodefault
  module-config: "validator iterator"
  trust-anchor-file: "anchor"
  trust-anchor-signaling: no
auth-zone:
  name: "."
  zonefile: "zone.signed"
  for-downstream: no
)";

void write_signed_zone(const std::string& folder) {
  {
    // The inner scope closes the file, and so flushes it, before the shell command reads it.
    std::ofstream file(folder + "zone");
    file << zone;
    // Letters 'a' to 't' give 20 different texts; equal ones would be duplicates and count as one
    // record.
    for (char c = 'a'; c < 'a' + 20; ++c)
      file << "large.example. TXT \"" << std::string(200, c) << "\"\n";
  }
  // ldns-keygen prints the base name of the key files. The public half becomes the trust anchor,
  // and ldns-signzone writes zone.signed, which the configuration loads.
  std::string sign = "cd " + folder +
                     " && key=$(ldns-keygen -a ECDSAP256SHA256 -k .) && cp $key.key anchor"
                     " && ldns-signzone zone $key";
  if (std::system(sign.c_str()) != 0) throw std::runtime_error("failed: " + sign);
}

}  // namespace

ip::Address own_loopback_address() {
  // Process ids are cut to sixteen bits, clear of 127.0.0.0/16; those that run together are close.
  static std::atomic<unsigned> made = 0;
  // The range is 256 to 65255, so the second byte of the address is 1 to 254. Process 70000 gives
  // 5000 + 256 = 5256, or 20 * 256 + 136, and its first address is 127.20.136.1. The last byte
  // repeats after 254 calls.
  auto process = 256 + static_cast<unsigned>(getpid()) % 65000;
  return {127, static_cast<std::uint8_t>(process >> 8), static_cast<std::uint8_t>(process),
          static_cast<std::uint8_t>(1 + made++ % 254)};
}

dns::Name name(std::string_view text) { return dns::Name::from_text(text).value(); }

dns::Message reply_with(const dns::Message& query, const ip::Address& address, std::uint32_t ttl) {
  dns::Message reply = query.reply();
  reply.answers.push_back(dns::Record::of_address(query.questions.at(0).name, ttl, address));
  return reply;
}

// Resolvers keep a negative answer for the smaller of the SOA record's own TTL and its last
// number, here 60 seconds out of 300 and 60.
dns::Message negative_reply(const dns::Message& query, dns::ResponseCode code) {
  dns::Message reply = query.reply(code);
  reply.authorities.push_back(dns::Record::of_soa(
      name("example."), 300, {name("ns.example."), name("admin.example."), 1, 2, 3, 4, 60}));
  return reply;
}

// Both sockets are bound before the constructor returns, so a test can send at once. The handler
// holds `this`, so the object must stay where it is while the tasks run; tasks_ is declared last
// and therefore destroyed first, before the members that the handler uses.
FakeServer::FakeServer(Answer answer, std::uint16_t port)
    : answer_(std::move(answer)), address_{own_loopback_address(), port} {
  auto handler = [this](dns::Message query) { return handle(std::move(query)); };
  auto udp = async::UdpSocket::open(address_.address).value();
  udp.bind(address_).value();
  tasks_.spawn("fake UDP server", dns_server::serve_udp(std::move(udp), handler));
  tasks_.spawn("fake TCP server",
               dns_server::serve_tcp(async::TcpListener::bind(address_).value(), 1h, handler));
}

async::Task<dns::Message> FakeServer::handle(dns::Message query) {
  ++queries_;
  auto reply = answer_(query);
  // The query has been counted by now, so a test can see that it came although no reply follows.
  if (!reply) co_await async::sleep_until(async::never);
  co_return *std::move(reply);
}

async::Task<Unbound> Unbound::start(tls::TestAuthority* authority, ip::Address address,
                                    int port_offset) {
  // File names are appended directly, so this has to end with a slash.
  const std::string folder = authority->file("");
  authority->issue("unbound", "DNS:" + std::string(tls_name));
  write_signed_zone(folder);
  // The temporary stream is closed at the end of this statement, so the file is complete before
  // unbound starts.
  std::ofstream(folder + "unbound.conf")
      << fmt::format(configuration, fmt::arg("folder", folder),
                     fmt::arg("address", address.to_text()), fmt::arg("clear", 53 + port_offset),
                     fmt::arg("tls", 853 + port_offset), fmt::arg("https", 443 + port_offset));

  Unbound server(async::Child::start({.program = "/usr/sbin/unbound",
                                      .arguments = {"-d", "-c", folder + "unbound.conf"},
                                      .error = async::Child::Stream::pipe})
                     .value());
  // Reading byte by byte ends the loop as soon as the phrase is complete. A read of 0 bytes means
  // that unbound closed its error stream first, and the output so far goes into the exception.
  for (std::string output; !output.contains("start of service");) {
    std::uint8_t next = 0;
    if ((co_await server.child_.error.read({&next, 1})).value() == 0)
      throw std::runtime_error("unbound: " + output);
    output += static_cast<char>(next);
  }
  co_return server;
}

}  // namespace dns_testing
