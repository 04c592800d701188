// What lifts the policy for a while: an administrator's code, a pause, access to the local network.

#include <map>

#include "actor_ipc/attempt_limiter.h"
#include "actor_ipc/dispatcher.h"
#include "actor_ipc/topics.h"
#include "async/continuous_time.h"
#include "async/locks.h"
#include "error/try.h"
#include "network_info/messages.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_ipc {
namespace {

using settings::LanAllowType;
// By the ids of the users, so that nobody's wrong codes keep the others out.
using SharedLimiters = std::shared_ptr<async::Mutex<std::map<std::uint32_t, AttemptLimiter>>>;

// Whole seconds, rounded down: 1.9 seconds left give 1. No end and an end that has passed both
// give 0; without the comparison, a negative difference would turn into a huge unsigned number.
std::uint64_t seconds_until(std::optional<async::ContinuousInstant> end) {
  auto now = async::continuous_now();
  return end && *end > now ? static_cast<std::uint64_t>((*end - now) / std::chrono::seconds(1)) : 0;
}

// ---- The administrator's code ----

Outcome<registration::OverrideCodes> override_codes(const Call& call) {
  if (!call.registration) return std::unexpected(call.why_unregistered());
  if (!call.registration->secrets.override_codes) return std::unexpected(IpcStatus::NotAuthorized);
  return *call.registration->secrets.override_codes;
}

Outcome<std::string> generate_override_code(request::GetOverrideCode request, const Call& call) {
  auto codes = TRY(override_codes(call));
  std::uint32_t longest = codes.disable_for_time.seconds;
  // Compared in hours before multiplying, so that the product cannot exceed the longest time. If
  // that is 5400 seconds, the division gives 1: one hour is passed on as 3600 seconds, and two
  // hours are refused.
  auto code =
      request.value <= longest / 3600 ? codes.generate_code(request.value * 3600) : std::nullopt;
  if (!code) return std::unexpected(vayl_ipc::LongestOverride{longest});
  return *code;
}

// Answers the hours that the code grants.
Task<Outcome<std::uint64_t>> enter_override_code(request::OverrideCode request, Call call,
                                                 SharedLimiters attempts) {
  using vayl_ipc::AdminOverrideFailure;
  auto codes = CO_TRY(override_codes(call));
  // Held until the coroutine ends, so codes are tried one at a time. Otherwise several guesses
  // sent at once could all pass the check of the waiting time before the first wrong one is
  // counted. The lock also guards the map into which `limiter` points.
  auto limiters = co_await attempts->lock();
  // Creates a fresh limiter for a user who has not tried a code before.
  AttemptLimiter* const limiter = &(*limiters)[call.client.user_id];
  auto seconds_to_wait = [&] {
    return static_cast<std::uint64_t>(limiter->time_to_wait().count());
  };
  // While the user has to wait, the code is not even verified: a right one is refused as well, and
  // a wrong one is not counted.
  if (auto seconds = seconds_to_wait(); seconds > 0)
    co_return std::unexpected(AdminOverrideFailure{vayl_ipc::TooManyAttempts{seconds}});

  auto hours = codes.disable_for_time.verify(request.value.value);
  if (!hours) {
    limiter->on_wrong();
    // Asked anew after on_wrong(), so the answer has the wait that now applies and not the zero
    // from above.
    co_return std::unexpected(AdminOverrideFailure{vayl_ipc::InvalidCode{seconds_to_wait()}});
  }
  // The code was right even if the override then cannot be set, so that failure does not count as
  // a wrong attempt.
  limiter->on_right();
  CO_TRY(co_await outcome_when_made(
      call.manager().set_admin_override_for(std::chrono::hours(*hours))));
  co_return *hours;
}

// ---- The local network ----

Task<Outcome<LanAllowType>> validate_lan_access_is_allowed(settings::SharedConfiguration settings) {
  // Refers into the configuration, which the parameter keeps alive while the network is looked up
  // below.
  const auto& minutes = settings->lan_allow_settings.minutes;
  if (!minutes) co_return std::unexpected(IpcStatus::NotAuthorized);
  if (settings->split_config.mode == settings::SplitConfig::Include)
    co_return std::unexpected(IpcStatus::SplitTunnelModeMismatch);
  // Access that is still running cannot be prolonged by asking again.
  if (!settings->lan_access_time.expired())
    co_return std::unexpected(IpcStatus::LocalNetworkAccessAlreadyActive);

  auto network = co_await ask_actor(network_info::GetLocalAreaNetwork{});
  // There are two layers: whether the question could be asked, and what the answer was. Past this
  // line, a `network` that has a value holds an error inside, which is why the next statement may
  // read it.
  if (network && *network) co_return minutes->get();
  bool is_public = network && network->error().kind ==
                                  network_info::LocalAreaNetworkReason::LanAddressNotPrivate;
  co_return std::unexpected(is_public ? IpcStatus::LocalNetworkRangeNotSupported
                                      : IpcStatus::FailedToDetermineLocalNetwork);
}

Task<Outcome<>> modify_local_network_access(request::ModifyLocalNetworkAccess request, Call call) {
  // Whatever is not a request to allow keeps this value and ends the access, without any of the
  // checks.
  auto access = LanAllowType::not_allowed();
  if (request.value == vayl_ipc::LocalNetworkAccessRequest::Allow)
    access = CO_TRY(co_await validate_lan_access_is_allowed(call.settings));
  co_return co_await outcome_when_made(call.manager().allow_lan_access(access));
}

}  // namespace

void add_override_requests(Dispatcher& dispatcher) {
  using namespace request;
  dispatcher.on<GetOverrideCode>(generate_override_code);
  dispatcher.on<OverrideCode>(
      [attempts = std::make_shared<SharedLimiters::element_type>()](auto request, Call call) {
        return enter_override_code(request, std::move(call), attempts);
      });
  dispatcher.on<GetOverrideEnd>([](auto, const Call& call) {
    return seconds_until(call.manager().admin_override_until().value());
  });

  dispatcher.on<GetPauseEnd>(
      [](auto, const Call& call) { return settings::pause_end_secs(*call.settings); });

  dispatcher.on<ModifyLocalNetworkAccess>(modify_local_network_access);
  dispatcher.on<GetSecondsUntilLocalNetworkAccessEnd>([](auto, const Call& call) {
    const auto& end = call.settings->lan_access_time;
    // Access without an end has no instant to count down to, so it is answered with the largest
    // number, which keeps it apart from the 0 of access that is over.
    return end.is_indefinite() ? UINT64_MAX : seconds_until(end.instant());
  });
}

}  // namespace actor_ipc
