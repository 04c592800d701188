/*
 * Runs connection attempts side by side with portal detections until one succeeds, a failure makes
 * another try pointless, or the time is up. RetryLoop::run() makes one pass after another:
 * connect_and_detect() returns the attempt's outcome and leaves the detection's verdict in
 * verdict_, should_try_again() judges both, advance_stage() prepares the stage for the next
 * attempt, and pause() waits. The detection itself changes the firewall through lock_ and starts
 * the reminders, so both can happen while the attempt is still running.
 */
#include "captive_retry/captive_retry.h"

#include "async/select.h"
#include "backoff/backoff.h"
#include "bus/send.h"
#include "captive_retry/portal_reminder.h"
#include "connection_config/connection_platform.h"
#include "daemon_status/messages.h"
#include "events/log.h"
#include "events/repetition.h"
#include "network_info/same_network.h"
#include "vayl_ipc/broadcast.h"

namespace captive_retry {
namespace {

using connect_attempt::AttemptFacts;
using connect_attempt::AttemptFailure;
using firewall::CaptiveLock;
using AttemptOutcome = std::expected<void, AttemptFailure>;

constexpr auto connect_attempt_delay = std::chrono::seconds(2);
// The pauses are 2 s, 3 s, 4.5 s and so on; the tenth would be 77 s and is held at a minute.
constexpr backoff::Exponential delays_after_timeouts{
    .min_delay = connect_attempt_delay, .factor = 1.5, .max_delay = std::chrono::minutes(1)};
constexpr const char* portal_log = "captive_portal";

// A verdict has three states: an error if the detection could not tell, an empty optional for no
// portal, and a detection for a portal. Only the second counts here; an error rules out nothing.
bool rules_out_portal(const captive_portal::Verdict& verdict) { return verdict && !*verdict; }

async::Task<> tell_clients_of_timeout() {
  co_await bus::send(
      vayl_ipc::BroadcastTransientUpdate{vayl_ipc::update::ConnectionAttemptTimedOut{}});
}

// Does not wait for room on the bus: a message that finds it full is logged and lost. The next
// pass that sees a portal sends another.
void notify_captive_portal_detected() {
  if (bus::try_send(daemon_status::CaptivePortalDetected{}) == async::TrySend::full)
    LOG_WARN("Failed to send CaptivePortalDetected command").with("error", "the bus is full");
}

// The loop lives in the frame of retry_captive_portal_forever(), so dropping that task destroys
// it, and the lock and the reminder with it.
class RetryLoop {
 public:
  RetryLoop(connection_config::SharedConnectionConfig config,
            connect_attempt::ConnectAttempt& attempt, RetryParameters parameters, Detect detect)
      : config_(std::move(config)),
        attempt_(attempt),
        detect_(std::move(detect)),
        context_(parameters.context),
        lock_(std::move(parameters.captive_lock)) {}

  // Whether an attempt has succeeded.
  async::Task<bool> run();

 private:
  async::Task<AttemptOutcome> connect_and_detect();
  async::Task<> detect();
  bool has_left(const network_info::NetworkInfo& network) const;
  async::Task<> open_for_login();
  void advance_stage();
  async::Task<bool> should_try_again(AttemptFailure failure);
  // Ends early once the Mac has left the network in which the attempt began.
  async::Task<> pause(network_info::NetworkInfo network);

  const connection_config::SharedConnectionConfig config_;
  connect_attempt::ConnectAttempt& attempt_;
  const Detect detect_;
  const connect_attempt::ConnectionAttemptContext context_;

