// DNS servers on this computer, for tests. Each has a loopback address of its own.

#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "async/child.h"
#include "async/task_set.h"
#include "dns/message.h"
#include "dns_server/server.h"
#include "tls/test_server.h"

namespace dns_testing {

// One that no other test has, in this process or another.
ip::Address own_loopback_address();

dns::Name name(std::string_view text);
// The reply to `query` with one address for its name.
dns::Message reply_with(const dns::Message& query, const ip::Address& address,
                        std::uint32_t ttl = 60);
// The reply without records, and with an SOA record that lets it be kept for a minute.
dns::Message negative_reply(const dns::Message& query, dns::ResponseCode code);

// Answers as the test wants, over UDP and TCP.
class FakeServer {
 public:
  // No message: the query is never answered.
  using Answer = std::function<std::optional<dns::Message>(const dns::Message& query)>;
  explicit FakeServer(Answer answer, std::uint16_t port = 5300);

  const ip::SocketAddress& address() const { return address_; }
  int queries() const { return queries_; }

 private:
  async::Task<dns::Message> handle(dns::Message query);

  const Answer answer_;
  const ip::SocketAddress address_;
  std::atomic<int> queries_ = 0;
  async::TaskSet<std::error_code> tasks_;
};

// The program unbound as a validating resolver, over UDP, TCP, TLS and HTTPS. Its whole world is
// one signed zone:
//
//   host.example.       A 192.0.2.1, AAAA 2001:db8::1, and the PTR record of the first
//   alias.example.      CNAME host.example.
//   mail.example.       MX 10 host.example.
//   large.example.      20 TXT records of 200 bytes
//   *.many.example.     A 192.0.2.2
class Unbound {
 public:
  static constexpr std::string_view tls_name = "dns.example";

  // The server's ports are 53, 853 and 443, each plus `port_offset`.
  static async::Task<Unbound> start(tls::TestAuthority* authority, ip::Address address,
                                    int port_offset = 0);

 private:
  explicit Unbound(async::Child child) : child_(std::move(child)) {}

  async::Child child_;
};

}  // namespace dns_testing
