#include "connectivity_check/dns_checks.h"

#include <gmock/gmock.h>

#include "async/testing.h"

namespace connectivity_check {
namespace {

using namespace std::chrono_literals;
using Answer = error::Result<std::vector<ip::SocketAddress>>;

const ip::Address found(192, 0, 2, 10);

async::Task<Answer> never_answered() {
  co_await async::sleep_until(async::never);
  co_return {};
}

async::Task<Answer> answered(Answer answer) { co_return answer; }

ASYNC_TEST(CheckDns, AsksEachSecondOfItsTimeButAtMostTenTimes) {
  for (auto [limit, expected] : {std::pair{900ms, 0}, {4500ms, 4}, {30000ms, 10}}) {
    int asked = 0;
    async::Instant start = async::now();
    EXPECT_FALSE(co_await check_dns("host", limit, [&](std::string, std::uint16_t) {
      // Lookup n, counted from 0, must start exactly n seconds after the call.
      EXPECT_EQ(async::now() - start, 1s * asked++);
      return never_answered();
    }));
    EXPECT_EQ(asked, expected);
    // Hanging lookups all end at the shared deadline, so the whole takes the limit and not the
    // last delay plus the limit. Without lookups nothing is waited for.
    EXPECT_EQ(async::now() - start, expected ? limit : 0ms);
  }
}

ASYNC_TEST(CheckDns, TakesTheFirstAddressAndAsksNoMore) {
  int asked = 0;
  auto addresses = co_await check_dns("host", 8s, [&](std::string, std::uint16_t) {
    // The first hangs, the second fails and the third is empty; the fourth, at 3 s, wins while the
    // first still waits.
    switch (asked++) {
      case 0:
        return never_answered();
      case 1:
        return answered(std::unexpected("no such name"));
      case 2:
        return answered({});
      default:
        return answered(std::vector<ip::SocketAddress>{{found, 0}});
    }
  });
  CO_ASSERT(addresses);
  EXPECT_THAT(*addresses, testing::ElementsAre(found));
  // Eight seconds allow eight lookups, the last at 7 s. Sleeping past that shows that the other
  // four were dropped.
  co_await async::sleep(10s);
  EXPECT_EQ(asked, 4);
}

TEST(Canary, MustResolveToTheProxyAlone) {
  auto passes = [](std::vector<std::string_view> texts) {
    std::vector<ip::Address> addresses;
    for (auto text : texts) addresses.push_back(*ip::Address::from_text(text));
    return validate_vayl_svc_canary_response(addresses).has_value();
  };
  // An IPv4 address mapped into IPv6 counts as the proxy's too.
  EXPECT_TRUE(passes({"127.0.2.2", "127.0.2.3", "::ffff:127.0.2.3"}));
  EXPECT_TRUE(passes({"::1"}));
  EXPECT_FALSE(passes({"127.0.2.2", "10.0.0.1"}));
  EXPECT_FALSE(passes({}));
}

}  // namespace
}  // namespace connectivity_check
