/*
 * Checks when the token cache asks the API and what it returns meanwhile. A fake API on the bus
 * issues the token that a test has set, fails, or stays silent, and counts the requests in each
 * case. The tests sleep for hours to move tokens towards their refresh and expiry, and compare the
 * returned tokens, the count and the time taken.
 */
#include "proxying_dns/access_jwt_cache.h"

#include "api_client/testing.h"
#include "async/testing.h"
#include "text/base64.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;

std::string token_for(std::chrono::seconds lifetime) {
  auto expiry = async::wall_now().time_since_epoch() / 1s + lifetime.count();
  std::string claims = "{\"exp\":" + std::to_string(expiry) + "}";
  return "e30." +
         text::to_base64(std::vector<std::uint8_t>(claims.begin(), claims.end()),
                         text::Base64::url) +
         ".c2ln";
}

registration::Registration of_an_organization() {
  registration::Registration made;
  made.config.registration_id = made.secrets.registration_id = identifiers::GuildRegistrationId();
  return made;
}

struct Tokens {
  Tokens() {
    bus.fake([this](api_client::ApiActorCommand command) {
      ++requests;
      api_client::FakeApi::Call call{std::move(command)};
      if (is_silent) return unanswered.push_back(std::move(call));
      if (!issued) return call.fail(api_request::Timeout());
      call.answer("{\"token\":\"" + *issued + "\"}");
    });
    bus.start();
  }

  std::optional<std::string> issued;  // none: the API fails
  bool is_silent = false;
  // Holds the calls so that they stay open and the request runs into its timeout.
  std::vector<api_client::FakeApi::Call> unanswered;
  int requests = 0;
  bus::TestBus bus;
  registration::Registration registration = of_an_organization();
  AccessJwtCache cache{registration};
};

ASYNC_TEST(AccessToken, IsKeptUntilItsTimeAndNeverPastItsExpiry) {
  using Row = std::pair<std::optional<std::chrono::hours>, std::chrono::hours>;
  // Lifetime and the time until the refresh. The 13-hour row lies exactly on the limit where the
  // default takes over, the 6-hour row is capped by its own expiry, and the last has no claim to
  // read.
  for (auto [lifetime, kept] : {Row{30h, 18h}, {13h, 12h}, {6h, 6h}, {std::nullopt, 12h}}) {
    Tokens tokens;
    tokens.issued = lifetime ? token_for(*lifetime) : "opaque";
    EXPECT_EQ(co_await tokens.cache.get_jwt(), tokens.issued);
    // Expiries are cut to whole seconds, so a refresh can fall due up to a second early; two
    // seconds leave room for that.
    co_await async::sleep(kept - 2s);
    EXPECT_EQ(co_await tokens.cache.get_jwt(), tokens.issued);
    EXPECT_EQ(tokens.requests, 1);
    co_await async::sleep(2s);
    tokens.issued = "next";
    EXPECT_EQ(co_await tokens.cache.get_jwt(), "next");
  }
}

ASYNC_TEST(AccessToken, BridgesAFailingApiUntilItExpiresOrIsRefused) {
  for (bool refused : {false, true}) {
    Tokens tokens;
    tokens.issued = token_for(30h);
    auto first = co_await tokens.cache.get_jwt();
    tokens.issued.reset();
    co_await async::sleep(29h);
    // The refresh was due after 18 hours, so the first of these queries asks and fails. The other
    // two fall within the pause and get the old token without a request.
    for (int query = 0; query < 3; ++query) EXPECT_EQ(co_await tokens.cache.get_jwt(), first);
    EXPECT_EQ(tokens.requests, 2);
    co_await async::sleep(10s);
    EXPECT_EQ(co_await tokens.cache.get_jwt(), first);
    EXPECT_EQ(tokens.requests, 3);
    if (refused) tokens.cache.invalidate_jwt();
    // Now 30 hours and 10 seconds have passed and the token has expired. In the refused case it is
    // still valid by its claim, but the slot is empty.
    if (!refused) co_await async::sleep(1h);
    EXPECT_EQ(co_await tokens.cache.get_jwt(), std::nullopt);
  }
}

ASYNC_TEST(AccessToken, HasOneQueryWaitWhileTheApiIsSilent) {
  Tokens tokens;
  tokens.issued = token_for(30h);
  auto first = co_await tokens.cache.get_jwt();
  co_await async::sleep(29h);
  tokens.is_silent = true;
  const async::Instant began = async::now();
  auto waiting = async::spawn("query", tokens.cache.get_jwt());
  // Lets the spawned query send its request and set the pause. The next query then returns at once
  // with the old token, while the first gets it when its request times out at 5 seconds.
  co_await async::sleep(1s);
  EXPECT_EQ(co_await tokens.cache.get_jwt(), first);
  EXPECT_EQ(async::now() - began, 1s);
  EXPECT_EQ((co_await waiting.wait()).value(), first);
  EXPECT_EQ(async::now() - began, 5s);
}

ASYNC_TEST(AccessToken, IsReplacedWhenRefusedButNotAgainAndAgain) {
  Tokens tokens;
  tokens.issued = token_for(30h);
  // In the first round the first refusal is accepted and the second query fetches again; later
  // refusals come within ten seconds and are ignored, which makes 2 requests. An hour later the
  // token is still cached, and one more accepted refusal makes 3.
  for (int requests : {2, 3}) {
    for (int query = 0; query < 10; ++query) {
      EXPECT_EQ(co_await tokens.cache.get_jwt(), tokens.issued);
      tokens.cache.invalidate_jwt();
    }
    EXPECT_EQ(tokens.requests, requests);
    co_await async::sleep(1h);
  }
}

ASYNC_TEST(AccessToken, GoesWithItsRegistration) {
  Tokens tokens;
  tokens.issued = token_for(30h);
  EXPECT_EQ(co_await tokens.cache.get_jwt(), tokens.issued);
  // Releases the registration's hold on the slot. The cache still has its session, so it is the
  // lost slot that makes the next query return nothing without a request.
  tokens.registration = {};
  EXPECT_EQ(co_await tokens.cache.get_jwt(), std::nullopt);
  tokens.cache.invalidate_jwt();
  EXPECT_EQ(tokens.requests, 1);
}

}  // namespace
}  // namespace proxying_dns
