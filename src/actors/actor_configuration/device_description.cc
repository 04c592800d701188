/*
 * Sends the facts about this Mac to the device API as a patch of the registration and hands the
 * registration in the answer to ActiveRegistration. A change of the tunnel to connected leads to
 * send(), which other code can also call directly; the answer arrives later in on_answered(). Both
 * share the last answered request and its time, by which send() leaves out a repetition.
 */
#include "actor_configuration/device_description.h"

#include "actor_configuration/device_facts.h"
#include "events/log.h"

namespace actor_configuration {

namespace {

constexpr std::chrono::hours until_told_again{1};

}  // namespace

DeviceDescription::DeviceDescription(const State& state, ApiRequests& api,
                                     ActiveRegistration& active, bus::Inbox& inbox)
    : state_(state), api_(api), active_(active) {
  inbox.handle(this, &DeviceDescription::on_status_changed);
}

Task<> DeviceDescription::on_status_changed(daemon_status::StatusChanged update) {
  const auto* connected = std::get_if<daemon_status::Connected>(&update.status);
  // The flag is replaced before anything is awaited, so a further Connected update that comes
  // while send() is suspended does not count as a new connection.
  bool was_connected = std::exchange(is_connected_, connected != nullptr);
  if (connected && !was_connected) co_await send(connected->edge_connection_source_ip);
}

Task<> DeviceDescription::send(std::optional<ip::Address> source) {
  if (!state_.any_registration()) LOG_WARN("No active registration found for patching device info");
  auto session = state_.get_session_details_for_gf();
  if (!session) co_return;
  // Copied before the first suspension, since the registration may change while the facts are
  // read. on_answered() needs the key that was in force when the request was made.
  auto key = state_.any_registration()->secrets.public_key;
  auto facts = co_await read_device_facts();
  if (source) facts.mac_address = co_await primary_mac_address(*source);
  // If an answer came at 10:00, a reconnection at 10:40 with equal facts sends nothing, while one
  // at 11:00 sends again. A changed session, fact or alternate network is sent at once.
  if (told_ && told_->gf_session_ctx == *session && told_->updates == facts &&
      told_->alternate_network == state_.alternate_network &&
      async::now() < told_at_ + until_told_again)
    co_return;
  api_.spawn(Request{*session, facts, state_.alternate_network},
             [this, key = std::move(key)](auto answered) {
               return on_answered(std::move(answered), key);
             });
}

Task<IpcResponse> DeviceDescription::on_answered(
    Answered<Request> answered, registration::TunnelClientPublicKey key_when_asked) {
  if (!answered.result) co_return IpcStatus::of(answered.result.error());
  // Noted only after an answer, so a failed request does not hold back the next one.
  told_ = answered.request;
  told_at_ = async::now();
  auto updated = active_.updated_by(*std::move(answered.result));
  if (!updated) {
    LOG_ERROR("Failed to convert PatchRegistration response to RegistrationConfig")
        .with("err", updated.error());
    co_return IpcStatus::InvalidApiResponse;
  }
  if (is_outdated(*updated, key_when_asked)) co_return IpcStatus::Success;
  auto status = co_await active_.take_answer(*std::move(updated));
  if (status != IpcStatus::Success)
    LOG_WARN("PatchRegistration update completed with non-success status").with("result", status);
  co_return status;
}

}  // namespace actor_configuration
