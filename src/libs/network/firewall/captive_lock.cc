/*
 * Opens the firewall for a captive portal through commands to the engine, and closes it again when
 * the lock goes. A lock is armed while it holds a commander: moving, reverting and disarming take
 * that away, so that the exception is taken back once. A detection lock comes first and may be
 * turned into a login lock; both wait for the engine's answer, and a failure drops the lock.
 */
#include "firewall/captive_lock.h"

#include <atomic>
#include <stdexcept>
#include <utility>

#include "async/spawn.h"
#include "events/log.h"

namespace firewall {

namespace {

using Answer = async::OneshotReceiver<Result<FirewallState>>;

async::Task<Result<FirewallState>> state_of(Answer answer) {
  // No answer at all means that the engine has gone, and is told as NotRunning.
  co_return (co_await answer.receive()).value_or(std::unexpected(Error{.kind = Error::NotRunning}));
}

async::Task<> report_expiry(Answer answer, const char* kind) {
  // Only whether an answer came is of interest here, not what it says.
  if (co_await answer.receive()) {
    LOG_DEBUG("Firewall captive portal {} expired", kind);
  } else {
    LOG_WARN("Captive {} lock dropped, but firewall engine is not accepting commands", kind);
  }
}

}  // namespace

CaptiveLock::CaptiveLock(FirewallCommander commander) : commander_(std::move(commander)) {
  static std::atomic<std::uint64_t> last = 0;
  // Numbers start at 1 and are not shared between locks. The engine's set of detections holds
  // them, so one lock can end while another keeps the exception open.
  number_ = ++last;
}

async::Task<std::optional<CaptiveLock>> CaptiveLock::allow_captive_detection(
    FirewallCommander commander) {
  if (!commander.is_running()) {
    LOG_ERROR("Encountered error while configuring allow-captive-detection").with("e", Error());
    co_return std::nullopt;
  }
  // Made before the wait, so that nothing stays open if the caller gives up during it.
  CaptiveLock lock(commander);
  auto state = co_await state_of(commander.send(
      FirewallTransactionBuilder().allow_captive_portal_detection(lock.number_, true).changes_));
  // A lock is handed out only with the rules enabled. On an error the return below destroys it,
  // which sends the revert.
  if (state == FirewallState::Enabled) co_return lock;
  if (!state) {
    LOG_WARN("Firewall engine is stopped").with("err", state.error());
    co_return std::nullopt;
  }
  LOG_DEBUG("Captive lock was initialized but firewall is not enabled. Reverting configuration");
  // revert takes the commander out, so the destructor that follows sends nothing more.
  if (!co_await std::move(lock).revert()) {
    LOG_WARN("Failed to revert captive portal detection allowance in disabled firewall");
  }
  co_return std::nullopt;
}

async::Task<std::optional<CaptiveLock>> CaptiveLock::transition_to_captive_login(CaptiveLock lock) {
  LOG_DEBUG("Upgrading captive portal detection lock to login");
  // The commander is missing in a lock that was moved from, reverted or disarmed.
  if (!lock.commander_ || !lock.commander_->is_running()) {
    LOG_ERROR("Encountered error while configuring allow-captive-login").with("e", Error());
    co_return std::nullopt;
  }
  // Before the wait: dropped during it, a detection lock would leave the rules unloaded for good.
  lock.is_login_ = true;
  auto state =
      co_await state_of(lock.commander_->send({.of_engine = {EngineChange::EnterCaptiveLogin}}));
  // If this fails, the parameter is destroyed with the coroutine, and its destructor takes the
  // exception back.
  if (state) co_return lock;
  LOG_WARN("Unable to enable captive portal login").with("error", state.error());
  co_return std::nullopt;
}

// A moved optional would still hold a value, and both locks would then revert. The exchange leaves
// the source disarmed.
CaptiveLock::CaptiveLock(CaptiveLock&& other) noexcept
    : commander_(std::exchange(other.commander_, std::nullopt)),
      number_(other.number_),
      is_login_(other.is_login_) {}

// The lock held before ends up in the parameter and is reverted when that is destroyed.
CaptiveLock& CaptiveLock::operator=(CaptiveLock other) noexcept {
  std::swap(commander_, other.commander_);
  std::swap(number_, other.number_);
  std::swap(is_login_, other.is_login_);
  return *this;
}

CaptiveLock::~CaptiveLock() {
  if (!commander_) return;
  // Sent before the task is spawned, so the revert is under way even if spawning throws. The task
  // only waits for the answer in order to log it.
  auto answer =
      commander_->send(FirewallTransactionBuilder().revert_captive_portal_lock(*this).changes_);
  try {
    async::spawn("captive lock expiry",
                 report_expiry(std::move(answer), is_login_ ? "login" : "detection"))
        .detach();
  } catch (const std::logic_error&) {  // NOLINT(bugprone-empty-catch)
    // Dropped where no task runs, as when the runtime ends: only the log line is lost.
  }
}

async::Task<Result<>> CaptiveLock::revert() && {
  FirewallTransactionBuilder changes;
  // This is no coroutine: the lock is disarmed by the call itself, and its destructor then does
  // nothing. A lock without a commander gets a task that succeeds at once.
  auto commander = std::exchange(commander_, std::nullopt);
  if (!commander) return []() static -> async::Task<Result<>> { co_return {}; }();
  return changes.revert_captive_portal_lock(*this).commit(*commander);
}

}  // namespace firewall
