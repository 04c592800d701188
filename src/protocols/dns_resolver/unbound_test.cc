// Every transport against a server that somebody else wrote.

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "dns_resolver/resolver.h"
#include "dns_testing/servers.h"

namespace dns_resolver {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::RecordType;
using dns_testing::name;
using dns_testing::Unbound;
using testing::ElementsAre;

// Given both to the server and to the resolver's address, which must agree. Ports below 1024 often
// need special rights; this moves 53 to 5053, for example.
constexpr int port_offset = 5000;

class AgainstUnbound : public testing::TestWithParam<Protocol> {
 public:
  Task<> answers_every_kind_of_question() {
    auto unbound = co_await start();
    Resolver resolver = make_resolver(Unbound::tls_name);

    // The alias has to be followed to its host, and both families have to come back, IPv4 first.
    EXPECT_THAT(
        (co_await resolver.lookup_ip("alias.example")).value(),
        ElementsAre(ip::Address(192, 0, 2, 1), ip::Address(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1)));
    EXPECT_THAT((co_await resolver.reverse_lookup({192, 0, 2, 1})).value(),
                ElementsAre(name("host.example.")));
    auto mail = (co_await resolver.lookup(name("mail.example."), RecordType::MX)).value();
    EXPECT_EQ(mail.answers.at(0).target(), name("host.example."));
    // Too large for a datagram.
    auto large = (co_await resolver.lookup(name("large.example."), RecordType::TXT)).value();
    // Over UDP this passes only if the resolver goes on to get the whole answer after a truncated
    // one.
    EXPECT_EQ(large.answers.size(), 20u);

    // A name that does not exist and a name without records of the type both end in an error. The
    // response code tells them apart: NxDomain here, NoError for the alias below, which exists but
    // has no TXT record.
    auto missing = co_await resolver.lookup(name("missing.example."), RecordType::A);
    CO_ASSERT(!missing && missing.error().no_records() && missing.error().no_records()->soa());
    EXPECT_EQ(missing.error().response_code(), dns::ResponseCode::NxDomain);
    auto empty = co_await resolver.lookup(name("alias.example."), RecordType::TXT);
    CO_ASSERT(!empty);
    EXPECT_EQ(empty.error().response_code(), dns::ResponseCode::NoError);

    // More than a connection carries at once.
    std::vector<Task<Result<Lookup>>> lookups;
    for (int i = 0; i < 150; ++i)
      lookups.push_back(resolver.lookup(name(std::to_string(i) + ".many.example."), RecordType::A));
    int i = 0;
    // The results are in the order of the tasks, so the name in each shows that no query got the
    // answer to another.
    for (auto& found : co_await async::join_all(std::move(lookups))) {
      CO_ASSERT(found);
      EXPECT_EQ(found->answers.at(0).name, name(std::to_string(i++) + ".many.example."));
    }
  }

  Task<> refuses_a_certificate_for_another_name() {
    auto unbound = co_await start();
    // The server's certificate is signed by the authority that this resolver trusts, so the name
    // is the only thing that can be wrong with it.
    auto found = co_await make_resolver("other.example").lookup_ip("host.example.");
    CO_ASSERT(!found);
    // The kind matters: a timeout or a refused connection would also be an error, but would say
    // nothing of the certificate.
    EXPECT_EQ(found.error().kind(), NetError::Kind::tls);
  }

 protected:
  async::Runtime runtime_{{.threads = 4}};

 private:
  Task<Unbound> start() { return Unbound::start(&authority_, address_, port_offset); }

  Resolver make_resolver(std::string_view tls_name) {
    std::array addresses{address_};
    auto servers = GetParam() == Protocol::https ? https_servers(addresses, tls_name)
                   : GetParam() == Protocol::tls ? tls_servers(addresses, tls_name)
                                                 : clear_servers(addresses);
    // The list of clear servers is the same for UDP and TCP, so the protocol under test is set by
    // hand.
    servers[0].protocol = GetParam();
    servers[0].address.port += port_offset;

    // A new context trusts no authority yet. The next call adds the one made for this test, and
    // the system's own are not loaded.
    bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
    SSL_CTX_load_verify_locations(context.get(), authority_.certificate().c_str(), nullptr);
    // OpenSSL's interface does not insist on a valid certificate by default; without this the
    // handshake could succeed for the wrong name.
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    return Resolver({.servers = servers},
                    {.timeout = 30s, .retries = 0, .ip_strategy = IpStrategy::ipv4_and_ipv6},
                    standard_provider({.tls = tls::ClientConfig(std::move(context))}));
  }

  // The server is given a pointer to this. It lives inside the coroutine that block_on runs to its
  // end, and so is gone before the fixture is.
  tls::TestAuthority authority_;
  const ip::Address address_ = dns_testing::own_loopback_address();
};

// The body is a plain function, where co_await and CO_ASSERT cannot stand, so the checks are in a
// coroutine of the fixture.
TEST_P(AgainstUnbound, AnswersEveryKindOfQuestion) {
  runtime_.block_on(answers_every_kind_of_question());
}
INSTANTIATE_TEST_SUITE_P(, AgainstUnbound,
                         testing::Values(Protocol::udp, Protocol::tcp, Protocol::tls,
                                         Protocol::https));

// A suite of its own, because each TEST_P runs for all the values of its suite, and UDP and TCP
// have no certificate to refuse.
class EncryptedAgainstUnbound : public AgainstUnbound {};

TEST_P(EncryptedAgainstUnbound, RefusesACertificateForAnotherName) {
  runtime_.block_on(refuses_a_certificate_for_another_name());
}
INSTANTIATE_TEST_SUITE_P(, EncryptedAgainstUnbound,
                         testing::Values(Protocol::tls, Protocol::https));

}  // namespace
}  // namespace dns_resolver
