/*
 * Answers each query for a token from the registration's cache slot while the token there is
 * fresh, and otherwise asks the API. The time of the next permitted request is shared between
 * queries: while it lies ahead, they get the old token if it has not expired, or none. A success
 * stores the token with its refresh time and lifts the pause; a failure starts a new one. A
 * refusal by the resolver empties the slot and lifts the pause as well.
 */
#include "proxying_dns/access_jwt_cache.h"

#include <algorithm>

#include "api_client/api_client.h"
#include "api_endpoints/credentials.h"
#include "error/try.h"
#include "events/log.h"
#include "registration/jwt_parts.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using registration::CachedJwt;
using timing::DateTime;
using Moment = std::chrono::sys_seconds;

constexpr auto request_timeout = 5s;
constexpr auto pause_after_failure = 10s;
constexpr auto pause_between_refusals = 10s;
constexpr auto assumed_lifetime = 24h;
constexpr auto refresh_ahead = 12h;
constexpr auto shortest_use = 1h;
// Bounds for a usable `exp`. One near the lowest 64-bit number would overflow when refresh_ahead
// is subtracted from it.
constexpr Moment earliest_expiry(-377'705'116'800s), latest_expiry(253'402'300'799s);

Moment now() { return std::chrono::floor<std::chrono::seconds>(async::wall_now()); }

std::expected<Moment, std::string> expiry_claim(std::string_view token) {
  auto parts = TRY(registration::JwtParts::of(token));
  const json::Value* exp = parts.claims.find("exp");
  if (!exp || !exp->as_i64()) return std::unexpected("no integer `exp`");
  return Moment(std::chrono::seconds(*exp->as_i64()));
}

bool is_plausible(Moment expiry) { return earliest_expiry <= expiry && expiry <= latest_expiry; }

// A token whose expiry cannot be read, or is out of bounds, does not count as expired and can
// still serve as a last resort.
bool has_expired(std::string_view token) {
  auto expiry = expiry_claim(token);
  return expiry && is_plausible(*expiry) && *expiry <= now();
}

std::optional<Moment> get_exp_from_token(std::string_view token) {
  auto expiry = expiry_claim(token);
  if (!expiry) {
    LOG_WARN("Failed to parse expiration timestamp from JWT").with("error", expiry.error());
    return std::nullopt;
  }
  if (is_plausible(*expiry)) return *expiry;
  LOG_ERROR("JWT contains exp timestamp which is invalid.")
      .with("exp", expiry->time_since_epoch().count());
  return std::nullopt;
}

DateTime refresh_time_of(std::string_view token) {
  std::optional<Moment> claimed = get_exp_from_token(token);
  // A claim that leaves an hour or less before its refresh is replaced by the assumed 24 hours.
  // With 30 hours to live a token is refreshed after 18; with 13 hours the claim would leave just
  // one, so the default gives 12.
  bool used_default_exp = !claimed || *claimed - refresh_ahead <= now() + shortest_use;
  Moment expiry = used_default_exp ? now() + assumed_lifetime : *claimed;
  // The default must not outlast the claim: a token with 6 hours to live is refreshed after 6, not
  // 12. Without a claim the maximum leaves the choice to the default.
  DateTime refresh_time(std::min<Moment>(expiry - refresh_ahead, claimed.value_or(Moment::max())));
  LOG_DEBUG("DoH token expiration time")
      .with("time", DateTime(expiry))
      .with("refresh_time", refresh_time)
      .with("used_default_exp", used_default_exp);
  return refresh_time;
}

async::Task<std::optional<std::string>> get_cached_jwt(
    std::weak_ptr<registration::JwtCache> of_registration,
    std::optional<api_session::GuildSessionContext> session,
    std::shared_ptr<std::atomic<async::Instant>> next_request) {
  if (!session) co_return std::nullopt;
  auto slot = of_registration.lock();
  if (!slot) {
    LOG_WARN("Unable to retrieve DoH JWT. Has the current registration been deleted?");
    co_return std::nullopt;
  }
  std::optional<CachedJwt> kept = slot->get();
  if (kept && kept->refresh_time > DateTime(async::wall_now()))
    co_return std::string(kept->token.reveal());
  // Looks at the clock on each call, so a token that expires during the request is not handed out
  // after it.
  auto last_resort = [&]() -> std::optional<std::string> {
    if (!kept || has_expired(kept->token.reveal())) return std::nullopt;
    return std::string(kept->token.reveal());
  };
  const async::Instant earliest = next_request->load();
  if (async::now() < earliest) co_return last_resort();
  // One query waits for the answer. The others do not if they have a token, or if the last request
  // has failed.
  if (last_resort() || earliest != async::Instant())
    next_request->store(async::after(pause_after_failure));

  // A later query asks again, so this request need not be repeated.
  auto response = co_await api_client::spawn_and_wait(
      api_endpoints::GetAccessTokenRequest{api_request::NoRetry(), *session}, request_timeout);
  if (response.result) {
    const secret::Text& token = response.result->token;
    slot->set(CachedJwt{token, refresh_time_of(token.reveal())});
    next_request->store({});
    co_return std::string(token.reveal());
  }

  // Counts from the failure: a request begun at 0 seconds that times out at 5 allows the next at
  // 15.
  next_request->store(async::after(pause_after_failure));
  const api_request::ApiRequestError& error = response.result.error();
  if (std::holds_alternative<api_request::Skipped>(error)) {
    LOG_INFO("Deferring Access JWT fetch for DoH connection").with("error", error);
  } else {
    LOG_ERROR("Error getting Access JWT for DoH connection").with("error", error);
  }
  co_return last_resort();
}

}  // namespace

AccessJwtCache::AccessJwtCache(const registration::Registration& registration)
    : slot_(registration.jwt_cache) {
  if (auto session = api_session::GuildSessionContext::try_from(
          api_session::MaybeSessionContext::from(registration)))
    session_ = std::move(*session);
}

// The task gets copies of the slot reference and session and a share of next_request_, so it does
// not refer to this object.
async::Task<std::optional<std::string>> AccessJwtCache::get_jwt() {
  return get_cached_jwt(slot_, session_, next_request_);
}

void AccessJwtCache::invalidate_jwt() {
  if (async::now() < next_refusal_.load()) return;
  next_refusal_ = async::after(pause_between_refusals);
  // Emptying the slot also keeps the refused token from being served as a last resort.
  if (auto slot = slot_.lock()) slot->set(std::nullopt);
  next_request_->store({});
}

}  // namespace proxying_dns
