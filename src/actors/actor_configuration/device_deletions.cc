/*
 * Asks the service to delete registrations, and repeats each request until it is answered. A
 * deletion is stored, then kept in `pending_` with the time when it is due. `next_due` tells when
 * `send_due` has work, and `on_ended` either removes the entry from the list and the store or sets
 * a later time. `request_all` also takes up what an earlier run of the daemon left in the store.
 */
#include "actor_configuration/device_deletions.h"

#include "actor_configuration/virtual_networks.h"

namespace actor_configuration {

using api_session::SecretsOnlySessionContext;
using identifiers::RegistrationId;
using registration::RegistrationSecrets;
using vayl_storage::RegistrationCacheType;

namespace {

// Each entry has its own Delays, so failures for one registration do not lengthen the pauses of
// another.
constexpr backoff::Exponential between_requests{.min_delay = std::chrono::minutes(15),
                                                .max_delay = std::chrono::hours(24)};

// A device that the service refuses is none of its devices any more. A mere status is no refusal of
// the service, as it may come from any server on the way.
bool has_answered(const std::expected<api_endpoints::Done, api_request::ApiRequestError>& result) {
  using namespace api_request;
  if (result) return true;
  // A 403 without a message counts as silence and is repeated; the same 403 with a message ends
  // the deletion. So does a response whose JSON could not be converted.
  const auto* refusal = std::get_if<ApiError>(&result.error());
  return (refusal && refusal->message) || std::holds_alternative<ForceNoRetry>(result.error()) ||
         std::holds_alternative<JsonResponseConversion>(result.error());
}

}  // namespace

auto DeviceDeletions::request(RegistrationSecrets secrets, async::Duration delay) -> Task<Answer> {
  // Stored before the other steps: if the daemon ends during one of them, its successor still
  // finds the deletion.
  co_await state_.storage.add_deletion(secrets);
  state_.storage.issue_tpm_deletion_from_secrets(secrets);
  co_await VirtualNetworks::forget(secrets.registration_id);
  co_return schedule(find_or_add(secrets), delay);
}

Task<> DeviceDeletions::request_stored(settings::Organization organization, std::string user,
                                       RegistrationCacheType slot) {
  const auto& storage = state_.storage;
  auto secrets = slot == RegistrationCacheType::Active
                     ? co_await storage.get_reg_secrets_for_user(user)
                     : co_await storage.get_reg_secrets_for_org_and_user(organization, user);
  // The active registration may also lie in a slot; the service must keep that one. The answer is
  // dropped, but the request goes on.
  if (secrets && !state_.is_active(secrets->registration_id)) co_await request(*std::move(secrets));
  // Last, so that the secrets are already noted for the deletion when they leave the slot.
  co_await storage.pop_reg_secrets(std::move(organization), std::move(user), slot);
}

auto DeviceDeletions::request_all() -> Task<std::vector<Answer>> {
  for (const auto& secrets : co_await state_.storage.list_deletions()) find_or_add(secrets);
  std::vector<Answer> answers;
  // Makes every entry due at once, also one that is in a long pause or has a request under way.
  for (Pending& pending : pending_) answers.push_back(schedule(pending, {}));
  co_return answers;
}

auto DeviceDeletions::find(const RegistrationId& id) -> Pending* {
  auto found = std::ranges::find(pending_, id, &Pending::id);
  return found == pending_.end() ? nullptr : &*found;
}

// Callers use the reference without waiting in between, because `on_ended` may erase entries
// meanwhile.
auto DeviceDeletions::find_or_add(const RegistrationSecrets& secrets) -> Pending& {
  if (Pending* known = find(secrets.registration_id)) return *known;
  return pending_.emplace_back(secrets.registration_id,
                               Request{SecretsOnlySessionContext::from_secrets(secrets)},
                               backoff::Delays(between_requests));
}

auto DeviceDeletions::schedule(Pending& pending, async::Duration delay) -> Answer {
  auto [reply, answer] = async::oneshot<bool>();
  pending.due = async::after(delay);
  pending.reply = std::move(reply);
  return std::move(answer);
}

// Returns `never` when nothing is pending or all requests are under way.
async::Instant DeviceDeletions::next_due() const {
  async::Instant next = async::never;
  for (const Pending& pending : pending_) next = std::min(next, pending.due);
  return next;
}

void DeviceDeletions::send_due() {
  for (Pending& pending : pending_) {
    if (pending.due > async::now()) continue;
    // Marks the entry as under way, so that the next call does not send it again.
    pending.due = async::never;
    // The reply goes with this attempt, so whoever waits hears of its result and not of the
    // repeats.
    api_.spawn(pending.request, [this, reply = std::exchange(pending.reply, std::nullopt)](
                                    auto answered, Responder) mutable {
      return on_ended(std::move(answered), std::move(reply));
    });
  }
}

Task<> DeviceDeletions::on_ended(Answered<Request> answered, Reply reply) {
  const auto id = answered.request->context.reg_id();
  const bool is_over = has_answered(answered.result);
  if (is_over) {
    std::erase_if(pending_, [&](const Pending& pending) { return pending.id == id; });
    co_await state_.storage.remove_deletion(id);
  } else if (Pending* pending = find(id); pending && pending->due == async::never) {
    // Only if still marked as under way. An entry that was scheduled anew in the meantime keeps
    // its earlier time, and is not put off by this failure.
    pending->due = async::after(pending->pauses.next().value());
  }
  // Sent after the store is updated; false means that the request will be repeated.
  if (reply) reply->send(is_over);
}

}  // namespace actor_configuration
