/*
 * Keeps requests whose failure may pass, so that they can be sent again later. They lie in queues,
 * one for each pair of owner and request name, ordered by expiry. persist_request() puts a failed
 * request in, and batch_request() merges a kept one into a request about to be sent or kept.
 * extract_probes() takes one out of each queue, and extract_kind_of() the rest of a queue once its
 * probe has been answered. retain() sets which registrations count as valid, and persist_request()
 * refuses requests of others.
 */
#include "actor_api/persistence.h"

#include <algorithm>

#include "actor_api/statistics.h"
#include "api_dex/dex_test_requests.h"
#include "async/time.h"
#include "events/log.h"
#include "events/span.h"

namespace actor_api {
namespace {

using api_endpoints::ApiRequest;
using identifiers::RegistrationId;

constexpr std::size_t max_requests_per_key = 20;
// Upper bound for each policy: an expiry of 48 hours becomes 24, one of 1 hour stays, and none at
// all means 24.
constexpr std::chrono::nanoseconds longest_life = std::chrono::hours(24);

// A request that needs no authentication belongs to no registration, even if its session has one,
// and so outlives the registration in its queue.
std::optional<RegistrationId> namespace_of(const ApiRequest& request) {
  return request.traits().auth_method ? request.session_ctx().reg_id() : std::nullopt;
}

std::string namespace_text(const std::optional<RegistrationId>& owner) {
  return owner ? "Registration(" + owner->to_text() + ")" : "Unauthenticated";
}

std::optional<timing::DateTime> for_log(const std::optional<timing::WallTime>& time) {
  return time;
}

// Both tests count. A timeout that is Permanent is not kept, nor is a Transient failure of a kind
// not listed here.
bool is_passing(const api_request::BackoffError& failure) {
  using namespace api_request;
  const auto& error = failure.error();
  return std::holds_alternative<Transient>(failure) &&
         (std::holds_alternative<RateLimited>(error) || std::holds_alternative<ApiError>(error) ||
          std::holds_alternative<HttpClientError>(error) || std::holds_alternative<Timeout>(error));
}

}  // namespace

void PersistenceManager::Queue::drop_expired() {
  // Relies on the order by expiry: everything up to the present moment is at the front, including
  // what expires right now.
  by_expiry.erase(by_expiry.begin(), by_expiry.upper_bound(async::wall_now()));
}

auto PersistenceManager::queue_of(const ApiRequest& request) -> Queue& {
  const Namespace owner = namespace_of(request);
  for (Queue& queue : queues_) {
    if (queue.owner != owner || queue.request_name != request.name()) continue;
    // Done on each access, so that callers count and merge only requests that are still alive.
    queue.drop_expired();
    return queue;
  }
  return queues_.emplace_back(owner, request.name());
}

// Returns the request if it was not kept, so that the caller can answer it; an empty result means
// that the queue owns it now.
std::optional<Pending> PersistenceManager::persist_request(
    Pending pending, const api_request::BackoffError& failure) {
  const auto policy = pending.request.config().persistence;
  if (!policy) return pending;
  const bool should_persist = is_passing(failure);
  LOG_DEBUG("Attempting to persist request")
      .with("name", pending.request.name())
      .with("request_id", pending.id)
      .with("session_ctx", pending.request.session_ctx())
      .with("expiration_time", for_log(pending.expiration_time))
      .with("should_persist", should_persist);
  if (!should_persist) return pending;

  // Set only the first time. A request that fails again after a replay keeps its old expiry, so
  // replays cannot prolong its life.
  if (!pending.expiration_time) {
    pending.expiration_time =
        async::wall_now() + std::min(policy->expiry.value_or(longest_life), longest_life);
  }
  // Check this before batch_request(), which merges a kept request into this one: a refusal would
  // lose both.
  auto allowed = may_keep(pending);
  count_persisted(pending.request, allowed.has_value());
  if (!allowed) {
    LOG_WARN("Failed to persist request")
        .with("err", allowed.error())
        .with("request_id", pending.id);
    return pending;
  }
  // Another request of this kind may have been kept while this one was on its way.
  batch_request(pending);
  if (const auto results = pending.request.as<api_dex::UploadDexTestResultsRequest>())
    pending.request = results->for_keeping();

  auto& kept = queue_of(pending.request).by_expiry;
  // The first entry is the one that would expire soonest. One request is added at a time, so the
  // size cannot jump past the limit: the 21st takes the place of one of the 20.
  if (kept.size() == max_requests_per_key) {
    LOG_WARN("Evicting persisted request to make room for new request.")
        .with("request_id", kept.begin()->second.id);
    kept.erase(kept.begin());
  }
  // Copied out first, because the request is moved away in the call that also needs its expiry.
  const timing::WallTime expiry = *pending.expiration_time;
  // Cleared so that it comes out as an ordinary request with extract_kind_of(). Only
  // extract_probes() sets the mark again.
  pending.is_probe = false;
  kept.emplace(expiry, std::move(pending));
  return std::nullopt;
}

std::expected<void, std::string> PersistenceManager::may_keep(const Pending& pending) const {
  // The expiration time must be set by now; persist_request() sees to that.
  if (async::wall_now() > *pending.expiration_time) {
    return std::unexpected("Request will not be persisted as it has expired: " +
                           timing::DateTime(*pending.expiration_time).to_text());
  }
  const Namespace owner = namespace_of(pending.request);
  if (owner && !valid_registration_ids_.contains(*owner)) {
    return std::unexpected("Registration (" + owner->to_text() +
                           ") is no longer valid. Request will not be persisted.");
  }
  return {};
}

void PersistenceManager::batch_request(Pending& pending) {
  const auto& policy = pending.request.config().persistence;
  if (!policy || !policy->batch) return;
  const std::string_view name = pending.request.name();
  SPAN_DEBUG(span, "batch_request")
      .with("name", name)
      .with("reg_id", pending.request.session_ctx().reg_id());
  auto& kept = queue_of(pending.request).by_expiry;
  // Merges one pair at most. With none kept there is nothing to do, and with several they all stay
  // as they are.
  if (kept.size() != 1) return;

  const auto& [expiry, older] = *kept.begin();
  auto merged = older.request.batch_with(pending.request);
  count_batched(pending.request, merged.has_value());
  // The older request stays in its queue, and the new one goes on alone.
  if (!merged) {
    LOG_WARN("Failed to batch request").with("name", name);
    return;
  }
  LOG_DEBUG("Successfully batched request").with("name", name);
  pending.request = std::move(*merged);
  // The merged request lives no longer than its shorter-lived part. If the older expires at 10:00,
  // a new one without a time gets 10:00, and one with 9:00 keeps 9:00.
  pending.expiration_time = std::min(expiry, pending.expiration_time.value_or(expiry));
  LOG_DEBUG("Batched request with existing request")
      .with("existing_request_id", older.id)
      .with("request_id", pending.id)
      .with("expiration_time", for_log(pending.expiration_time));
  // Comes last, since expiry and older refer to the entry that is removed here.
  kept.clear();
}

std::vector<Pending> PersistenceManager::extract_probes(
    const std::optional<RegistrationId>& registration) {
  std::vector<Pending> extracted;
  auto extract = [&](const Namespace& owner) {
    const std::size_t before = extracted.size();
    for (Queue& queue : queues_) {
      auto& kept = queue.by_expiry;
      if (queue.owner != owner) continue;
      queue.drop_expired();
      if (kept.empty()) continue;
      // The choice moves on with each replay, so one request that keeps failing does not hold up
      // the others for good. With 3 kept, a count of 4 picks position 1, and the next replay
      // position 2.
      const auto probe = std::next(kept.begin(), queue.probes++ % kept.size());
      extracted.push_back(std::move(probe->second));
      extracted.back().is_probe = true;
      kept.erase(probe);
    }
    LOG_DEBUG("Extracted {} persisted requests.", extracted.size() - before)
        .with("namespace", namespace_text(owner));
  };
  extract(std::nullopt);
  // Without this test, a missing registration would take a second probe from the unauthenticated
  // queues.
  if (registration) extract(registration);
  return extracted;
}

std::vector<Pending> PersistenceManager::extract_kind_of(const ApiRequest& probe) {
  std::vector<Pending> extracted;
  // The queue is emptied before the requests are handed out, so that batch_request() does not meet
  // them there when they are spawned.
  for (auto& [expiry, pending] : std::exchange(queue_of(probe).by_expiry, {}))
    extracted.push_back(std::move(pending));
  return extracted;
}

void PersistenceManager::retain(RegistrationIds valid) {
  // Stored as well as used below: may_keep() checks requests that fail later against the same set.
  valid_registration_ids_ = std::move(valid);
  std::vector<std::string> names;
  for (const auto& id : valid_registration_ids_) names.push_back(namespace_text(id));
  names.push_back(namespace_text(std::nullopt));
  LOG_DEBUG("Retaining namespaces").with("namespaces_to_retain", names);
  queues_.remove_if([&](const Queue& queue) {
    // Queues without an owner stay, whichever registrations are valid.
    return queue.owner && !valid_registration_ids_.contains(*queue.owner);
  });
}

}  // namespace actor_api