  connect_attempt::ConnectAttemptStage stage_;
  std::optional<captive_portal::Verdict> verdict_;  // of this pass, once it is there
  std::optional<CaptiveLock> lock_;
  backoff::Delays delays_{delays_after_timeouts};
  // Members are destroyed in reverse order, so the reminder goes before lock_ closes the firewall.
  PortalReminder reminder_;
  events::Repetition passes_{"Connecting on this network"};
};

async::Task<bool> RetryLoop::run() {
  auto scope = passes_.enter();
  while (true) {
    // This is read before the attempt, so that pause() also notices a change of network that came
    // while the attempt was running.
    const network_info::NetworkInfo network = config_->network_info.value();
    context_.set(&AttemptFacts::captive_portal_ssid, network.ssid());
    // A lock from the caller or from an earlier portal pass is kept. A new one is needed on the
    // first pass without either, after a verdict of no portal, and after a failed opening for
    // login.
    if (!lock_) lock_ = co_await CaptiveLock::allow_captive_detection(config_->firewall);

    AttemptOutcome outcome = co_await connect_and_detect();
    bool again = false;
    if (outcome) {
      passes_.begin_anew();
    } else {
      // This comes before advance_stage(), so the log shows the stage with which the failed
      // attempt was made.
      again = co_await should_try_again(outcome.error());
      passes_.on_failure(to_debug(verdict_.value()));
    }
    // Runs after a success too. The verdict may be absent then, because the detection is not
    // awaited.
    advance_stage();
    if (!again) co_return outcome.has_value();
    context_.set(&AttemptFacts::is_pausing, true);
    co_await pause(network);
    context_.set(&AttemptFacts::is_pausing, false);
  }
}

// After a portal the pause is a fixed 2 s, since the user may log in at any moment. Otherwise it
// is the next of the growing delays, cut short by another network, and either a portal or such a
// change starts the delays again at 2 s.
async::Task<> RetryLoop::pause(network_info::NetworkInfo network) {
  if (is_portal(verdict_.value())) {
    delays_ = backoff::Delays(delays_after_timeouts);
    co_return co_await async::sleep(connect_attempt_delay);
  }
  auto changes = config_->network_info;
  auto moved = co_await async::timeout(
      *delays_.next(), changes.wait_for([&network](const network_info::NetworkInfo& now) {
        // Details of a network may change while it stays the same one; that does not end the
        // pause.
        return now != network && !is_same_network(now, network);
      }));
  if (moved) delays_ = backoff::Delays(delays_after_timeouts);
}

// After a failure there is a verdict.
async::Task<AttemptOutcome> RetryLoop::connect_and_detect() {
  // Without this, a success before the detection's end would leave the last pass's verdict for
  // advance_stage() to count again.
  verdict_.reset();
  async::PinnedTask attempt(attempt_.run(stage_));
  async::PinnedTask detection(detect());
  auto outcome = co_await async::select(
      async::on(attempt, [](AttemptOutcome first) { return std::optional(std::move(first)); }),
      async::on(detection, [] { return std::optional<AttemptOutcome>(); }));
  // An empty optional means that the detection was first; the attempt then decides the outcome.
  if (!outcome) co_return co_await attempt;
  // should_try_again() needs the verdict. After a success this wait is skipped, and the unfinished
  // detection is dropped on return.
  if (!*outcome) co_await detection;
  co_return std::move(*outcome);
}

// A portal that the Mac has left during the detection does not open the firewall any more: the next
// network may have none. The sighting is noted before the networks are compared. Whoever follows
// the network does both the other way round, so that a change between the two escapes neither.
async::Task<> RetryLoop::detect() {
  captive_portal::Verdict verdict;
  for (bool is_over = false; !is_over;) {
    const network_info::NetworkInfo network = config_->network_info.value();
    verdict = co_await detect_(config_->platform->captive_portal_config(network));
    // The first sighting stays, with its time, when later passes see a portal again.
    if (is_portal(verdict) && !context_.facts().captive_portal)
      context_.set(&AttemptFacts::captive_portal, {{network, async::now()}});
    is_over = !is_portal(verdict) || !has_left(network);
    // The sighting belongs to a network that is gone, so it is withdrawn and the detection starts
    // again in the present one.
    if (!is_over) context_.set(&AttemptFacts::captive_portal, std::nullopt);
  }
  if (is_portal(verdict)) {
    // In this order, or the user would be sent to a page that the firewall keeps out of reach.
    co_await open_for_login();
    reminder_.announce((*verdict)->trigger_url);
  } else if (rules_out_portal(verdict)) {
    // Giving up the lock closes the firewall at once, even if the attempt is still running. After
    // an error the lock stays, as a portal is still possible.
    lock_.reset();
  }
  // This is set last: once a verdict is there, the firewall and the reminder already agree with
  // it.
  verdict_ = std::move(verdict);
}

bool RetryLoop::has_left(const network_info::NetworkInfo& network) const {
  network_info::NetworkInfo now = config_->network_info.value();
  return now != network && !is_same_network(now, network);
}

async::Task<> RetryLoop::open_for_login() {
  if (!lock_) {
    LOG_DEBUG_TO(portal_log,
                 "Detected portal but not changing the firewall due to missing detection lock");
    co_return;
  }
  // The exchange leaves lock_ empty while the firewall is being changed. If that fails it stays
  // empty, and the next pass of run() asks for a new lock.
  lock_ = co_await CaptiveLock::transition_to_captive_login(*std::exchange(lock_, std::nullopt));
  if (!lock_) LOG_WARN_TO(portal_log, "Detected captive portal but could not open up firewall");
}

void RetryLoop::advance_stage() {
  if (verdict_ && is_portal(*verdict_)) {
    stage_.detected_portal();
    notify_captive_portal_detected();
  } else if (verdict_ && rules_out_portal(*verdict_)) {
    stage_.detected_no_portal();
  }
  context_.set(&AttemptFacts::last_stage, stage_);
}

async::Task<bool> RetryLoop::should_try_again(AttemptFailure failure) {
  const captive_portal::Verdict& verdict = verdict_.value();
  if (!verdict) {
    LOG_INFO_TO(portal_log, "No Captive Portal detected, assuming bad and/or missing network")
        .with("captive_err", verdict.error())
        .with("stage", stage_);
    if (failure.is_timeout) co_await tell_clients_of_timeout();
    co_return false;
  }
  if (const auto& portal = *verdict) {
    LOG_INFO_TO(portal_log, "Detected captive portal")
        .with("detection", *portal)
        .with("stage", stage_);
    // With a portal in the way any failure is worth another try, a refusal as well as a timeout,
    // unless the attempt calls itself unrecoverable.
    if (!failure.is_unrecoverable) co_return true;
    LOG_WARN_TO(portal_log, "Connection attempt failed unrecoverably. Not retrying")
        .with("connection_err", failure.text);
    co_return false;
  }
  LOG_INFO_TO(portal_log, "No captive portal detected").with("stage", stage_);
  reminder_.stop();
  // Without a portal only a timeout is worth repeating; another kind of failure is the answer to
  // the attempt.
  if (!failure.is_timeout || failure.is_unrecoverable) co_return false;
  LOG_WARN_TO(portal_log, "Connection attempt timed out. Retrying");
  co_return true;
}

async::Task<bool> retry_captive_portal_forever(connection_config::SharedConnectionConfig config,
                                               connect_attempt::ConnectAttempt* attempt,
                                               RetryParameters parameters, Detect detect) {
  RetryLoop loop(std::move(config), *attempt, std::move(parameters), std::move(detect));
  co_return co_await loop.run();
}

}  // namespace

std::string_view to_text(CaptivePortalRetryError error) {
  return error == CaptivePortalRetryError::AttemptFailed ? "AttemptFailed" : "RetriesTimedOut";
}

async::Task<std::expected<void, CaptivePortalRetryError>> retry_with_captive_portal_until(
    connection_config::SharedConnectionConfig config, connect_attempt::ConnectAttempt* attempt,
    RetryParameters parameters, Detect detect) {
  std::expected<bool, async::TimedOut> connected;
  // This is a copy because the call below moves parameters away while it also asks for the
  // remaining time.
  if (settings::EndTime until = parameters.until; until.is_none()) {
    connected = (co_await attempt->run({})).has_value();
  } else {
    // When the time is up the loop is dropped wherever it stands. An error here means just that,
    // while false means that the loop gave up by itself.
    connected = co_await async::timeout(
        until.remaining(), retry_captive_portal_forever(std::move(config), attempt,
                                                        std::move(parameters), std::move(detect)));
  }
  if (!connected) {
    co_await tell_clients_of_timeout();
    co_return std::unexpected(CaptivePortalRetryError::RetriesTimedOut);
  }
  if (!*connected) co_return std::unexpected(CaptivePortalRetryError::AttemptFailed);
  co_return {};
}

}  // namespace captive_retry
